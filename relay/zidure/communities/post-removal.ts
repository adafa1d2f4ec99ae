import { listed, type PostRow, type Shelf } from "../shelf.ts";
import type { MemberRow } from "./roster.ts";

/** Takes a post from everybody, with its files and whatever reports have shown of it. */
export function takeDown(shelf: Shelf, post: PostRow): void {
  const { store } = shelf;
  const pins =
    store.get<{ pins: string }>("SELECT pins FROM communities WHERE id = ?", post.echo)?.pins ?? "";
  const left = listed(pins).filter((id) => id !== post.id);
  store.run("UPDATE communities SET pins = ? WHERE id = ?", left.join(), post.echo);
  store.run("DELETE FROM community_reports WHERE post = ?", post.n);
  store.run("UPDATE reports SET revealed = NULL WHERE echo = ? AND post = ?", post.echo, post.id);
  // A post that is out of view counts until it is gone.
  shelf.withdraw({ ...post, status: "live" });
}

/** All that somebody has posted in a community, under each mark that they had. */
export function takeDownAll(shelf: Shelf, { community, n }: MemberRow): void {
  const posts = shelf.store.all<{ n: number }>(
    `SELECT p.n FROM community_marks k JOIN posts p ON p.pn = k.mark AND p.echo = k.community
      WHERE k.member = ? AND k.community = ? AND p.status IN ('live', 'held')`,
    n,
    community,
  );
  for (const post of shelf.each(posts)) takeDown(shelf, post);
}
