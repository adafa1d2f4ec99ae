import type { Store } from "../../server/disk/store.ts";
import type { Fields } from "../../server/requests/calls.ts";
import { listed, type PostRow } from "../shelf.ts";
import type { CommunityRow } from "./community-row.ts";

/** So many posts come with a community, and so many with their replies. */
const newest = 500;
const mostPosts = 5000;
/** Of one post, the newest. */
const mostReplies = 1000;
/** How much sealed text one answer has. */
const mostText = 8_000_000;

/** A post as it travels. Only members, or whoever has an open key, can read it. */
export function sealedPost(post: PostRow): Fields {
  return {
    id: post.id,
    pn: post.pn,
    ...(post.parent !== null && { parent: post.parent }),
    epoch: post.epoch,
    created: post.created,
    form: post.form,
    ...(post.body && { sealed: post.body, fc: post.fc }),
    ...(post.body && post.sig && { sig: post.sig }),
    amp: post.amp,
    reverbs: post.reverbs,
    hype: post.hype,
    resounds: post.resounds,
    removed: post.status === "removed",
  };
}

/**
 * Oldest first: the pinned posts and the newest, with as many of their replies as there is room for. Strangers only get those
 * under open keys.
 */
export function threadsOf(store: Store, { id, pins }: CommunityRow, { onlyOpen = false } = {}): Fields[] {
  const shown = `SELECT n FROM posts WHERE echo = ? AND status = 'live'${onlyOpen ? " AND open" : ""}`;
  const find = (where: string, ...values: string[]) =>
    store.all<{ n: number }>(`${shown} AND ${where}`, id, ...values).map(({ n }) => n);
  const pinned = listed(pins).flatMap((pin) => find("parent IS NULL AND id = ?", pin));
  const latest = find(`parent IS NULL ORDER BY created DESC, n DESC LIMIT ${newest}`);
  // Replies come after all posts, and replies to them later still: one long thread doesn't take the place of the others.
  const waiting = [...pinned, ...latest];
  const found = new Map<number, PostRow>();
  let text = 0;
  for (const n of waiting) {
    if (found.size >= mostPosts || text >= mostText) break;
    const post = found.has(n) ? undefined : store.get<PostRow>("SELECT * FROM posts WHERE n = ?", n);
    if (!post) continue;
    found.set(n, post);
    text += post.body.length;
    if (post.reverbs > 0)
      waiting.push(...find(`parent = ? ORDER BY created DESC LIMIT ${mostReplies}`, post.id));
  }
  const posts = [...found.values()].sort((one, other) => one.created - other.created || one.n - other.n);
  return posts.map(sealedPost);
}

export function openKeysOf(store: Store, community: string): { epoch: number; key: string }[] {
  return store.all(
    "SELECT epoch, key FROM community_open_keys WHERE community = ? ORDER BY epoch",
    community,
  );
}
