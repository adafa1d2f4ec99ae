import { Family } from "#core/family.ts";
import { sameData } from "#core/same-data.ts";
import type { Timer } from "#platform/clock.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import type { CountItem } from "../activity/public-activity.ts";
import { communityNotes, newsNames, newsOf } from "./community-notes.ts";
import type { NotifEntry } from "./notif-entry.ts";
import { publicNotes, type Visit } from "./public-notes.ts";

/** Many changes come at once, and the list is worked out after the last of them. */
const soon = 50;
const mostDeleted = 2000;

/** The list of what happened on the user's public side and in their communities. */
export class Notifications extends Family {
  /** The newest first. Nothing before it is worked out; the same list and the same entries for as long as they are the same. */
  entries: readonly NotifEntry[] | undefined;
  #visit: Visit | undefined;

  override storeClosed(): void {
    this.entries = undefined;
    this.#visit = undefined;
  }

  /** Keeps the list up to date while the user can see it. Returns a function that ends it. */
  watch(): () => void {
    const { clock } = this.app;
    let due: Timer | undefined;
    const end = this.app.listen(() => {
      due ??= clock.after(soon, () => {
        due = undefined;
        this.#workOut();
      });
    });
    this.#workOut();
    return () => {
      end();
      due?.stop();
    };
  }

  /** The user has come to look at the list. What is new keeps its mark until they leave. */
  opened(): void {
    const { activity, inbox } = this.app.zidure;
    this.#visit = {
      repliesSeenAt: activity.repliesSeenAt,
      mentionsSeenAt: inbox.mentionsSeenAt,
      likedPosts: new Set(),
      repostedPosts: new Set(),
    };
    this.seen();
    this.app.aside("zidure_inbox_fail", inbox.fetchVoiceRequests({ force: true }));
  }

  /** The user has seen all that there is now: after a refresh, and when they leave. */
  seen(): void {
    const { activity, inbox, posts, profile } = this.app.zidure;
    if (!this.#visit) return;
    this.#visit = {
      ...this.#visit,
      likedPosts: withUnread(this.#visit.likedPosts, activity.ampMilestones()),
      repostedPosts: withUnread(this.#visit.repostedPosts, activity.repostsOfMine()),
    };
    this.#workOut();
    activity.markBellSeen();
    activity.markRepliesSeen();
    posts.markRepliesSeen();
    inbox.markMentionsSeen();
    activity.markMilestonesSeen();
    activity.markRepostsSeen();
    // On a new device, what others did long ago has yet to come. It would pass for news.
    const { myVoice, myVoiceLoaded } = profile;
    if (myVoice ? posts.fetchedAt(myVoice.id) > 0 : myVoiceLoaded) activity.notificationsDrawn();
  }

  /** Takes entries out of the list, on this device. What is deleted stays so, whatever happens next. */
  async deleteNotes(ids: ReadonlySet<string>): Promise<void> {
    const { holdings, publicDocument, v4Document } = this.app.zidure;
    const gone = holdings.notesGone.value;
    // The ids come with the newest first. When there are too many, the earliest are forgotten.
    for (const id of [...ids].reverse()) gone.add(id);
    for (const earliest of [...gone].slice(0, -mostDeleted)) gone.delete(earliest);
    this.app.log("echo", "notes_deleted", { n: ids.size });
    this.#workOut();
    // Some ids have the time in them at which their entry was noticed. That is on the disk first, or the entry could come back.
    await publicDocument.saved();
    await v4Document.saved();
  }

  /** A community was fetched: what is over there will be news when it begins again. */
  communityRefreshed(membership: Membership): void {
    const { activity, wallet } = this.app.zidure;
    const facts = { now: this.app.clock.now(), unread: 0, balance: wallet.balance };
    const present = newsOf(membership, facts).flatMap(({ noticed }) => noticed ?? []);
    activity.forgetNoticed(newsNames(membership.id), new Set(present));
  }

  #workOut(): void {
    const { activity, holdings, v4Document } = this.app.zidure;
    if (!this.#visit || !v4Document.isOpen) return;
    const found = [...publicNotes(this.app, this.#visit), ...communityNotes(this.app)];
    const noticed = activity.noticedAt(
      new Map(found.flatMap(({ noticed, own }) => (noticed ? [[noticed, own] as const] : []))),
    );
    const before = new Map(this.entries?.map((entry) => [entry.id, entry]));
    const entries = found
      .map(({ entryAt, noticed: name, own }) => entryAt(noticed.get(name ?? "") ?? own))
      .filter(({ id }) => !holdings.notesGone.value.has(id))
      .sort((one, other) => other.at - one.at)
      .map((entry) => {
        const known = before.get(entry.id);
        return known && sameData(known, entry) ? known : entry;
      });
    const isSame =
      entries.length === this.entries?.length &&
      entries.every((entry, index) => entry === this.entries?.[index]);
    if (isSame) return;
    this.entries = entries;
    this.app.changed();
  }
}

function withUnread(posts: ReadonlySet<string>, items: readonly CountItem[]): ReadonlySet<string> {
  return new Set([...posts, ...items.flatMap(({ post, unread }) => (unread ? post.id : []))]);
}
