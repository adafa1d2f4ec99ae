import type { Database } from "#platform/database.ts";

/** What was deleted here, so that the account's other devices don't bring it back. */
export interface Tombstones {
  /** When chats were cleared, by their key for all devices. */
  cleared: Map<string, number>;
  /** The wire ids of deleted messages. */
  tombs: Set<string>;
}

export function syncTombstones(db: Database): Tombstones {
  const cleared = db.all<{ k: string; at: number }>("SELECT * FROM sync_cleared");
  const tombs = db.all<{ wire: string }>("SELECT wire FROM sync_tombs WHERE ahead = 0");
  return {
    cleared: new Map(cleared.map(({ k, at }) => [k, at])),
    tombs: new Set(tombs.map(({ wire }) => wire)),
  };
}
