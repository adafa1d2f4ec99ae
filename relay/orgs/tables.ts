/**
 * What the relay keeps of organisations. They have a file of their own, in which no account is named: people are known
 * by marks, and what is said of them is sealed. Whoever runs the relay may also write to it while the relay runs.
 */
const tables = `
-- policy: the rules that an admin has signed, as JSON. Until there are any, the starting ones hold.
CREATE TABLE orgs (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  sector TEXT NOT NULL,
  made INTEGER NOT NULL,
  paused INTEGER NOT NULL DEFAULT 0,
  policy TEXT,
  backup_pub TEXT,
  backup_by TEXT,
  backup_sig TEXT
) STRICT, WITHOUT ROWID;

-- role: "admin" or "member". Those who left stay known by their mark, and with the rest only while an archive is kept.
CREATE TABLE people (
  org TEXT NOT NULL REFERENCES orgs ON DELETE CASCADE,
  mark TEXT NOT NULL,
  role TEXT NOT NULL,
  label TEXT,
  entry TEXT,
  joined INTEGER NOT NULL,
  left_at INTEGER,
  box TEXT,
  box_sig TEXT,
  bwrap TEXT,
  escrow TEXT,
  PRIMARY KEY (org, mark)
) STRICT, WITHOUT ROWID;

-- role: "admin", "member" or "restore", which is for one member alone.
CREATE TABLE codes (
  hash TEXT PRIMARY KEY,
  org TEXT NOT NULL REFERENCES orgs ON DELETE CASCADE,
  role TEXT NOT NULL,
  label TEXT,
  box TEXT NOT NULL,
  member TEXT,
  made_by TEXT NOT NULL,
  used_by TEXT
) STRICT, WITHOUT ROWID;
CREATE INDEX open_codes ON codes (org, made_by) WHERE used_by IS NULL;

-- What an admin is asked to sign. kind: "offboard" or "policy". signed: its rules were, and only the answer is missing.
CREATE TABLE acts (
  id TEXT PRIMARY KEY,
  org TEXT NOT NULL REFERENCES orgs ON DELETE CASCADE,
  kind TEXT NOT NULL,
  body TEXT NOT NULL,
  at INTEGER NOT NULL,
  signed INTEGER NOT NULL DEFAULT 0
) STRICT, WITHOUT ROWID;
CREATE INDEX acts_of_org ON acts (org, at);

-- Pages that show a code and wait, and those that an admin has let in.
CREATE TABLE portals (
  token BLOB PRIMARY KEY,
  code TEXT NOT NULL UNIQUE,
  pub TEXT NOT NULL,
  origin TEXT NOT NULL,
  until INTEGER NOT NULL,
  org TEXT REFERENCES orgs ON DELETE CASCADE,
  admin TEXT,
  box TEXT,
  eph TEXT
) STRICT, WITHOUT ROWID;
CREATE INDEX portals_by_end ON portals (until);
`;

/** The schema's migrations, in order. Add a step for each change. */
export const orgSteps: readonly string[] = [tables];

export const orgsFile = { name: "orgs.db" };
