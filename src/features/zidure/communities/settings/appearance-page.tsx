/*
 * Holds changes to a community's two pictures on the page until the user saves, and previews them
 * meanwhile. Each picture has its own pending change from `usePictureChange`, which the preview,
 * its row and the save all read. The preview lays a fresh pick over the stored info, or blanks
 * what is to be removed. Saving sends the changed pictures one after the other through the
 * community settings, and `useSaving` leaves the page when nothing was refused.
 */
import { useState } from "react";
import type { Picture } from "#records/media/picture.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { pickVoicePhoto } from "../../avatars/pick-voice-photo.ts";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { CommunityAvatar } from "../elements/community-avatar.tsx";
import { CommunityBanner } from "../elements/community-banner.tsx";
import { ToolPage } from "../elements/tool-page.tsx";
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
  const banner = usePictureChange(() => pickCommunityBanner(here));
  const icon = usePictureChange(() => pickVoicePhoto(here, { title: "Community icon" }));

  async function upload(which: "avatar" | "banner", change: Change): Promise<string | undefined> {
    // An untouched picture costs no request, and undefined counts as no refusal, so the save goes
    // on to the other one.
    if (!change) return undefined;
    // A missing JPEG is how the settings are told to remove: they then sign an empty hash and send
    // an empty body text.
    return settings.setCommunityPicture(community, which, change === "removed" ? undefined : change);
  }
  // The icon is sent only if the banner gave no refusal, since `??` goes on only after undefined.
  // If the icon is then refused, the page stays open with both changes still pending, so the next
  // save sends the banner again.
  const save = useSaving(
    async () => (await upload("banner", banner.change)) ?? (await upload("avatar", icon.change)),
  );
  // Must stay below the hooks above: React needs the same ones called in the same order on every
  // render, with or without info.
  if (!info) return <ToolPage title="Appearance">{null}</ToolPage>;

  // An empty string stands for no picture, as in the stored info. Only removals are put in here; a
  // new picture isn't stored anywhere yet and goes to the preview as `picked`.
  const shown = {
    ...info,
    avatar: icon.change === "removed" ? "" : info.avatar,
    banner: banner.change === "removed" ? "" : info.banner,
  };
  return (
    <ToolPage
      title="Appearance"
      dirty={banner.change !== undefined || icon.change !== undefined}
      // A picture that is still being prepared would be left out.
      saving={save.busy || banner.choose.busy || icon.choose.busy}
      onSave={save.run}
    >
      <div className={styles.page}>
        <div className={styles.preview} data-testid="v4-appearance-preview">
          <div className={styles.banner}>
            <CommunityBanner info={shown} picked={pictureOf(banner.change)} />
          </div>
          <div className={styles.names}>
            <CommunityAvatar info={shown} size={48} picked={pictureOf(icon.change)} />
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
          picture={banner}
          isStored={info.banner !== ""}
          disabled={save.busy}
          testId="v4-appearance-banner"
        />
        <hr className={styles.line} />
        <PictureRow
          label="Icon"
          about="The community's picture"
          picture={icon}
          isStored={info.avatar !== ""}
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

/** What the user does to a picture until it is saved. */
function usePictureChange(pick: () => Promise<Picture | undefined>) {
  const here = usePlace();
  const [change, setChange] = useState<Change>();
  const choose = useAction(async () => {
    const picture = await pick();
    // Picking can end with nothing, or after the user has left the page. Neither touches the
    // change, so a picture chosen earlier stays.
    if (picture && !here.gone) setChange(picture);
  });
  return { change, setChange, choose };
}

interface PictureRowProps {
  label: string;
  about: string;
  picture: ReturnType<typeof usePictureChange>;
  /** There is one at present. */
  isStored: boolean;
  disabled: boolean;
  testId: string;
}

/**
 * Remove depends on what is stored. With a stored picture it marks "removed", even if a new one
 * was just picked; with none it only drops the pick, which brings the change back to undefined and
 * leaves nothing to save.
 */
function PictureRow({ label, about, picture, isStored, disabled, testId }: PictureRowProps) {
  const { change, choose, setChange } = picture;
  // A pending change outweighs what is stored: nothing stored but one picked gives true, one
  // stored but "removed" gives false, and no change gives `isStored`.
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
        onClick={() => setChange(isStored ? "removed" : undefined)}
      />
    </div>
  );
}

/**
 * Both "removed" and no change give undefined here. The preview tells them apart by the info it
 * gets, where a removed picture is blank.
 */
function pictureOf(change: Change): Picture | undefined {
  return change === "removed" ? undefined : change;
}
