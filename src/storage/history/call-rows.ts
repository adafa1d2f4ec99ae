/*
 * Keeps the call log in the table `call_log`, one row for each call. Booleans are stored as 0 or 1
 * and turned back on loading, where defaults replace nulls. The id that an insert gives back is
 * what later changes or deletes a single row, while the peer selects all calls with one contact.
 */
import type { Database } from "#platform/database.ts";
import type { CallLogEntry } from "#records/conversation.ts";
import { flag } from "./columns.ts";

/** Gives the id of the new row. */
export function insertCallLog(db: Database, call: CallLogEntry): number {
  // An id in `call` isn't passed on: the database numbers the row.
  return db.run(
    `INSERT INTO call_log (peer, video, incoming, reason, connected, ts, duration)
        VALUES (@peer, @video, @incoming, @reason, @connected, @ts, @duration)`,
    {
      peer: call.peer,
      video: flag(call.video),
      incoming: flag(call.incoming),
      reason: call.reason,
      connected: flag(call.connected),
      ts: call.ts,
      duration: call.duration,
    },
  ).lastId;
}

export function updateCallLogReason(db: Database, id: number, reason: string): void {
  db.run("UPDATE call_log SET reason = ? WHERE id = ?", reason, id);
}

/** The newest first. */
export function loadCallLog(db: Database): CallLogEntry[] {
  // Rows beyond the newest 300 stay in the table but aren't returned.
  const rows = db.all<{
    id: number;
    peer: string;
    video: number | null;
    incoming: number | null;
    reason: string | null;
    connected: number | null;
    ts: number | null;
    duration: number | null;
  }>("SELECT * FROM call_log ORDER BY ts DESC LIMIT 300");
  // A null flag reads as false, a null time or duration as 0.
  return rows.map((row) => ({
    id: row.id,
    peer: row.peer,
    video: row.video === 1,
    incoming: row.incoming === 1,
    reason: row.reason ?? "hangup",
    connected: row.connected === 1,
    ts: row.ts ?? 0,
    duration: row.duration ?? 0,
  }));
}

export function deleteCallLogEntry(db: Database, id: number): void {
  db.run("DELETE FROM call_log WHERE id = ?", id);
}

export function deleteCallsWith(db: Database, peer: string): void {
  db.run("DELETE FROM call_log WHERE peer = ?", peer);
}

/** Moves calls to another account of the same person. */
export function callsGoTo(db: Database, from: string, to: string): void {
  // The placeholders are filled in order, so `to` comes before `from`.
  db.run("UPDATE call_log SET peer = ? WHERE peer = ?", to, from);
}

export function clearCallLog(db: Database): void {
  db.run("DELETE FROM call_log");
}
