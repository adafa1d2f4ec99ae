import type { Store } from "../../server/disk/store.ts";
import type { Fields } from "../../server/requests/calls.ts";
import { fitting } from "../answers.ts";
import { listed, type PostRow } from "../shelf.ts";
import type { CommunityRow } from "./community-row.ts";
import type { MemberRow } from "./roster.ts";

/** So many posts come at once, and so many with their replies. */
const newest = 500;
const mostPosts = 5000;
/** Of one post, the newest. */
const mostReplies = 1000;
/** Of somebody's own. Each may be long. */
const mostOwn = 50;
/** How many bytes of sealed text one answer has. */
const mostText = 4_000_000;

/** What is known of a post before its text is read. */
type Found = Pick<PostRow, "n" | "id" | "created" | "reverbs"> & { bytes: number };

/** A post as it travels. Only members, or whoever has an open key, can read it. */
export function sealedPost(post: PostRow): Fields {
  return {
    id: post.id,
    pn: post.pn,
    ...(post.parent !== null && { parent: post.parent }),
    epoch: post.epoch,
    created: post.created,
    form: post.form,
    ...(post.body && { sealed: post.body, fc: post.fc, sig: post.sig }),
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
  const shown = `SELECT n, id, created, reverbs, octet_length(body) AS bytes FROM posts
    WHERE echo = ? AND status = 'live'${onlyOpen ? " AND open" : ""}`;
  const find = (where: string, value: string | number) =>
    store.all<Found>(`${shown} AND ${where}`, id, value);
  const before = query.get("before");
  const named = [query.get("post") ?? [], before === null ? listed(pins) : []].flat();
  const page = find(
    `parent IS NULL AND created <= ? ORDER BY created DESC, n DESC LIMIT ${newest}`,
    Number(before ?? Number.MAX_SAFE_INTEGER),
  );
  // Replies come after all posts, and replies to them later still: one long thread doesn't take the place of the others.
  const waiting = [...named.flatMap((post) => find("id = ?", post)), ...page];
  const found = new Map<number, Found>();
  for (const post of waiting) {
    if (found.size >= mostPosts) break;
    if (found.has(post.n)) continue;
    found.set(post.n, post);
    if (post.reverbs > 0)
      waiting.push(...find(`parent = ? ORDER BY created DESC LIMIT ${mostReplies}`, post.id));
  }
  const given = fitting([...found.values()], mostText);
  const isGiven = new Set(given.map(({ n }) => n));
  const missing = page.find(({ n }) => !isGiven.has(n));
  const posts = given
    .sort((one, other) => one.created - other.created || one.n - other.n)
    .flatMap(({ n }) => store.get<PostRow>("SELECT * FROM posts WHERE n = ?", n) ?? []);
  // Whoever reads on gets those that there was no room for, with what came before them.
  const next = missing ? missing.created + 1 : page[newest - 1]?.created;
  return { posts: posts.map(sealedPost), next: next ?? null };
}

/** What one member has posted or replied there under any of their marks, the newest first. They read on `before` the number in `next`. */
export function postsBy(
  store: Store,
  { community, n }: MemberRow,
  query: URLSearchParams,
): { posts: Fields[]; next: number | null } {
  const found = store.all<Pick<PostRow, "n">>(
    `SELECT p.n FROM community_marks k JOIN posts p ON p.pn = k.mark AND p.echo = k.community
      WHERE k.member = ? AND k.community = ? AND p.n < ? AND p.status IN ('live', 'held') ORDER BY p.n DESC LIMIT ${mostOwn}`,
    n,
    community,
    Number(query.get("before") ?? Number.MAX_SAFE_INTEGER),
  );
  const posts = found.flatMap(({ n }) => store.get<PostRow>("SELECT * FROM posts WHERE n = ?", n) ?? []);
  return { posts: posts.map(sealedPost), next: found[mostOwn - 1]?.n ?? null };
}

export function openKeysOf(store: Store, community: string): { epoch: number; key: string }[] {
  return store.all(
    "SELECT epoch, key FROM community_open_keys WHERE community = ? ORDER BY epoch",
    community,
  );
}
