import type { Database } from "#platform/database.ts";
import type { Message } from "#records/message.ts";
import { findMessages, findPage, messagesOf } from "./message-rows.ts";

/** A post of a private Varo with the beginning of its thread. */
export interface VaroPost {
  readonly post: Message;
  /** Direct ones, the oldest first. */
  readonly replies: readonly Message[];
  /** Of all replies, also those to replies. */
  readonly replyCount: number;
}

export interface VaroStats {
  /** Likes of all posts and replies. */
  readonly amplitude: number;
  readonly posts: number;
  readonly replies: number;
  /** Posts and replies since the time that was asked for. */
  readonly recent: number;
  /** When the first and the last thing came there, also those that were deleted. */
  readonly first: number | null;
  readonly last: number | null;
}

const mostReplies = 100;
const longestThread = 5000;

/** A member may write under the wire id of another's post. The first one that came is meant. */
const posted = `system = 0 AND wire_id IS NOT NULL AND NOT EXISTS (SELECT 1 FROM messages earlier
  WHERE earlier.wire_id = messages.wire_id AND earlier.contact_id = messages.contact_id
  AND earlier.rowid < messages.rowid)`;

/** A post and all that hangs on it. Members name the parents, and a ring of them ends as well. */
const thread = `WITH RECURSIVE thread (wire) AS (VALUES (?) UNION
  SELECT wire_id FROM thread JOIN messages ON parent_wire = wire
  WHERE contact_id = ? AND system = 0 AND wire_id IS NOT NULL)`;

/** The newest posts that answer nothing. */
export function loadVaroPosts(
  db: Database,
  conversation: string,
  most: number,
): { posts: VaroPost[]; complete: boolean } {
  const page = findPage(
    db,
    { most },
    `WHERE contact_id = ? AND parent_wire IS NULL AND ${posted} ORDER BY sent_ts DESC, id DESC`,
    conversation,
  );
  const posts = messagesOf(page).map((post) => {
    const wire = post.wireId ?? "";
    const count = db.get<{ n: number }>(`${thread} SELECT COUNT(*) AS n FROM thread`, wire, conversation);
    const replyCount = (count?.n ?? 1) - 1;
    return { post, replyCount, replies: replyCount > 0 ? repliesTo(db, conversation, wire) : [] };
  });
  return { posts, complete: page.complete };
}

function repliesTo(db: Database, conversation: string, wire: string): Message[] {
  return findMessages(
    db,
    `WHERE contact_id = ? AND parent_wire = ? AND ${posted} ORDER BY sent_ts LIMIT ${mostReplies}`,
    ...[conversation, wire],
  );
}

/** A post and its replies at any depth, the oldest first. */
export function loadVaroThread(db: Database, conversation: string, root: string): Message[] {
  return messagesOf(
    findPage(
      db,
      { most: longestThread },
      `WHERE contact_id = ? AND ${posted} AND wire_id IN (${thread} SELECT wire FROM thread) ORDER BY sent_ts`,
      ...[conversation, root, conversation],
    ),
  );
}

export function varoStats(db: Database, conversation: string, like: string, since: number): VaroStats {
  const written = "contact_id = ? AND system = 0 AND deleted = 0";
  const times = db.get<Pick<VaroStats, "first" | "last">>(
    "SELECT MIN(ts) AS first, MAX(ts) AS last FROM messages WHERE contact_id = ? AND system = 0",
    conversation,
  );
  const counts = db.get<Pick<VaroStats, "posts" | "replies" | "recent">>(
    `SELECT COUNT(*) - COUNT(parent_wire) AS posts, COUNT(parent_wire) AS replies,
      COUNT(CASE WHEN ts > ? THEN 1 END) AS recent FROM messages WHERE ${written}`,
    ...[since, conversation],
  );
  const likes = db.get<{ n: number }>(
    `SELECT COUNT(*) AS n FROM messages, json_each(CASE WHEN json_valid(reactions_by) THEN reactions_by END)
    WHERE ${written} AND value = ?`,
    ...[conversation, like],
  );
  const none = { posts: 0, replies: 0, recent: 0, first: null, last: null };
  return { amplitude: likes?.n ?? 0, ...none, ...counts, ...times };
}
