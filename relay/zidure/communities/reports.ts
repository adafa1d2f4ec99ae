import { readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, fromUtf8, readBase64 } from "#crypto/primitives/encoding.ts";
import { hmacSha256 } from "#crypto/primitives/primitives.ts";
import type { Call, Fields } from "../../server/calls.ts";
import { Refusal } from "../../server/refusal.ts";
import type { Store } from "../../server/store.ts";
import type { PostRow } from "../shelf.ts";
import type { Communities } from "./communities.ts";

const longestNote = 4000;
const mostReports = 1000;

/** Files what somebody reports of a post. When enough people do, it goes out of view until the staff has looked at it. */
export function report(communities: Communities, call: Call): Fields {
  const { body } = call;
  const { marks, relay, shelf, store, tokens } = communities.zidure;
  const { id } = communities.community(call.part(0));
  const token = tokens.expectAttune(call.headers, id);
  communities.zidure.limitWrites(token);
  const post = shelf.livePost(id, call.part(1));
  if (!post) throw new Refusal(404, "no_post");
  const [reason, note] = [body.text("reason"), body.textOrEmpty("note").slice(0, longestNote)];
  if (!marks.once(token, `report ${id} ${post.id}`, "")) return {};
  store.run(
    "INSERT INTO community_reports (community, post, reason, note, revealed) VALUES (?, ?, ?, ?, ?)",
    ...[
      id,
      post.n,
      reason,
      note,
      revealedOf(post, body.textOrEmpty("plain"), body.textOrEmpty("fk")) ?? null,
    ],
  );
  const sql = "SELECT count(*) AS n FROM community_reports WHERE post = ?";
  const reports = store.get<{ n: number }>(sql, post.n)?.n ?? 0;
  // Where earlier reports are gone, the staff has decided to keep the post. One person has many tokens, and could hide it again.
  const isJudged = post.reports + 1 > reports;
  store.run(
    "UPDATE posts SET reports = reports + 1, status = ? WHERE n = ?",
    ...[reports >= relay.limits.communityReports && !isJudged ? "held" : "live", post.n],
  );
  return {};
}

/** For the staff, oldest first. */
export function reportsOf(store: Store, community: string): Fields[] {
  const rows = store.all<PostRow & { reason: string; note: string; revealed: string | null }>(
    `SELECT p.id, p.pn, p.status, r.reason, r.note, r.revealed FROM community_reports r JOIN posts p ON p.n = r.post
      WHERE r.community = ? ORDER BY r.id LIMIT ${mostReports}`,
    community,
  );
  return rows.map(({ id, note, pn, reason, revealed, status }) => ({
    ...{ post: id, pn, held: status === "held", removed: status === "removed", reason, note },
    ...(revealed !== null && { revealed }),
  }));
}

/** The words that a reporter shows, if they are those that the author is committed to. */
function revealedOf({ fc }: PostRow, plain: string, fk: string): string | undefined {
  const [bytes, key] = [readBase64(plain), readBase64(fk)];
  if (!plain || !bytes || !key || b64u(hmacSha256(key, bytes)) !== fc) return undefined;
  const content = orNone(() => readJsonObject(fromUtf8(bytes)));
  const words = [content?.title, content?.t].filter((text) => typeof text === "string" && text !== "");
  // No character is cut in two.
  return (
    words
      .join("\n")
      .slice(0, longestNote)
      .replace(/[\ud800-\udbff]$/, "") || undefined
  );
}
