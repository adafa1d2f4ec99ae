import type { Database } from "#platform/database.ts";
import type { Message } from "#records/message.ts";
import { findMessages, findPage, messagesOf } from "./message-rows.ts";

/** A post of a private Varo with the beginning of its thread. */
export interface VaroPost {
  readonly post: Message;
  /** The beginnings of those direct ones that are liked most. */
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

/** A place in a list of posts, which goes on after it. */
export type PostPlace = Pick<Message, "id" | "sentAt">;

const mostReplies = 2;
/** A card has two lines for each of them. */
const longestPreview = 1000;
const longestThread = 5000;

/** A member may write under the wire id of another's post. The first one that came is meant. */
const posted = `system = 0 AND wire_id IS NOT NULL AND NOT EXISTS (SELECT 1 FROM messages earlier
  WHERE earlier.wire_id = messages.wire_id AND earlier.contact_id = messages.contact_id
  AND earlier.rowid < messages.rowid)`;

/**
 * A post and all that hangs on it. Members name the parents, and a ring of them ends as well. The order of a cross join is
 * kept: otherwise the whole chat would be read for each post.
 */
const thread = `WITH RECURSIVE thread (wire) AS (VALUES (?) UNION
  SELECT wire_id FROM thread CROSS JOIN messages ON parent_wire = wire
  WHERE contact_id = ? AND ${posted})`;

/** The newest posts that answer nothing, with those replies that have most of these reactions. */
export function loadVaroPosts(
  db: Database,
  conversation: string,
  { after, like, most }: { after?: PostPlace | undefined; like: string; most: number },
): { posts: VaroPost[]; complete: boolean } {
  const page = findPage(
    db,
    { most },
    `WHERE contact_id = ? AND parent_wire IS NULL AND ${posted} ${after ? "AND (sent_ts, id) < (?, ?)" : ""}
    ORDER BY sent_ts DESC, id DESC`,
    conversation,
    ...valuesOf(after),
  );
  const posts = messagesOf(page).map((post) => {
    const wire = post.wireId ?? "";
    const count = db.get<{ n: number }>(`${thread} SELECT COUNT(*) AS n FROM thread`, wire, conversation);
    const replyCount = (count?.n ?? 1) - 1;
    return { post, replyCount, replies: replyCount > 0 ? bestReplies(db, conversation, wire, like) : [] };
  });
  return { posts, complete: page.complete };
}

function bestReplies(db: Database, conversation: string, wire: string, like: string): Message[] {
  const likes = `(SELECT COUNT(*) FROM json_each(CASE WHEN json_valid(reactions_by) THEN reactions_by END)
    WHERE value = ?)`;
  const found = findMessages(
    db,
    `WHERE contact_id = ? AND parent_wire = ? AND deleted = 0 AND ${posted}
    ORDER BY ${likes} DESC, sent_ts LIMIT ${mostReplies}`,
    conversation,
    wire,
    like,
  );
  return found.map((reply) => ({ ...reply, text: reply.text.slice(0, longestPreview) }));
}

/** A post and its replies at any depth, the oldest first. */
export function loadVaroThread(
  db: Database,
  conversation: string,
  root: string,
  after?: PostPlace,
): { messages: Message[]; complete: boolean } {
  // The plus signs keep it from going through the whole chat in the order of time.
  const page = findPage(
    db,
    { most: longestThread },
    `WHERE +contact_id = ? AND ${posted} AND wire_id IN (${thread} SELECT wire FROM thread)
    ${after ? "AND (+sent_ts, id) > (?, ?)" : ""} ORDER BY +sent_ts, id`,
    conversation,
    root,
    conversation,
    ...valuesOf(after),
  );
  return { messages: messagesOf(page), complete: page.complete };
}

function valuesOf(place: PostPlace | undefined): (string | number)[] {
  return place ? [place.sentAt ?? 0, place.id] : [];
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
    since,
    conversation,
  );
  const likes = db.get<{ n: number }>(
    `SELECT COUNT(*) AS n FROM messages, json_each(CASE WHEN json_valid(reactions_by) THEN reactions_by END)
    WHERE ${written} AND value = ?`,
    conversation,
    like,
  );
  const none = { posts: 0, replies: 0, recent: 0, first: null, last: null };
  return { amplitude: likes?.n ?? 0, ...none, ...counts, ...times };
}
