import { readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, fromUtf8, readBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { hmacSha256, randomBytes } from "#crypto/primitives/primitives.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { lastingValue } from "../../server/disk/lasting-values.ts";
import type { Store } from "../../server/disk/store.ts";
import type { Call, Fields } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import type { PostRow } from "../shelf.ts";
import type { Communities } from "./communities.ts";
import { isLapsed, type MemberRow } from "./roster.ts";

const longestNote = 4000;
const mostReports = 1000;

/**
 * Files what somebody reports of a post. When enough members do, it goes out of view until the staff has looked at it. Others
 * have as many tokens as they like, so what they say is only shown to the staff.
 */
export function report(communities: Communities, call: Call): Fields {
  const { body } = call;
  const { marks, relay, shelf, store, tokens } = communities.zidure;
  const community = communities.community(call.part(0));
  const { id } = community;
  const asker = body.has("by")
    ? communities.ask(call, { may: "anybody" }, (caller) =>
        communityStatements.reportMessage(caller, call.part(1)),
      )
    : undefined;
  const token = asker?.token ?? tokens.expectAttune(call.headers, id);
  communities.zidure.limitWrites(token);
  const post = shelf.livePost(id, call.part(1));
  if (!post) throw new Refusal(404, "no_post");
  const reason = body.text("reason");
  const note = body.textOrEmpty("note").slice(0, longestNote);
  const member = asker?.member;
  const isMember = member?.state === "active" && !isLapsed(member, community, communities.now);
  const digest = isMember ? reporterDigest(relay.store, member, post) : null;
  const revealed = revealedOf(post, body.textOrEmpty("plain"), body.textOrEmpty("fk")) ?? null;
  if (!marks.once(token, `report ${id} ${post.id}`, "")) return {};
  relay.disk.takeBody(call);
  const { changes } = store.run(
    "INSERT OR IGNORE INTO community_reports (community, post, reason, note, revealed, member) VALUES (?, ?, ?, ?, ?, ?)",
    id,
    post.n,
    reason,
    note,
    revealed,
    digest,
  );
  if (changes === 0) return {};
  // Whoever runs the relay gets it too: the staff may be whom it is about, and can drop what they have.
  store.run(
    "INSERT INTO reports (echo, post, reason, note, revealed, at) VALUES (?, ?, ?, ?, ?, ?)",
    id,
    post.id,
    reason,
    note,
    revealed,
    communities.now,
  );
  const sql = "SELECT count(*) AS n, count(member) AS members FROM community_reports WHERE post = ?";
  const { members, n } = store.get<{ n: number; members: number }>(sql, post.n) ?? { members: 0, n: 0 };
  // Where earlier reports are gone, the staff has decided to keep the post.
  const isJudged = post.reports + 1 > n;
  store.run(
    "UPDATE posts SET reports = reports + 1, status = ? WHERE n = ?",
    members >= relay.limits.communityReports && !isJudged ? "held" : "live",
    post.n,
  );
  return {};
}

/** Sets one member's report of a post apart from others. Its key is in another file, so this one doesn't say who reported. */
function reporterDigest(store: Store, member: MemberRow, post: PostRow): Uint8Array {
  const key = lastingValue(store, "reporters", () => b64u(randomBytes(32)));
  return hmacSha256(utf8(key), utf8(`${member.n} ${post.n}`));
}

/** For the staff, oldest first. Strangers can't crowd out what members say. */
export function reportsOf(store: Store, community: string): Fields[] {
  const rows = store.all<PostRow & { reason: string; note: string; revealed: string | null }>(
    `SELECT p.id, p.pn, p.status, r.reason, r.note, r.revealed FROM
      (SELECT * FROM community_reports WHERE community = ? ORDER BY member IS NULL, id LIMIT ${mostReports}) r
      JOIN posts p ON p.n = r.post ORDER BY r.id`,
    community,
  );
  return rows.map(({ id, note, pn, reason, revealed, status }) => ({
    post: id,
    pn,
    held: status === "held",
    removed: status === "removed",
    reason,
    note,
    ...(revealed !== null && { revealed }),
  }));
}

/** The words that a reporter shows, if they are those that the author is committed to. */
function revealedOf({ fc }: PostRow, plain: string, fk: string): string | undefined {
  const bytes = readBase64(plain);
  const key = readBase64(fk);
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
