/*
 * Builds the menu of a community post or reply and carries out what is chosen from it. Posts and
 * replies have separate lists, both shaped by the same view of who is looking. The chosen name is
 * then looked up in a table of deeds, which ask, act and tell the outcome. State that may have
 * changed since the menu was built, such as a pin, is read again when the deed runs.
 */
import type { AppState } from "#core/hall.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { copyText } from "#ui/copy-text.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { MenuItem } from "#ui/over/popups/popup-menu.tsx";
import { v4MenuItem } from "../../elements/menu-item.ts";
import { showMyPostCounts } from "../../post-cards/sheets/counts-sheet.tsx";
import { showV4ReportSheet } from "../../post-cards/sheets/report-sheet.tsx";
import { showV4FocusSheet } from "../../saved/show-focus-sheet.ts";
import { filedCardOf, seenKeyOf, viewOf } from "./post-view.ts";
import { wordsOf } from "./share-post.ts";

/**
 * These names join the menu entries to the table of deeds below. The table must have a function
 * for each, so a name added here fails the type check until it can be carried out.
 */
type Deed = "copy" | "save" | "mute" | "report" | "counts" | "pin" | "remove";

/** What the menu of a post or a reply offers. */
export function v4CommunityPostItems(
  app: AppState,
  membership: Membership,
  post: CommunityPost,
): MenuItem<Deed>[] {
  // The lists hold false where an entry does not apply, which keeps their order readable; those
  // gaps are dropped here.
  return (post.parent ? replyItems : postItems)(app, membership, post).filter((item) => item !== false);
}

type Items = (
  app: AppState,
  membership: Membership,
  post: CommunityPost,
) => readonly (MenuItem<Deed> | false)[];

const postItems: Items = (app, membership, post) => {
  const { isMember, isMine, isStaff } = viewOf(app, membership, post);
  const report = v4MenuItem("report" as const, "flagOutlined", "Report", { danger: true });
  // Visitors can only report. Returning here also means that the staff checks below need not ask
  // about membership again.
  if (!isMember) return [report];
  const { collections, communities } = app.zidure;
  // A mute goes by community and mark, not by post, so the entry reads the same on other posts
  // with that mark there.
  const isMuted = communities.memberships.isMarkMuted(membership.id, post.pn);
  const isPinned = membership.info.pins.includes(post.id);
  const isFiled = collections.inFocus(seenKeyOf(post));
  // If saving is allowed, an ordinary member sees save, mute and report on another's post. Staff
  // see pin and "Remove" there as well. On their own post staff get save, counts, pin and
  // "Delete", because being its author takes precedence in the wording.
  return [
    !post.nsv && v4MenuItem("save", "centerFocusStrong", isFiled ? "In Reruv" : "Add to Reruv"),
    !isMine &&
      (isMuted
        ? v4MenuItem("mute", "volumeUp", "Unmute this name")
        : v4MenuItem("mute", "volumeOff", "Mute this name")),
    !isMine && report,
    isMine && v4MenuItem("counts", "thumbDownOffAlt", "Dislikes and reports"),
    isStaff && v4MenuItem("pin", "pushPin", isPinned ? "Unpin" : "Pin"),
    (isMine || isStaff) &&
      v4MenuItem("remove", "deleteOutline", isMine ? "Delete" : "Remove", { danger: true }),
  ];
};

const replyItems: Items = (app, membership, post) => {
  const { isMember, isMine, isStaff } = viewOf(app, membership, post);
  const how = (name: string) => ({ testId: `v4-ccomment-${name}-${post.id}` });
  // isMine already implies membership in viewOf, but isStaff does not, hence the extra check
  // beside it. A visitor is left with Report, and with Copy where the text is readable, not empty
  // and not removed.
  return [
    Boolean(post.text) && !post.removed && v4MenuItem("copy", "contentCopy", "Copy text", how("copy")),
    (isMine || (isMember && isStaff)) &&
      v4MenuItem("remove", "deleteOutline", "Delete", { danger: true, ...how("delete") }),
    !isMine && v4MenuItem("report", "flagOutlined", "Report", { danger: true, ...how("report") }),
  ];
};

/** Does what was chosen there. True only when the post was removed. */
export async function v4CommunityPostAct(
  here: Place,
  membership: Membership,
  post: CommunityPost,
  deed: Deed,
): Promise<boolean> {
  // The deeds resolve to different things. Comparing strictly with true turns the rest, such as
  // the undefined of mute, into false.
  return (await deeds[deed](here, membership, post)) === true;
}

const deeds: Readonly<
  Record<Deed, (here: Place, membership: Membership, post: CommunityPost) => Promise<unknown>>
> = {
  copy: (here, _, post) => copyText(here, wordsOf(post)),

  save: (here, { info }, post) =>
    showV4FocusSheet(here, filedCardOf(info, post), seenKeyOf(post), { community: true }),

  // Both wordings of the entry lead to this one toggle, so the state at the time of the choice
  // decides whether it mutes or unmutes.
  async mute(here, { id }, { pn }) {
    here.app.zidure.communities.memberships.toggleMuteMark(id, pn);
  },

  report: (here, { id }, post) => showV4ReportSheet(here, id, post.id, { sealed: post }),

  async counts(here, _, post) {
    const { posting } = here.app.zidure.communities;
    await showMyPostCounts(here, posting.countsOfMyCommunityPost(post));
  },

  async pin(here, { id, info }, post) {
    // Read afresh, not taken from the menu: the request asks for the opposite of what holds now.
    const isPinned = info.pins.includes(post.id);
    tellOutcome(here, await here.app.zidure.communities.posting.pin(id, post.id, !isPinned));
  },

  async remove(here, { id }, post) {
    const { marks, posting } = here.app.zidure.communities;
    // Ownership only picks the wording of the dialog. Authors and staff go through the same
    // removal call afterwards.
    const isMine = marks.isMine(id, post.pn);
    const confirmed = await velmuraConfirm(here, {
      icon: "deleteOutline",
      title: post.parent
        ? isMine
          ? "Delete this reply?"
          : "Remove this reply?"
        : isMine
          ? "Delete this post?"
          : "Remove this post?",
      body: isMine ? "It is removed for every member, for good." : "It is taken down for every member.",
      confirmLabel: isMine ? "Delete" : "Remove",
      danger: true,
    });
    if (!confirmed) return false;
    // An undefined refusal means that the post was removed. With a refusal the result is false, as
    // it is after a cancelled dialog, so callers keep the post in both cases.
    const refusal = await posting.removeCommunityPost(post);
    tellOutcome(here, refusal);
    return refusal === undefined;
  },
};
