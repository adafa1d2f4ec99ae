import type { Store } from "../../server/disk/store.ts";
import type { Fields } from "../../server/requests/calls.ts";
import { listed, type PostRow } from "../shelf.ts";
import type { CommunityRow } from "./community-row.ts";

/** So many posts come at once, and so many with their replies. */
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
 * Oldest first: the pinned posts and the newest, with as many of their replies as there is room for. Whoever reads on asks for those
 * `before` the time that was `next`, and whoever looks for one `post` gets it too, however old it is. Strangers only get those under
 * open keys.
 */
export function threadsOf(
  store: Store,
  { id, pins }: CommunityRow,
  query: URLSearchParams,
  { onlyOpen = false } = {},
): { posts: Fields[]; next: number | null } {
  const shown = `SELECT n FROM posts WHERE echo = ? AND status = 'live'${onlyOpen ? " AND open" : ""}`;
  const find = (where: string, value: string | number) =>
    store.all<{ n: number }>(`${shown} AND ${where}`, id, value).map(({ n }) => n);
  const before = query.get("before");
  const named = [query.get("post") ?? [], before === null ? listed(pins) : []].flat();
  const page = find(
    `parent IS NULL AND created <= ? ORDER BY created DESC, n DESC LIMIT ${newest}`,
    Number(before ?? Number.MAX_SAFE_INTEGER),
  );
  // Replies come after all posts, and replies to them later still: one long thread doesn't take the place of the others.
  const waiting = [...named.flatMap((post) => find("id = ?", post)), ...page];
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
  const given = page.flatMap((n) => found.get(n) ?? []);
  const isWhole = page.length < newest && given.length === page.length;
  const posts = [...found.values()].sort((one, other) => one.created - other.created || one.n - other.n);
  return { posts: posts.map(sealedPost), next: (!isWhole && given.at(-1)?.created) || null };
}

export function openKeysOf(store: Store, community: string): { epoch: number; key: string }[] {
  return store.all(
    "SELECT epoch, key FROM community_open_keys WHERE community = ? ORDER BY epoch",
    community,
  );
}
