import { readJsonObject } from "#core/json.ts";
import type { Database } from "#platform/database.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import { flag } from "./columns.ts";

interface Row {
  id: string;
  kind: OutboxItem["kind"];
  contact_id: string;
  recipient: string;
  wire: string | null;
  content: string;
  outlives_chat: number;
}

/** How the outbox has changed since it was last written. */
export interface OutboxChange {
  readonly added: readonly OutboxItem[];
  /** The ids of items that are done with. */
  readonly removed: readonly string[];
  /** The wire ids of messages that the relay has taken. */
  readonly sent: readonly string[];
}

export function addToOutbox(db: Database, items: readonly OutboxItem[]): void {
  for (const { id, kind, chat, to, wire, content, outlivesChat } of items) {
    db.run(
      `INSERT OR IGNORE INTO outbox (id, kind, contact_id, recipient, wire, content, outlives_chat)
        VALUES (@id, @kind, @contact_id, @recipient, @wire, @content, @outlives_chat)`,
      {
        id,
        kind,
        contact_id: chat,
        recipient: to,
        wire: wire ?? null,
        content: JSON.stringify(content),
        outlives_chat: flag(outlivesChat),
      },
    );
  }
}

export function removeFromOutbox(db: Database, ids: readonly string[]): void {
  db.run("DELETE FROM outbox WHERE id IN (SELECT value FROM json_each(?))", JSON.stringify(ids));
}

/** In the order in which they came. */
export function loadOutbox(db: Database): OutboxItem[] {
  return db.all<Row>("SELECT * FROM outbox ORDER BY seq").map((row) => ({
    id: row.id,
    kind: row.kind,
    chat: row.contact_id,
    to: row.recipient,
    wire: row.wire ?? undefined,
    content: readJsonObject(row.content) ?? {},
    outlivesChat: row.outlives_chat === 1,
  }));
}
