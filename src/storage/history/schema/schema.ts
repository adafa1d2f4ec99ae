import type { Database } from "#platform/database.ts";
import { attempt, type Report } from "../report.ts";
import { foldContactRows } from "./fold-chats.ts";
import { steps as allSteps, stepsDue, takeSteps } from "./steps.ts";

/** What other readers of the file see. Our own changes beyond it are counted in `steps.ts`. */
export const schemaVersion = 30;

/** A file that a newer Velmura has written. It stays as it is. */
export class SchemaFromFuture extends Error {
  override readonly name = "SchemaFromFuture";
  constructor(readonly version: number) {
    super(`v${version}`);
  }
}

/** Every table as it is now. Times are milliseconds since 1970, flags 0 or 1, lists and maps JSON. */
const tables = {
  contacts: [
    "id TEXT PRIMARY KEY",
    "nickname TEXT NOT NULL",
    "handle TEXT NOT NULL",
    "online INTEGER NOT NULL DEFAULT 0",
    "account_id TEXT",
    "unread INTEGER NOT NULL DEFAULT 0",
    "sort_ts INTEGER NOT NULL DEFAULT 0",
  ],
  messages: [
    "id TEXT NOT NULL",
    "contact_id TEXT NOT NULL",
    "body TEXT NOT NULL",
    "mine INTEGER NOT NULL",
    "ts INTEGER NOT NULL",
    "view_once INTEGER NOT NULL DEFAULT 0",
    "viewed INTEGER NOT NULL DEFAULT 0",
    "status INTEGER NOT NULL DEFAULT 3",
    "wire_id TEXT",
    "sender_id TEXT",
    "read_receipt_sent INTEGER NOT NULL DEFAULT 0",
    "server_id TEXT",
    "reply_text TEXT",
    "reply_wire TEXT",
    "forwarded INTEGER NOT NULL DEFAULT 0",
    "deleted INTEGER NOT NULL DEFAULT 0",
    "edited INTEGER NOT NULL DEFAULT 0",
    "reaction TEXT",
    "media_kind INTEGER NOT NULL DEFAULT 0",
    "blob_id TEXT",
    "content_type TEXT",
    "media_name TEXT",
    "media_size INTEGER",
    "media_path TEXT",
    "media_key TEXT",
    "expires_at INTEGER NOT NULL DEFAULT 0",
    "system INTEGER NOT NULL DEFAULT 0",
    "read_by TEXT",
    "reactions_by TEXT",
    "perms INTEGER NOT NULL DEFAULT 0",
    "media_gone INTEGER NOT NULL DEFAULT 0",
    "labels TEXT",
    "preview TEXT",
    "echo_pn TEXT",
    "parent_wire TEXT",
    "filed_from_label TEXT",
    "filed_from_account TEXT",
    "filed_from_chat TEXT",
    "ref_wire TEXT",
    "delivered_by TEXT",
    "sent_ts INTEGER",
    "album_id TEXT",
    "album_idx INTEGER",
    "album_n INTEGER",
    "album_gone INTEGER",
    "delivered_ts INTEGER",
    "read_ts INTEGER",
    "seen_ts INTEGER",
    "changed_at TEXT",
    "timer_set_at INTEGER",
    "PRIMARY KEY (contact_id, id)",
  ],
  sessions: ["account_id TEXT PRIMARY KEY", "state TEXT NOT NULL"],
  answered_sessions: ["address TEXT NOT NULL", "ek TEXT NOT NULL", "PRIMARY KEY (address, ek)"],
  opened_envelopes: ["seq INTEGER PRIMARY KEY", "hash TEXT NOT NULL"],
  letters: ["seq INTEGER PRIMARY KEY", "relay_id TEXT NOT NULL UNIQUE", "letter TEXT NOT NULL"],
  placed_letters: ["seq INTEGER PRIMARY KEY", "relay_id TEXT NOT NULL"],
  outbox: [
    "seq INTEGER PRIMARY KEY",
    "id TEXT NOT NULL UNIQUE",
    "kind TEXT NOT NULL",
    "contact_id TEXT NOT NULL",
    "recipient TEXT NOT NULL",
    "wire TEXT",
    "content TEXT NOT NULL",
    "outlives_chat INTEGER NOT NULL DEFAULT 0",
  ],
  early_arrivals: [
    "seq INTEGER PRIMARY KEY",
    "id TEXT NOT NULL UNIQUE",
    "lacks TEXT NOT NULL",
    "grp TEXT NOT NULL",
    "sender TEXT NOT NULL",
    "tag TEXT NOT NULL",
    "relay_at INTEGER",
    "kept_at INTEGER NOT NULL",
    "size INTEGER NOT NULL",
    "content TEXT NOT NULL",
  ],
  call_log: [
    "id INTEGER PRIMARY KEY AUTOINCREMENT",
    "peer TEXT NOT NULL",
    "video INTEGER NOT NULL DEFAULT 0",
    "incoming INTEGER NOT NULL DEFAULT 0",
    "reason TEXT NOT NULL",
    "connected INTEGER NOT NULL DEFAULT 0",
    "ts INTEGER NOT NULL",
    "duration INTEGER NOT NULL DEFAULT 0",
  ],
  stories: [
    "id TEXT PRIMARY KEY",
    "author TEXT NOT NULL",
    "mine INTEGER NOT NULL DEFAULT 0",
    "kind TEXT NOT NULL",
    "body TEXT",
    "blob_id TEXT",
    "blob_key TEXT",
    "content_type TEXT",
    "ts INTEGER NOT NULL",
    "expires INTEGER NOT NULL",
    "viewed INTEGER NOT NULL DEFAULT 0",
    "viewers TEXT",
    "reactions TEXT",
    "repliers TEXT",
  ],
  story_pending_del: [
    "story_id TEXT NOT NULL",
    "peer TEXT NOT NULL",
    "until INTEGER NOT NULL",
    "PRIMARY KEY (story_id, peer)",
  ],
  groups: [
    "gid TEXT PRIMARY KEY",
    "name TEXT NOT NULL",
    "epoch INTEGER NOT NULL DEFAULT 0",
    "created_by TEXT NOT NULL",
    "description TEXT",
    "avatar_path TEXT",
    "ended INTEGER NOT NULL DEFAULT 0",
    "pins TEXT",
    "flags INTEGER NOT NULL DEFAULT 0",
    "echo TEXT",
    "photo TEXT",
    "signed TEXT",
  ],
  group_members: [
    "gid TEXT NOT NULL",
    "account_id TEXT NOT NULL",
    "is_admin INTEGER NOT NULL DEFAULT 0",
    "admin_place INTEGER",
    "joined_ts INTEGER",
    "PRIMARY KEY (gid, account_id)",
  ],
  group_courses: ["gid TEXT PRIMARY KEY", "course TEXT NOT NULL"],
  franks: [
    "wire TEXT NOT NULL",
    "contact_id TEXT NOT NULL",
    "sender TEXT NOT NULL",
    "data TEXT NOT NULL",
    "ts INTEGER NOT NULL",
    "PRIMARY KEY (contact_id, wire, sender)",
  ],
  origins: [
    "wire TEXT NOT NULL",
    "og TEXT NOT NULL",
    "h TEXT NOT NULL",
    "ts INTEGER NOT NULL",
    "contact_id TEXT",
    "author TEXT",
    "PRIMARY KEY (contact_id, wire, author)",
  ],
  sync_tombs: [
    "wire TEXT NOT NULL",
    "at INTEGER NOT NULL",
    "author TEXT",
    "ahead INTEGER NOT NULL DEFAULT 0",
    "taken_back INTEGER NOT NULL DEFAULT 0",
    "PRIMARY KEY (wire, author)",
  ],
  sync_cleared: ["k TEXT PRIMARY KEY", "at INTEGER NOT NULL"],
  disappeared: ["seq INTEGER PRIMARY KEY", "wire TEXT NOT NULL", "author TEXT"],
  gone_files: ["path TEXT PRIMARY KEY"],
  gone_chats: ["id TEXT PRIMARY KEY", "account_id TEXT"],
  used_numbers: ["word TEXT PRIMARY KEY", "number INTEGER NOT NULL"],
  schema_steps: ["name TEXT PRIMARY KEY"],
};

/** The word before the number of a message's id, and the number, as the index below has them. */
export const idWord = "rtrim(id, '0123456789')";
export const idNumber = "CAST(ltrim(id, 'abcdefghijklmnopqrstuvwxyz') AS INTEGER)";

const onePerAccount = "idx_contacts_account";
/** A message that names a blob and has no file. Queries repeat this to the letter, so that its index serves them. */
export const unfetched =
  "media_path IS NULL AND blob_id IS NOT NULL AND media_key IS NOT NULL AND deleted = 0 AND ref_wire IS NULL";

/**
 * A text that looks as if it held a link, or a reference, whose text is elsewhere. Queries repeat this to the letter, so that its index
 * serves them.
 */
export function mayHoldLink(prefix = ""): string {
  const body = `${prefix}body`;
  return `(${body} LIKE '%http://%' OR ${body} LIKE '%https://%' OR ${body} LIKE '%www.%' OR ${prefix}ref_wire IS NOT NULL)`;
}

const indexes = {
  [onePerAccount]: "contacts (account_id) WHERE account_id IS NOT NULL AND account_id <> ''",
  idx_messages_contact: "messages (contact_id, ts)",
  idx_messages_wire: "messages (wire_id)",
  idx_messages_contact_sent: "messages (contact_id, sent_ts)",
  idx_messages_album: "messages (album_id)",
  // Lets a search of all chats read the newest messages first and stop early.
  idx_messages_ts: "messages (ts)",
  // What is asked of all chats at every start, or every few seconds, must not read the whole history.
  idx_messages_number: `messages (${idWord}, ${idNumber})`,
  // Nor must what is asked of one chat read all of a long one: everybody else waits meanwhile.
  idx_messages_kind: "messages (media_kind, contact_id, ts) WHERE media_kind > 0",
  idx_messages_changed: "messages (contact_id, ts) WHERE changed_at IS NOT NULL",
  idx_messages_expiring: "messages (expires_at) WHERE expires_at > 0",
  idx_messages_labelled: "messages (contact_id, ts) WHERE labels IS NOT NULL",
  idx_messages_media: "messages (ts) WHERE media_path IS NOT NULL",
  idx_messages_links: `messages (ts) WHERE ${mayHoldLink()}`,
  idx_messages_path: "messages (media_path) WHERE media_path IS NOT NULL",
  idx_messages_unfetched: `messages (ts) WHERE ${unfetched}`,
  idx_messages_undelivered: "messages (ts) WHERE mine = 1 AND status < 2",
  idx_messages_reference: "messages (filed_from_chat, ref_wire) WHERE ref_wire IS NOT NULL",
  idx_messages_parent: "messages (contact_id, parent_wire) WHERE parent_wire IS NOT NULL",
  idx_franks_sender: "franks (contact_id, sender, ts)",
  idx_disappeared_wire: "disappeared (wire)",
};

/** Brings a file of any age up to this version, and one of this version back to what it should have. */
export function bringUp(db: Database, report: Report, steps = allSteps): void {
  const version = db.get<{ user_version: number }>("PRAGMA user_version")?.user_version ?? 0;
  if (version > schemaVersion) throw new SchemaFromFuture(version);
  db.get("PRAGMA journal_mode = WAL");
  if (version < schemaVersion) {
    db.transaction(() => {
      for (const one of whatIsMissing(db)) add(db, one, report);
      db.run(`PRAGMA user_version = ${schemaVersion}`);
    });
  } else {
    const added = addMissing(db, report);
    // A file that has steps to take is from an earlier version, and its lack of columns is no damage.
    if (added.length > 0 && stepsDue(db, steps).length === 0)
      for (const { name, isColumn } of added) if (isColumn) report("heal_schema", `added missing ${name}`);
  }
  if (stepsDue(db, steps).length === 0) return;
  takeSteps(db, steps);
  addMissing(db, report);
}

interface Missing {
  /** Of a table, a column with its table, or an index. */
  name: string;
  sql: string;
  isColumn?: true;
}

function whatIsMissing(db: Database): Missing[] {
  const there = new Set(
    db
      .all<{ name: string }>(
        `SELECT name FROM sqlite_master UNION ALL
        SELECT m.name || '.' || c.name FROM sqlite_master m JOIN pragma_table_info(m.name) c WHERE m.type = 'table'`,
      )
      .map(({ name }) => name),
  );
  const missing: Missing[] = [];
  for (const [table, columns] of Object.entries(tables)) {
    if (!there.has(table)) {
      missing.push({ name: table, sql: `CREATE TABLE ${table} (${columns.join(", ")})` });
      continue;
    }
    for (const column of columns) {
      const name = `${table}.${column}`;
      if (column.startsWith("PRIMARY KEY") || there.has(name.split(" ", 1)[0] ?? "")) continue;
      missing.push({ name, sql: `ALTER TABLE ${table} ADD COLUMN ${column}`, isColumn: true });
    }
  }
  for (const [name, on] of Object.entries(indexes)) {
    const unique = name === onePerAccount ? "UNIQUE " : "";
    if (!there.has(name)) missing.push({ name, sql: `CREATE ${unique}INDEX ${name} ON ${on}` });
  }
  return missing;
}

/** Each on its own, so that an index that meets a damaged page keeps nothing else away. */
function addMissing(db: Database, report: Report): Missing[] {
  return whatIsMissing(db).filter((one) =>
    attempt("heal_schema", report, () => {
      db.transaction(() => add(db, one, report));
      return true;
    }),
  );
}

function add(db: Database, { name, sql }: Missing, report: Report): void {
  if (name === onePerAccount) foldDuplicates(db, report);
  db.run(sql);
  if (name.startsWith("messages.sent_ts ")) db.run("UPDATE messages SET sent_ts = ts");
  if (name.startsWith("messages.seen_ts ")) markOldReceipts(db);
}

/** Receipts from before times were stored get 0, which means "at an unknown time". */
function markOldReceipts(db: Database): void {
  db.run("UPDATE messages SET delivered_ts = 0 WHERE mine = 1 AND status >= 2 AND delivered_ts IS NULL");
  db.run("UPDATE messages SET read_ts = 0 WHERE mine = 1 AND status >= 3 AND read_ts IS NULL");
  db.run("UPDATE messages SET seen_ts = 0 WHERE mine = 0 AND system = 0 AND seen_ts IS NULL");
}

/** Of several chats with one account, the one with the most messages stays. */
function foldDuplicates(db: Database, report: Report): void {
  const chats = db.all<{ id: string; account: string }>(
    `SELECT id, account_id AS account FROM contacts c WHERE account_id IN
      (SELECT account_id FROM contacts WHERE account_id <> '' GROUP BY account_id HAVING COUNT(*) > 1)
    ORDER BY (SELECT COUNT(*) FROM messages WHERE contact_id = c.id) DESC, sort_ts DESC, id`,
  );
  const kept = new Map<string, string>();
  for (const { id, account } of chats) {
    const into = kept.get(account);
    if (into === undefined) kept.set(account, id);
    else {
      const moved = foldContactRows(db, id, into);
      report("heal_schema", `folded a duplicate contact row (${moved} messages moved)`);
    }
  }
}
