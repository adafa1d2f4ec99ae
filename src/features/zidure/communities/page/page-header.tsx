/*
 * Shows what a community is and holds the way into it: picture, names, description, terms and
 * rules, with the join button for whoever isn't staff. What a code grants is taken from the info
 * that came with the invite, and it changes both the terms shown here and the path that
 * `JoinButton` takes. The icon can be changed in place by its Conductor, and a membership that has
 * run out gets its notice at the bottom.
 */
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { CommunityRule } from "#records/zidure/communities/community-rule.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { pickVoicePhoto } from "../../avatars/pick-voice-photo.ts";
import { V4Capsule, V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { TopicChips } from "../../elements/topics/topic-chips.tsx";
import { CommunityAvatar } from "../elements/community-avatar.tsx";
import { CommunityBanner } from "../elements/community-banner.tsx";
import { RuleRow } from "../elements/rule-row.tsx";
import { V4AlertsCapsule } from "./alerts-capsule.tsx";
import { enterCommunityCode } from "./codes.ts";
import styles from "./community-page.module.css";
import { JoinButton } from "./join-button.tsx";
import type { CommunityView } from "./use-community.ts";
import { codeAdmits, listingOf, membersOf, priceLine } from "./wording.ts";

interface CommunityHeaderProps {
  info: CommunityInfo;
  /** The code or link by which it was found, and what was said of it then. */
  invite: string;
  /**
   * Kept beside `info`, as the days that a code gives are read from here and not from the info on
   * display.
   */
  found: CommunityInfo | undefined;
  view: CommunityView;
}

/** Who a community is, and the way in. */
export function CommunityHeader({ info, invite, found, view }: CommunityHeaderProps) {
  const lang = useLang();
  const { mine, staff } = view;
  // Undefined unless there is both an invite and an earlier info that names days. A code without
  // an end gives 0, so the checks below compare with undefined; testing for a truthy value would
  // show such a guest the price.
  const codeDays = invite ? found?.codeDays : undefined;
  // The rules are kept as one text and split here; if that yields none, the whole fold-out is left
  // out.
  const rules = CommunityRule.parse(info.rules);
  // The alerts capsule has two places: beside the names for staff, who have no join button, and
  // next to that button for everybody else. The price gives way to a code. The line about what the
  // code admits to disappears as soon as there is a membership, even one that still waits.
  return (
    <header className={styles.header}>
      <div className={styles.banner} data-banner>
        <CommunityBanner info={info} />
      </div>
      <div className={styles.about}>
        <div className={styles.names}>
          <Face info={info} isMine={mine !== undefined && Membership.isConductor(mine)} />
          <span className={styles.nameTexts}>
            <Text verbatim as="h1" maxLines={1} data-testid="v4-c-handle">
              {CommunityInfo.display(info)}
            </Text>
            <Text verbatim className={styles.quiet} data-testid="v4-c-members">
              {membersOf(lang, info)}
            </Text>
          </span>
          {staff && <V4AlertsCapsule community={info.id} />}
        </div>
        <Text verbatim as="h2" className={styles.title} data-testid="v4-c-title">
          {info.title}
        </Text>
        {info.blurb && (
          <Text verbatim as="p" className={styles.blurb} data-testid="v4-c-blurb">
            {info.blurb}
          </Text>
        )}
        {!staff && (
          <div className={styles.actions} data-testid="v4-c-actions">
            <JoinButton info={info} invite={invite} codeDays={codeDays} view={view} />
            <V4AlertsCapsule community={info.id} />
          </div>
        )}
        <div className={styles.details}>
          <Text>{view.locked ? "Exclusive" : listingOf(info)}</Text>
          {info.adult && (
            <Text verbatim className={styles.adult} data-testid="v4-c-adult">
              18+
            </Text>
          )}
          {CommunityInfo.isPaid(info) && codeDays === undefined && (
            <Text verbatim>{priceLine(lang, info)}</Text>
          )}
        </div>
        {codeDays !== undefined && !mine && (
          <Text {...worded(codeAdmits(codeDays))} as="p" data-testid="v4-c-code-days" />
        )}
        {info.topics.length > 0 && <TopicChips codes={info.topics} labels />}
        {rules.length > 0 && (
          <details className={styles.rules} data-testid="v4-c-rules">
            <summary>
              <Text>Rules</Text>
            </summary>
            {rules.map((rule, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two may be the same, and none keeps anything
              <RuleRow key={at} rule={rule} />
            ))}
          </details>
        )}
        {mine?.lapsed && <Lapsed mine={mine} />}
      </div>
    </header>
  );
}

/** The icon, which its Conductor can change. */
function Face({ info, isMine }: { info: CommunityInfo; isMine: boolean }) {
  // `isMine` comes from being a Conductor, which is asked separately from the `staff` flag of the
  // view, so the two needn't agree.
  const here = usePlace();
  const change = useAction(async () => {
    const picture = await pickVoicePhoto(here, { title: "Community icon" });
    // No picture means that the choice was called off, and the present icon stays.
    if (!picture) return;
    const { settings } = here.app.zidure.communities;
    tellOutcome(here, await settings.setCommunityPicture(info.id, "avatar", picture), "Icon saved");
  });
  // While a picture is being saved the capsule has no tap handler, so a second one can't be sent
  // alongside the first.
  return (
    <span className={styles.face} data-testid="v4-c-face">
      <CommunityAvatar info={info} size={64} />
      {isMine && (
        <V4Capsule
          icon="edit"
          tip="Change the icon"
          size={26}
          onTap={change.busy ? undefined : () => change.run()}
          testId="v4-c-icon-edit"
        />
      )}
    </span>
  );
}

/**
 * The way back depends on how the time was got. Whoever paid is told to renew. Whoever came by a
 * code needs a new one from the Conductor, so the button to enter it stands right below the
 * notice, and `mine.id` ties the code to this community.
 */
function Lapsed({ mine }: { mine: Membership }) {
  const here = usePlace();
  if (!Membership.isByCode(mine))
    return (
      <Text as="p" className={styles.lapsed}>
        Your paid time has run out. Renew to read again.
      </Text>
    );
  return (
    <>
      <Text as="p" className={styles.lapsed} data-testid="v4-c-code-lapsed">
        Your time here has run out. Enter a new code from the Conductor to read again.
      </Text>
      <V4CapsuleButton
        label="Enter a code"
        testId="v4-c-code-enter"
        onPressed={() => void enterCommunityCode(here, mine.id)}
      />
    </>
  );
}
