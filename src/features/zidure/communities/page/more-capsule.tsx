/*
 * Puts the less common deeds for a community behind one capsule and its menu. `itemsOf` decides
 * from the membership which entries show, and the chosen one goes one of two ways. Sharing and
 * reporting need no membership and are done directly; the others are looked up in `deeds`, have
 * their outcome told and are followed by a reload. An entry that is added therefore needs its
 * condition in the one place and its deed in the other.
 */
import { shareText } from "#features/media/saving/media-actions.ts";
import type { CommunityInfo, PaidPlan } from "#records/zidure/communities/community-info.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { type MenuItem, useMenu } from "#ui/over/popups/popup-menu.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4Capsule } from "../../elements/forms/v4-buttons.tsx";
import { v4MenuItem } from "../../elements/menu-item.ts";
import { showV4ReportSheet } from "../../post-cards/sheets/report-sheet.tsx";
import { communityLink } from "../joining/community-link.ts";
import { enterCommunityCode } from "./codes.ts";

/**
 * The names link the menu to what is done: `itemsOf` gives them out, and all but "share" and
 * "report" are also the keys of `deeds`.
 */
type Deed = "share" | "mute" | "reset" | "renew" | "code" | "refund" | "report";

interface MoreCapsuleProps {
  info: CommunityInfo;
  /** Also one that has lapsed or waits for its Conductor: what was paid belongs to the user. */
  mine: Membership | undefined;
  reload: () => void;
}

/** Further things to do with a community, on its page. */
export function MoreCapsule({ info, mine, reload }: MoreCapsuleProps) {
  const here = usePlace();
  const menu = useMenu();
  // Outcomes are told here for all deeds: a text is what went wrong, undefined means that nothing
  // did. Renewing alone has words for its success.
  const act = useAction(async (deed: keyof typeof deeds) => {
    // What was paid for can't be seen on the page.
    if (mine) tellOutcome(here, await deeds[deed](here, mine), deed === "renew" ? "Renewed" : undefined);
    // Follows whatever the deed gave, also after a question answered with no, as the page may show
    // what the deed has changed.
    if (!here.gone) reload();
  });
  // The menu opens below the capsule that was tapped. The page may have gone while it was open, so
  // that is checked before anything is done.
  const { run } = useAction(async (below: HTMLElement) => {
    const chosen = await menu(below, { name: "More", entries: itemsOf(mine) });
    if (!chosen || here.gone) return;
    // These two return before `act` runs, so they neither make the capsule busy nor reload the
    // page.
    if (chosen === "share") return shareCommunity(here, info);
    if (chosen === "report")
      return showV4ReportSheet(here, info.id, undefined, {
        title: here.app.program.lang.tx("Report :::{0}", info.handle),
      });
    await act.run(chosen);
  });
  return (
    <V4Capsule
      icon="moreHoriz"
      tip="More"
      overMedia
      busy={act.busy}
      testId="v4-c-more"
      onTap={({ currentTarget }) => run(currentTarget)}
    />
  );
}

/**
 * Without a membership, "share" and "report" remain. A member who reads, isn't a Conductor and
 * pays by the month gets "share", "mute", "reset", "renew" and "report", and "refund" as well
 * while something is refundable. A Conductor who reads gets neither "reset" nor "report".
 */
function itemsOf(mine: Membership | undefined): MenuItem<Deed>[] {
  const reads = mine !== undefined && Membership.reads(mine);
  const conducts = reads && Membership.isConductor(mine);
  const isActive = mine !== undefined && Membership.isActive(mine);
  // The plans that run from term to term can be renewed; one paid once has no next term.
  const paysOn = isActive && (mine.plan === "month" || mine.plan === "year");
  // Entries that don't apply stand as false, which keeps the order readable in one list, and are
  // filtered out at the end. "code" asks for `until` too, so it shows when the time got by a code
  // has an end.
  const items: (MenuItem<Deed> | false)[] = [
    v4MenuItem("share", "share", "Share Community"),
    reads &&
      (mine.muted
        ? v4MenuItem("mute", "notificationsActive", "Unmute notifications")
        : v4MenuItem("mute", "notificationsOff", "Mute notifications")),
    reads && !conducts && v4MenuItem("reset", "fingerprint", "Reset my name here"),
    paysOn && v4MenuItem("renew", "autorenew", "Renew now"),
    isActive &&
      Membership.isByCode(mine) &&
      mine.until !== undefined &&
      v4MenuItem("code", "key", "Enter a code"),
    Boolean(mine?.refundable) && v4MenuItem("refund", "undo", "Take my Velm back"),
    !conducts && v4MenuItem("report", "flagOutlined", "Report", { danger: true }),
  ];
  return items.filter((item) => item !== false);
}

/** What each entry of the menu does. It gives what went wrong, if anything did. */
const deeds: Readonly<
  Record<Exclude<Deed, "share" | "report">, (here: Place, mine: Membership) => Promise<string | undefined>>
> = {
  // A toggle, so the same deed serves both wordings of the entry, and it has no way to report a
  // failure.
  async mute({ app }, { id }) {
    app.zidure.communities.memberships.toggleMuteCommunity(id);
    return undefined;
  },
  async reset(here, { id }) {
    const confirmed = await velmuraConfirm(here, {
      icon: "help",
      title: "Reset your name here?",
      body: "You get a new wave-mark in this community. Your earlier posts stay under the old one, and the members cannot tell the two are you.",
      confirmLabel: "Yes",
      // A block outlasts the reset, and shows under the new name.
      extra: <Text as="p">Those who run this community can still find out.</Text>,
    });
    // Saying no gives undefined, just like a success, so no notice appears in either case.
    return confirmed ? here.app.zidure.communities.joining.resetMark(id) : undefined;
  },
  // The cast holds because the menu offers this for the plans "month" and "year" alone. Another
  // way to call it would have to check the plan itself.
  renew: ({ app }, { id, plan }) => app.zidure.communities.payments.renew(id, plan as PaidPlan),
  async code(here, { id }) {
    await enterCommunityCode(here, id);
    return undefined;
  },
  // Depends on `refundable` and not on an active membership, so somebody who still waits to be let
  // in can ask for it too.
  refund: ({ app }, { id }) => app.zidure.communities.payments.refund(id),
};

/**
 * The sentence always goes out, in the user's language. The link follows on a second line if there
 * is one; without it, the handle in the sentence is still enough to search for.
 */
async function shareCommunity(here: Place, { handle, id }: CommunityInfo): Promise<void> {
  const { program, zidure } = here.app;
  const title = program.lang.tx("Find :::{0} in Zidure on Velmura", handle);
  const link = zidure.communities.invites.linkOf(id);
  await shareText(here, link === undefined ? title : `${title}\n${communityLink.of(link)}`);
}
