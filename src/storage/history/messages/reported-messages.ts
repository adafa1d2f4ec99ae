import type { Database, SqlValue } from "#platform/database.ts";
import type { Message } from "#records/message.ts";
import { findPage, messagesOf } from "./message-rows.ts";
import { franksByWire } from "./proofs.ts";

/** Which messages of a chat a report takes. */
export interface ReportedPart {
  /** The account that is reported. */
  readonly about: string;
  /** In a group, what other members wrote never goes along, and the user's own messages only when they are picked. */
  readonly inGroup: boolean;
  /** Ids of messages; without them, the whole chat. */
  readonly picked: readonly string[] | undefined;
}

export interface ReportedMessage {
  readonly message: Message;
  /** Its franking record, for a text of the reported account's. */
  readonly proof: Record<string, unknown> | undefined;
}

/** A page of the messages that go along with a report, the newest first: go on before the last one until none come. */
export function loadReported(
  db: Database,
  conversation: string,
  { about, inGroup, picked }: ReportedPart,
  before?: { at: number; id: string },
): ReportedMessage[] {
  const conditions: [sql: string, ...values: SqlValue[]][] = [
    ["contact_id = ? AND deleted = 0 AND view_once = 0 AND system = 0", conversation],
  ];
  if (before) conditions.push(["(ts, id) < (?, ?)", before.at, before.id]);
  if (picked) conditions.push(["id IN (SELECT value FROM json_each(?))", JSON.stringify(picked)]);
  if (inGroup) conditions.push([`(mine = 0 AND sender_id = ?${picked ? " OR mine = 1" : ""})`, about]);
  const which = `WHERE ${conditions.map(([sql]) => sql).join(" AND ")} ORDER BY ts DESC, id DESC`;
  const page = findPage(db, { most: 250 }, which, ...conditions.flatMap(([, ...values]) => values));
  return messagesOf(page).map((message) => {
    const { mediaKind, mine, wireId } = message;
    const isTheirText = !mine && mediaKind === "none" && wireId;
    return {
      message,
      proof: isTheirText ? franksByWire(db, conversation, about, wireId).get(wireId) : undefined,
    };
  });
}
