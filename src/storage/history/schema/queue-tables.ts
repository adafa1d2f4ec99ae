import { asObject, asText, readJsonObject } from "#core/json.ts";
import type { Database } from "#platform/database.ts";
import { keepLetter, settleLetters } from "../letter-rows.ts";
import { addToOutbox } from "../outbox-rows.ts";
import { deleteSession, loadSessionsByPrefix } from "../session-rows.ts";

/**
 * Earlier versions kept letters and unsent controls among the sessions, told apart by a prefix, and knew an unsent
 * message by its status alone.
 */
export function fillQueueTables(db: Database): void {
  for (const [relayId, letter] of takeRows(db, "in:")) keepLetter(db, { relayId, letter });
  const placed = takeRows(db, "had:").map(([relayId]) => relayId);
  settleLetters(db, placed);
  // Before the controls, which may be about them.
  db.run(
    `INSERT OR IGNORE INTO outbox (id, kind, contact_id, recipient, wire, content)
    SELECT c.id || '|' || m.id, 'message', c.id, account_id, wire_id, '{}'
    FROM messages m JOIN contacts c ON c.id = contact_id
    WHERE mine = 1 AND status < 2 AND status = 0 AND deleted = 0 AND wire_id <> '' AND account_id <> ''
    ORDER BY ts, m.rowid`,
  );
  for (const [id, row] of takeRows(db, "out:")) takeOverControl(db, id, row);
}

/** Its id was the peer's account, a bar, and a name of its own. */
function takeOverControl(db: Database, id: string, row: string): void {
  const [to = ""] = id.split("|");
  const { operation, siblings } = readJsonObject(row) ?? {};
  const ctl = asObject(operation);
  const isUnsend = ctl?.op === "unsend";
  const chat = db.get<{ id: string }>("SELECT id FROM contacts WHERE account_id = ?", to)?.id;
  if (!ctl || !(chat || isUnsend)) return;
  addToOutbox(db, [
    {
      ...{ id, to, chat: chat ?? "", wire: asText(ctl.target), outlivesChat: isUnsend },
      kind: isUnsend ? "unsend" : "control",
      content: { ctl, siblings },
    },
  ]);
}

function takeRows(db: Database, prefix: string): [name: string, text: string][] {
  return [...loadSessionsByPrefix(db, prefix)].map(([key, text]) => {
    deleteSession(db, key);
    return [key.slice(prefix.length), text];
  });
}
