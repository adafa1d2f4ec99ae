/*
 * Lays down the relay's SQLite schema as one SQL text, followed by a step in code that brings
 * older files to the same columns. `steps` hands both on in the order they must run, since the
 * second reads a table that the first makes. Deleting an account spreads through the foreign keys,
 * which SQLite follows only on connections that enforce them. Envelopes have no such key to
 * accounts or devices: triggers note the last id of each queue left behind in `ended_queues`, and
 * another drops a letter with its last envelope. AUTOINCREMENT keeps ids from being reused, so
 * later envelopes stay above that mark.
 */
import type Sqlite from "better-sqlite3-multiple-ciphers";
import type { Step } from "./database.ts";
import { endedFilesOf } from "./files.ts";

/**
 * Everything that the relay knows. Tokens, PINs and whatever else lets somebody in are there as digests only, and
 * all of an account goes with its row, but for its queues, which follow.
 */
const tables = `
CREATE TABLE accounts (
  id TEXT PRIMARY KEY,
  made_at INTEGER NOT NULL,
  region TEXT,
  approval INTEGER NOT NULL DEFAULT 0,
  lost_verifier TEXT
) STRICT, WITHOUT ROWID;

CREATE TABLE keys (
  account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
  identity_key TEXT NOT NULL UNIQUE,
  signing_key TEXT NOT NULL UNIQUE,
  registration_id INTEGER NOT NULL,
  signed_prekey TEXT NOT NULL,
  pq_signing_key TEXT,
  pq_signed_prekey TEXT,
  caps TEXT,
  version INTEGER NOT NULL DEFAULT 1
) STRICT, WITHOUT ROWID;

CREATE TABLE one_time_prekeys (
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  key_id INTEGER NOT NULL,
  public_key TEXT NOT NULL,
  PRIMARY KEY (account, key_id)
) STRICT, WITHOUT ROWID;

CREATE TABLE codes (
  account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
  n INTEGER NOT NULL,
  code TEXT NOT NULL UNIQUE
) STRICT, WITHOUT ROWID;

-- kind: "account" lets a device act for the account, and "device" proves once more which one it is. One that was signed out serves for
-- nothing but to ask what has become of the device.
CREATE TABLE tokens (
  id INTEGER PRIMARY KEY,
  digest BLOB NOT NULL UNIQUE,
  kind TEXT NOT NULL,
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  device TEXT NOT NULL,
  signed_out INTEGER NOT NULL DEFAULT 0
) STRICT;
CREATE INDEX tokens_of_account ON tokens (account, device);

-- Accounts that were deleted. The proof shows their other devices that one of them did that.
CREATE TABLE gone_accounts (id TEXT PRIMARY KEY, proof TEXT) STRICT, WITHOUT ROWID;
CREATE TABLE gone_tokens (digest BLOB PRIMARY KEY, account TEXT NOT NULL) STRICT, WITHOUT ROWID;

-- What a device shows on the socket on which it is told that a message waits.
CREATE TABLE push_tokens (
  account TEXT NOT NULL,
  device TEXT NOT NULL,
  digest BLOB NOT NULL UNIQUE,
  PRIMARY KEY (account, device),
  FOREIGN KEY (account, device) REFERENCES devices ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

-- With which a device looks at the previews of what waits for it.
CREATE TABLE peek_tokens (
  account TEXT NOT NULL,
  device TEXT NOT NULL,
  digest BLOB NOT NULL UNIQUE,
  PRIMARY KEY (account, device),
  FOREIGN KEY (account, device) REFERENCES devices ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

CREATE TABLE devices (
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  id TEXT NOT NULL,
  pub TEXT NOT NULL,
  signature TEXT NOT NULL,
  label TEXT NOT NULL,
  is_primary INTEGER NOT NULL,
  role TEXT NOT NULL,
  has_had_words INTEGER NOT NULL,
  spk TEXT,
  spk_sig TEXT,
  cert TEXT,
  added_at INTEGER NOT NULL,
  settles_at INTEGER NOT NULL,
  seen_at INTEGER NOT NULL,
  PRIMARY KEY (account, id)
) STRICT, WITHOUT ROWID;

CREATE TABLE device_lists (
  account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
  seq INTEGER NOT NULL,
  list TEXT NOT NULL
) STRICT, WITHOUT ROWID;

-- Devices that have asked that nobody is told whether their account is online. It holds while they are away too.
CREATE TABLE hiding_devices (
  account TEXT NOT NULL,
  device TEXT NOT NULL,
  PRIMARY KEY (account, device),
  FOREIGN KEY (account, device) REFERENCES devices ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

-- Devices that wait until another one lets them in.
CREATE TABLE requests (
  id TEXT PRIMARY KEY,
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  device TEXT NOT NULL,
  label TEXT NOT NULL,
  at INTEGER NOT NULL,
  until INTEGER NOT NULL,
  approved INTEGER NOT NULL DEFAULT 0,
  UNIQUE (account, device)
) STRICT, WITHOUT ROWID;

-- What two devices leave for each other while one links the other.
CREATE TABLE links (
  rid TEXT PRIMARY KEY,
  offer TEXT,
  blob TEXT,
  until INTEGER NOT NULL
) STRICT, WITHOUT ROWID;
CREATE INDEX links_by_end ON links (until);

-- Devices that another one has removed. Of those that had to make room only the linked ones are among them.
CREATE TABLE removed_devices (
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  device TEXT NOT NULL,
  PRIMARY KEY (account, device)
) STRICT, WITHOUT ROWID;

-- When devices left that their account's signed list still names. A blocked one may have been in somebody else's hands.
CREATE TABLE left_devices (
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  device TEXT NOT NULL,
  at INTEGER NOT NULL,
  blocked INTEGER NOT NULL,
  PRIMARY KEY (account, device)
) STRICT, WITHOUT ROWID;

-- A device that was turned away. With a proof, it is to erase itself, and stays here until it has: it may be switched on again only
-- after months. One that was only reported lost comes in again when its report is cancelled.
CREATE TABLE blocks (
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  device TEXT NOT NULL,
  until INTEGER NOT NULL,
  proof TEXT,
  only_reported INTEGER NOT NULL,
  PRIMARY KEY (account, device)
) STRICT, WITHOUT ROWID;

-- A device that a newcomer has reported lost. It is cut off, and blocked from erase_at on.
CREATE TABLE held_devices (
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  device TEXT NOT NULL,
  proof TEXT NOT NULL,
  erase_at INTEGER NOT NULL,
  PRIMARY KEY (account, device)
) STRICT, WITHOUT ROWID;

-- recovery: what replaces a forgotten PIN, which the device recovery_by has registered.
CREATE TABLE pins (
  account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
  verifier BLOB NOT NULL,
  previous_verifier BLOB,
  share TEXT NOT NULL,
  renews INTEGER NOT NULL DEFAULT 0,
  reset_at INTEGER,
  last_reset_done INTEGER NOT NULL DEFAULT 0,
  recovery BLOB,
  recovery_by TEXT
) STRICT, WITHOUT ROWID;

-- What opens the backups from before the share in force. One from before a reset of the PIN waits until opens_at.
CREATE TABLE former_shares (
  id INTEGER PRIMARY KEY,
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  share TEXT NOT NULL,
  opens_at INTEGER NOT NULL DEFAULT 0,
  told INTEGER NOT NULL DEFAULT 1
) STRICT;
CREATE INDEX former_shares_of_account ON former_shares (account, id);
CREATE INDEX shares_to_tell_of ON former_shares (opens_at) WHERE NOT told;

-- Wrong PINs in a row, of one device or ("") of whoever signs in with the words.
CREATE TABLE pin_tries (
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  device TEXT NOT NULL,
  wrong INTEGER NOT NULL,
  at INTEGER NOT NULL,
  PRIMARY KEY (account, device)
) STRICT, WITHOUT ROWID;

-- Recovery words, sealed to a passkey. Only the same passkey knows the tag.
CREATE TABLE recoveries (
  key TEXT PRIMARY KEY,
  tag BLOB NOT NULL,
  blob TEXT NOT NULL
) STRICT, WITHOUT ROWID;

CREATE TABLE notices (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  kind TEXT NOT NULL,
  at INTEGER NOT NULL,
  detail TEXT NOT NULL
) STRICT;
CREATE INDEX notices_of_account ON notices (account, id);
CREATE INDEX notices_by_time ON notices (at);

-- Each move of an account to new recovery words, as its old and new keys have signed it. Contacts follow it by these.
CREATE TABLE rotations (
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  seq INTEGER NOT NULL,
  statement TEXT NOT NULL,
  committed_at INTEGER NOT NULL,
  PRIMARY KEY (account, seq)
) STRICT, WITHOUT ROWID;

-- identity_key: the one that the account is about to have.
CREATE TABLE pending_rotations (
  account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
  id TEXT NOT NULL,
  device TEXT NOT NULL,
  commit_at INTEGER NOT NULL,
  lane TEXT NOT NULL,
  statement TEXT NOT NULL,
  prekeys TEXT NOT NULL,
  pin BLOB NOT NULL,
  lost_verifier TEXT NOT NULL,
  identity_key TEXT NOT NULL
) STRICT, WITHOUT ROWID;
CREATE INDEX awaited_keys ON pending_rotations (identity_key);

CREATE TABLE rotation_locks (
  account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
  until INTEGER NOT NULL
) STRICT, WITHOUT ROWID;

-- Keys of words that an account has left. They open nothing any more, and no new account either.
CREATE TABLE left_keys (
  identity_key TEXT PRIMARY KEY,
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

-- The secret from which the six digits of a sign-in on the website are made. Checking them takes the key itself.
CREATE TABLE web_keys (
  account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
  key TEXT NOT NULL,
  locked_until INTEGER NOT NULL
) STRICT, WITHOUT ROWID;

CREATE TABLE web_sessions (
  id TEXT PRIMARY KEY,
  account TEXT NOT NULL REFERENCES web_keys ON DELETE CASCADE,
  created_at INTEGER NOT NULL,
  last_used INTEGER NOT NULL
) STRICT, WITHOUT ROWID;
CREATE INDEX web_sessions_of_account ON web_sessions (account);

-- One text for all who get it. It goes with the last envelope that carries it.
CREATE TABLE letters (
  id INTEGER PRIMARY KEY,
  ciphertext TEXT NOT NULL,
  type TEXT NOT NULL,
  sender TEXT,
  at INTEGER NOT NULL
) STRICT;
CREATE INDEX letters_by_time ON letters (at);

-- One for each device that is to get the letter, in the order in which they came. Without a device, it waits for
-- the account's first one.
-- wakes: the sender said that it is a message, and not a receipt or the like. ring and ring_end: the call that they said it begins
-- to ring for, or ends the ringing of.
-- settled: who needn't be told that they missed that call: '' when a device has answered or declined it, or the device on which it
-- was declined behind the lock.
CREATE TABLE envelopes (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  letter INTEGER NOT NULL REFERENCES letters ON DELETE CASCADE,
  account TEXT NOT NULL,
  device TEXT,
  to_device INTEGER NOT NULL,
  wakes INTEGER NOT NULL DEFAULT 0,
  ring TEXT,
  rings_until INTEGER,
  ring_end TEXT,
  settled TEXT
) STRICT;
CREATE INDEX envelopes_of_device ON envelopes (account, device, id);
CREATE INDEX envelopes_of_letter ON envelopes (letter);
CREATE INDEX envelopes_that_wake ON envelopes (account, device) WHERE wakes;
CREATE INDEX envelopes_that_ring ON envelopes (account, device, rings_until) WHERE rings_until IS NOT NULL;
CREATE INDEX envelopes_that_end_rings ON envelopes (account, device, ring_end) WHERE ring_end IS NOT NULL;
CREATE TRIGGER last_envelope AFTER DELETE ON envelopes
WHEN NOT EXISTS (SELECT 1 FROM envelopes WHERE letter = old.letter)
BEGIN
  DELETE FROM letters WHERE id = old.letter;
END;

-- Queues whose device or account is gone, or that nobody may read any more, up to their last envelope. A queue can have
-- gigabytes, so it goes a little at a time, and not with its device or account.
CREATE TABLE ended_queues (
  id INTEGER PRIMARY KEY,
  account TEXT NOT NULL,
  device TEXT,
  last INTEGER NOT NULL
) STRICT;
CREATE TRIGGER queue_of_device_ended AFTER DELETE ON devices BEGIN
  INSERT INTO ended_queues (account, device, last)
    SELECT account, device, id FROM envelopes WHERE account = old.account AND device = old.id ORDER BY id DESC LIMIT 1;
END;
CREATE TRIGGER queue_of_account_ended AFTER DELETE ON accounts BEGIN
  INSERT INTO ended_queues (account, device, last)
    SELECT account, device, id FROM envelopes WHERE account = old.id AND device IS NULL ORDER BY id DESC LIMIT 1;
END;

-- Whose a blob is isn't kept: whoever knows its capability may read it.
CREATE TABLE blobs (
  id TEXT PRIMARY KEY,
  capability BLOB NOT NULL,
  type TEXT NOT NULL,
  size INTEGER NOT NULL,
  part_size INTEGER NOT NULL,
  holders INTEGER,
  until INTEGER NOT NULL,
  latest INTEGER,
  root TEXT,
  whole INTEGER NOT NULL
) STRICT, WITHOUT ROWID;
CREATE INDEX blobs_by_end ON blobs (until);
CREATE INDEX begun_blobs ON blobs (id) WHERE NOT whole;

CREATE TABLE blob_parts (
  blob TEXT NOT NULL REFERENCES blobs ON DELETE CASCADE,
  part INTEGER NOT NULL,
  digests BLOB,
  file TEXT NOT NULL,
  UNIQUE (blob, part)
) STRICT;
CREATE UNIQUE INDEX files_of_blobs ON blob_parts (file);
${endedFilesOf("blob_parts")}
-- Who says that it has a blob now: a mark for the account, one for the device, and how many devices it has.
CREATE TABLE blob_marks (
  blob TEXT NOT NULL REFERENCES blobs ON DELETE CASCADE,
  account_mark TEXT NOT NULL,
  device_mark TEXT NOT NULL,
  devices INTEGER NOT NULL,
  PRIMARY KEY (blob, account_mark, device_mark)
) STRICT, WITHOUT ROWID;

-- Keys that the relay has made for itself.
CREATE TABLE lasting_values (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT, WITHOUT ROWID;

-- How many blinded phone numbers were signed for an account on its last day of asking.
CREATE TABLE signing_budgets (
  account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
  day INTEGER NOT NULL,
  used INTEGER NOT NULL
) STRICT, WITHOUT ROWID;

-- How many anonymous tokens of a kind were signed for an account on its last day or in its last week of asking.
-- batch: the digest of the last request, whose answer may have been lost.
CREATE TABLE token_budgets (
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  kind TEXT NOT NULL,
  period TEXT NOT NULL,
  used INTEGER NOT NULL,
  batch TEXT,
  PRIMARY KEY (account, kind)
) STRICT, WITHOUT ROWID;

-- The token is a digest of a number's signature, and the box opens only for those who know the number.
CREATE TABLE beacons (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  slot INTEGER NOT NULL,
  token TEXT NOT NULL,
  box TEXT NOT NULL,
  UNIQUE (account, slot)
) STRICT;
CREATE INDEX beacons_by_token ON beacons (token);

CREATE TABLE verify_codes (
  code TEXT PRIMARY KEY,
  account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  made_at INTEGER NOT NULL,
  used INTEGER NOT NULL DEFAULT 0
) STRICT, WITHOUT ROWID;
CREATE INDEX verify_codes_of_account ON verify_codes (account);

-- The number is sealed to the escrow key, whose private half the relay doesn't have.
CREATE TABLE verified_numbers (
  account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
  sealed TEXT NOT NULL,
  paused INTEGER NOT NULL
) STRICT, WITHOUT ROWID;
`;

/** Tables whose ids devices remember. */
export const remembered = ["envelopes", "notices"];

/**
 * The first relays noted for how many weeks a blob is needed, and gave it its end by that. Later ones note when it goes at the latest. That
 * column came into the first step, so files of both kinds have taken as many steps. Where a later relay went on with such a file, it wrote both
 * ends of a blob that came whole one column too early: `weeks` has the first, and `until` the latest.
 */
function noteLatest(db: Sqlite.Database): void {
  const columns = db.pragma("table_info(blobs)") as { name: string }[];
  // A new file comes through here too, right after `tables` has made `blobs` with `latest` in it,
  // and must be left as it is: adding the column twice is an error in SQLite, and there would be
  // no `weeks` to read. A file that has been converted stops here as well, so running this again
  // changes nothing.
  if (columns.some(({ name }) => name === "latest")) return;
  // SQLite works out the right-hand sides from the old row, so `latest` gets the former `until`
  // even though `until` is set beside it. With weeks 4 and until 5000, both ends become 5000; with
  // weeks 3000 and until 5000, the 3000 can't be a count of weeks, so until becomes 3000 and
  // latest 5000. Rows with a root or without weeks keep `until`, and their `latest` stays NULL.
  // `weeks` can go only after the UPDATE has read it. The new column lands last, unlike in a new
  // file, so inserts have to name their columns. No transaction is opened here.
  db.exec(`
    ALTER TABLE blobs ADD COLUMN latest INTEGER;
    UPDATE blobs SET latest = until, until = iif(weeks > 52, weeks, until) WHERE weeks IS NOT NULL AND root IS NULL;
    ALTER TABLE blobs DROP COLUMN weeks;
  `);
}

/** The schema's migrations, in order. Add a step for each change; an older file gets those that it lacks. */
export const steps: readonly Step[] = [tables, noteLatest];
