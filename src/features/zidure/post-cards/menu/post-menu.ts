/*
 * Builds the entries of a post's menu and carries out the one that is chosen. Both halves share
 * the names in `Deed`: `v4PublicPostItems` offers them according to who is looking, and
 * `v4PublicPostAct` finds the matching function in `deeds`. Each function gets the listed card and
 * the post that it carries, because some choices concern the one and some the other.
 */
import type { AppState } from "#core/hall.ts";
import { EchoPost, WaveCard } from "#records/zidure/public-post.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { MenuItem } from "#ui/over/popups/popup-menu.tsx";
import { v4MenuItem } from "../../elements/menu-item.ts";
import { carriedBy } from "../../posts/carried.ts";
import { showV4FocusSheet } from "../../saved/show-focus-sheet.ts";
import { isMoving } from "../../service/refusal-texts.ts";
import { showMyPostCounts } from "../sheets/counts-sheet.tsx";
import { showV4ReportSheet } from "../sheets/report-sheet.tsx";
import { webLinkOf } from "../sheets/share-post.tsx";

type Deed = "link" | "save" | "not" | "mute" | "block" | "counts" | "report" | "delete";

/** What the menu of a post offers. */
export function v4PublicPostItems({ zidure }: AppState, card: WaveCard): MenuItem<Deed>[] {
  const { echo, post } = card;
  const { collections, keys, moderation, profile, v4 } = zidure;
  // Saving concerns the carried post, while ownership, muting and deletion are judged by the
  // listed card.
  const carried = carriedBy(card);
  const isSaved = collections.inFocus(`${carried.echo.id}/${carried.post.id}`);
  const isMine = keys.isVoices(post.pn);
  // Muting and blocking act on the echo, so they are offered only if the echo itself wrote the
  // post and isn't the user's own. For a reply by somebody else they would hit the owner of the
  // place instead of the writer.
  const isHandle = WaveCard.authorOf(card)?.id === echo.id && !profile.isOwnVoice(echo);
  const isMuted = v4.mutedHandles.has(echo.id);
  // An entry that doesn't apply becomes false and is filtered out below, which keeps the order
  // fixed. "Delete" needs an own post that isn't yet removed and isn't a resound with a `refPost`.
  const items: (MenuItem<Deed> | false)[] = [
    v4MenuItem("link", "link", "Copy link"),
    v4MenuItem("save", "centerFocusStrong", isSaved ? "In Reruv" : "Add to Reruv"),
    !isMine && v4MenuItem("not", "visibilityOff", "Not interested"),
    isHandle &&
      (isMuted
        ? v4MenuItem("mute", "volumeUp", ["Unmute @{0}", echo.handle])
        : v4MenuItem("mute", "volumeOff", ["Mute @{0}", echo.handle])),
    isHandle && v4MenuItem("block", "block", ["Block @{0}", echo.handle], { danger: true }),
    isMine && v4MenuItem("counts", "thumbDownOffAlt", "Dislikes and reports"),
    !isMine && v4MenuItem("report", "flagOutlined", "Report", { danger: true }),
    isMine &&
      !moderation.hasRemoved(card) &&
      !(EchoPost.isResound(post) && post.refPost) &&
      v4MenuItem("delete", "deleteOutline", "Delete", { danger: true }),
  ];
  return items.filter((item) => item !== false);
}

/** Does what was chosen there. True only when the post was deleted. */
export async function v4PublicPostAct(here: Place, card: WaveCard, deed: Deed): Promise<boolean> {
  // The functions resolve to various things, so only a strict true counts as deleted.
  return (await deeds[deed](here, card, carriedBy(card))) === true;
}

/**
 * Being a full record over `Deed`, it fails to compile if a new choice has no function.
 */
const deeds: Readonly<Record<Deed, (here: Place, card: WaveCard, carried: WaveCard) => Promise<unknown>>> = {
  // The message waits for the copying, so a failed copy isn't reported as done.
  async link(here, _, carried) {
    await here.app.program.platform.desk.copy(webLinkOf(here, carried));
    showVelmuraSnack(here, "Link copied", { kind: "success" });
  },

  save(here, _, carried) {
    const { echo, post } = carried;
    // Must have the same form as the key that the menu looks up for "In Reruv": echo "bea" and
    // post "long" give "bea/long".
    const key = `${echo.id}/${post.id}`;
    return showV4FocusSheet(here, WaveCard.toJson(carried), key, { topic: WaveCard.topicOf(carried) });
  },

  async not(here, { echo }, carried) {
    const { v4 } = here.app.zidure;
    const scope = carried.echo.id;
    const post = carried.post.id;
    v4.notInterestedIn(echo.id, scope, post);
    showVelmuraSnack(here, "This post leaves your feeds");
    // Being a toggle, it would take back a dislike that the user had already given.
    if (!v4.isDisliked(scope, post)) await v4.toggleDislike(scope, post);
  },

  async mute(here, { echo }) {
    here.app.zidure.v4.toggleMuteHandle(echo.id);
  },

  async block(here, { echo }) {
    await here.app.zidure.inbox.blockVoice(echo);
    showVelmuraSnack(here, ["Blocked {0}", `@${echo.handle}`]);
  },

  async counts(here, _, { echo, post }) {
    const { zidure } = here.app;
    // Without an identity to ask as, no sheet is opened. Otherwise the sheet receives the pending
    // promise, not the finished counts.
    const author = zidure.as(echo.id, { voice: true });
    if (author) await showMyPostCounts(here, zidure.v4.myPostCounts(echo.id, post.id, author));
  },

  report: (here, _, { echo, post }) => showV4ReportSheet(here, echo.id, post.id),

  async delete(here, { echo, post }) {
    const { moderation, profile } = here.app.zidure;
    // Checked before the user is asked, so nobody confirms a deletion that can't go ahead.
    if (profile.isMovingKey(post.pn)) {
      showVelmuraSnack(here, isMoving, { kind: "error" });
      return false;
    }
    const confirmed = await velmuraConfirm(here, {
      icon: "deleteOutline",
      title: "Delete this post?",
      body: "It is removed from every feed and from your profile, for good.",
      confirmLabel: "Delete",
      danger: true,
    });
    if (!confirmed) return false;
    // Gives a text if it was refused. The post is then left unmarked and the menu's caller hears
    // false.
    const refusal = await moderation.removeOwnPublic(echo.id, post);
    if (refusal) {
      showVelmuraSnack(here, refusal, { kind: "error" });
      return false;
    }
    // Marks the shared post object and then announces the change, in this order, so that whoever
    // redraws finds it removed.
    post.removed = true;
    here.app.changed();
    showVelmuraSnack(here, "Post deleted", { kind: "success" });
    return true;
  },
};
