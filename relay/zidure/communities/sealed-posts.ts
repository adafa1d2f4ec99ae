import type { Fields } from "../../server/calls.ts";
import type { Store } from "../../server/store.ts";
import { listed, type PostRow } from "../shelf.ts";
import type { CommunityRow } from "./community-row.ts";

/** So many posts come with a community, and so many with their replies. */
const newest = 500;
const mostPosts = 5000;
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
    amp: post.amp,
    reverbs: post.reverbs,
    hype: post.hype,
    resounds: post.resounds,
    removed: post.status === "removed",
  };
}

/** Oldest first: the pinned posts and the newest, with their replies. Strangers only get those under open keys. */
export function threadsOf(store: Store, { id, pins }: CommunityRow, { onlyOpen = false } = {}): Fields[] {
  const shown = `status = 'live'${onlyOpen ? " AND open" : ""}`;
  const found = store.each<PostRow>(
    `WITH RECURSIVE pinned (id) AS (SELECT value FROM json_each(?)), found (n, id) AS (
      SELECT n, id FROM (SELECT n, id FROM posts WHERE echo = ? AND parent IS NULL AND ${shown}
        ORDER BY created DESC, n DESC LIMIT ${newest})
      UNION SELECT n, id FROM posts WHERE echo = ? AND parent IS NULL AND ${shown} AND id IN pinned
      UNION SELECT r.n, r.id FROM found f JOIN posts r ON r.echo = ? AND r.parent = f.id AND r.${shown.replace("AND ", "AND r.")}
    )
    SELECT p.* FROM found f JOIN posts p ON p.n = f.n ORDER BY p.id IN pinned DESC, p.created DESC LIMIT ${mostPosts}`,
    ...[JSON.stringify(listed(pins)), id, id, id],
  );
  const rows: PostRow[] = [];
  let text = 0;
  for (const row of found) {
    text += row.body.length;
    if (text > mostText) break;
    rows.push(row);
  }
  return rows.sort((one, other) => one.created - other.created || one.n - other.n).map(sealedPost);
}

export function openKeysOf(store: Store, community: string): { epoch: number; key: string }[] {
  return store.all(
    "SELECT epoch, key FROM community_open_keys WHERE community = ? ORDER BY epoch",
    community,
  );
}
