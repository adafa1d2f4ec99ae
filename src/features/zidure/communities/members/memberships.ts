import { Family } from "#core/family.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import { Membership } from "#records/zidure/communities/membership.ts";

/** Which new posts of a community the user wants to hear of. */
export type AlertLevel = "all" | "popular" | "off";

const popularLikes = 5;
const popularReplies = 3;

/** The communities that the user has joined, asked to join or looked at, and what is new there. */
export class Memberships extends Family {
  /** Communities that were opened without joining, as anybody sees them. */
  readonly #visited = this.untilLock(new Map<string, Membership>());

  /** The communities that the user has joined, asked to join or was a member of. */
  get mine(): ReadonlyMap<string, Membership> {
    return this.app.zidure.holdings.communities.value;
  }

  get visited(): ReadonlyMap<string, Membership> {
    return this.#visited;
  }

  /** The user's own membership, or else what a visitor sees. */
  communityOf(id: string): Membership | undefined {
    return this.mine.get(id) ?? this.visited.get(id);
  }

  readsAsMember(id: string): boolean {
    const membership = this.mine.get(id);
    return membership !== undefined && Membership.reads(membership);
  }

  /** What the user may read now: as a member, or else as a visitor. */
  readingOf(id: string): Membership | undefined {
    return this.readsAsMember(id) ? this.mine.get(id) : (this.visited.get(id) ?? this.mine.get(id));
  }

  /** The record of a community as visitors see it, with its present description. */
  visit(info: CommunityInfo): Membership {
    const known = this.#visited.get(info.id) ?? Membership.of(info);
    change(known, { info, state: "visitor" });
    this.#visited.set(info.id, known);
    return known;
  }

  forgetVisit(id: string): void {
    this.#visited.delete(id);
  }

  /** New posts that the user wants to hear of. */
  unreadOf(membership: Membership): number {
    const level = this.alertsOf(membership.id);
    const { communities } = this.app.zidure;
    const isNew = (post: CommunityPost) =>
      !post.parent &&
      !post.removed &&
      post.created > membership.seen &&
      !communities.marks.isMine(membership.id, post.pn) &&
      this.app.zidure.wants(post);
    return membership.posts.filter((post) => isNew(post) && isAlerted(level, post)).length;
  }

  /** All that waits for the user in their communities. */
  get privateUnread(): number {
    return [...this.mine.values()].reduce((sum, membership) => sum + this.waitingIn(membership), 0);
  }

  waitingIn(membership: Membership): number {
    const counts = Membership.isActive(membership) && !membership.muted;
    return membership.pendingRequests + (counts ? this.unreadOf(membership) : 0);
  }

  alertsOf(id: string): AlertLevel {
    const level = this.app.zidure.holdings.alerts.value.get(id);
    return level === "popular" || level === "off" ? level : "all";
  }

  setAlerts(id: string, level: AlertLevel): void {
    const alerts = this.app.zidure.holdings.alerts.value;
    if (level === "all") alerts.delete(id);
    else alerts.set(id, level);
    this.app.log("echo", "v4_community_alerts", { v: level });
    this.keep();
  }

  toggleMuteCommunity(id: string): void {
    const membership = this.mine.get(id);
    if (!membership) return;
    change(membership, { muted: !membership.muted });
    this.keep();
  }

  markCommunityRead(id: string): void {
    const membership = this.mine.get(id);
    const newest = Math.max(0, ...(membership?.posts ?? []).map(({ created }) => created));
    if (!membership || newest <= membership.seen) return;
    change(membership, { seen: newest });
    this.keep();
  }

  isMarkMuted(community: string, pn: string): boolean {
    return this.app.zidure.holdings.mutedMarks.value.has(`${community}/${pn}`);
  }

  /** Whether a feed still shows this post: the user can read its community, and wants to hear of whoever wrote it. */
  isWanted(post: CommunityPost): boolean {
    const { community } = post;
    return (this.readsAsMember(community) || this.#visited.has(community)) && this.app.zidure.wants(post);
  }

  /** What was posted in the user's communities, and these posts of others, the newest first. Replies are left out. */
  newestWith(others: readonly CommunityPost[] = []): CommunityPost[] {
    const own = [...this.mine.values()].filter((one) => Membership.reads(one) && !one.muted);
    const posts = [
      ...others.filter(({ community }) => !this.readsAsMember(community)),
      ...own.flatMap(({ posts }) => posts),
    ];
    return posts
      .filter((post) => !post.parent && !post.removed && post.text !== undefined && this.isWanted(post))
      .sort((one, other) => other.created - one.created);
  }

  /** Hides, on this device, whatever this mark writes in the community, or shows it again. */
  toggleMuteMark(community: string, pn: string): void {
    const muted = this.app.zidure.holdings.mutedMarks.value;
    const name = `${community}/${pn}`;
    if (!muted.delete(name)) muted.add(name);
    this.keep();
  }

  add(membership: Membership): void {
    // The lock has come meanwhile.
    if (!this.app.zidure.v4Document.isOpen) return;
    this.app.zidure.communities.standings.settle(membership, membership.r);
    this.app.zidure.holdings.communities.value.set(membership.id, membership);
    this.keep();
  }

  remove(id: string): void {
    this.app.zidure.holdings.communities.value.delete(id);
    this.keep();
  }

  /** Keeps the memberships, since something that is stored has changed. */
  keep(): void {
    this.app.changed();
    this.app.zidure.v4Document.save();
  }
}

function isAlerted(level: AlertLevel, { amp, reverbs }: Pick<CommunityPost, "amp" | "reverbs">): boolean {
  if (level === "popular") return amp >= popularLikes || reverbs >= popularReplies;
  return level === "all";
}
