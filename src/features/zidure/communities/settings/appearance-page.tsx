import { useState } from "react";
import type { Picture } from "#records/picture.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/icon-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { pickVoicePhoto } from "../../avatars/pick-voice-photo.ts";
import { V4CapsuleButton } from "../../elements/v4-buttons.tsx";
import { ToolPage } from "../../tool-page.tsx";
import { CommunityAvatar } from "../elements/community-avatar.tsx";
import { CommunityBanner } from "../elements/community-banner.tsx";
import { pickCommunityBanner } from "./pick-community-banner.ts";
import styles from "./settings.module.css";
import { useOwnInfo, useSaving } from "./use-saving.ts";

/** What is to become of a picture: a new one, none any more, or, without a change, what it is. */
type Change = Picture | "removed" | undefined;

/** The icon and the banner of a community. */
export function AppearancePage({ community }: { community: string }) {
  const here = usePlace();
  const { settings } = useAppState().zidure.communities;
  const info = useOwnInfo(community);
  const [banner, setBanner] = useState<Change>();
  const [icon, setIcon] = useState<Change>();

  async function upload(which: "avatar" | "banner", change: Change): Promise<string | undefined> {
    if (!change) return undefined;
    return settings.setCommunityPicture(community, which, change === "removed" ? undefined : change);
  }
  const save = useSaving(async () => (await upload("banner", banner)) ?? (await upload("avatar", icon)));
  if (!info) return <ToolPage title="Appearance">{null}</ToolPage>;

  const shown = {
    ...info,
    avatar: icon === "removed" ? "" : info.avatar,
    banner: banner === "removed" ? "" : info.banner,
  };
  return (
    <ToolPage
      title="Appearance"
      dirty={banner !== undefined || icon !== undefined}
      saving={save.busy}
      onSave={save.run}
    >
      <div className={styles.page}>
        <div className={styles.preview} data-testid="v4-appearance-preview">
          <div className={styles.banner}>
            <CommunityBanner info={shown} picked={pictureOf(banner)} />
          </div>
          <div className={styles.names}>
            <CommunityAvatar info={shown} size={48} picked={pictureOf(icon)} />
            <span className={styles.texts}>
              <Text verbatim as="strong" maxLines={1}>
                {info.title}
              </Text>
              <Text verbatim maxLines={1}>
                {CommunityInfo.display(info)}
              </Text>
            </span>
          </div>
        </div>
        <PictureRow
          label="Banner"
          about="Shown at 10:3 across the top"
          pick={() => pickCommunityBanner(here)}
          isStored={info.banner !== ""}
          change={banner}
          onChange={setBanner}
          disabled={save.busy}
          testId="v4-appearance-banner"
        />
        <hr className={styles.line} />
        <PictureRow
          label="Icon"
          about="The community's picture"
          pick={() => pickVoicePhoto(here, { title: "Community icon" })}
          isStored={info.avatar !== ""}
          change={icon}
          onChange={setIcon}
          disabled={save.busy}
          testId="v4-appearance-icon"
        />
        <hr className={styles.line} />
        <Text as="p" className={styles.note}>
          The banner and the icon are public, like the community's name.
        </Text>
      </div>
    </ToolPage>
  );
}

interface PictureRowProps {
  label: string;
  about: string;
  pick: () => Promise<Picture | undefined>;
  /** There is one at present. */
  isStored: boolean;
  change: Change;
  onChange: (change: Change) => void;
  disabled: boolean;
  testId: string;
}

function PictureRow({ label, about, pick, isStored, change, onChange, disabled, testId }: PictureRowProps) {
  const here = usePlace();
  const choose = useAction(async () => {
    const picture = await pick();
    if (picture && !here.gone) onChange(picture);
  });
  const hasOne = change === undefined ? isStored : change !== "removed";
  return (
    <div className={styles.picture}>
      <span className={styles.texts}>
        <Text as="strong">{label}</Text>
        <Text>{about}</Text>
      </span>
      <V4CapsuleButton label="Change" onPressed={disabled ? undefined : choose.run} testId={testId} />
      <IconButton
        icon="deleteOutline"
        size={22}
        label="Remove"
        disabled={!hasOne || disabled}
        data-testid={`${testId}-drop`}
        onClick={() => onChange(isStored ? "removed" : undefined)}
      />
    </div>
  );
}

function pictureOf(change: Change): Picture | undefined {
  return change === "removed" ? undefined : change;
}
