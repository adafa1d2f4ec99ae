/** What Zidure Ads keeps, in the file of the public side. */
export const adsTables = `
-- For so many devices a business may still book. Only whoever runs the relay grants it.
CREATE TABLE ad_credits (
  echo TEXT PRIMARY KEY REFERENCES echoes ON DELETE CASCADE,
  credit INTEGER NOT NULL CHECK (credit >= 0)
) STRICT, WITHOUT ROWID;

-- Posts that somebody pays for. status: "draft" until the owner has signed it, "signed" until it was read, then "live" or
-- "refused", and "ended" or "stopped" with a note that says why. starts and ends are in seconds. reach counts devices.
CREATE TABLE broadcasts (
  n INTEGER PRIMARY KEY AUTOINCREMENT,
  id TEXT NOT NULL UNIQUE,
  echo TEXT NOT NULL REFERENCES echoes ON DELETE CASCADE,
  post TEXT NOT NULL,
  kind TEXT NOT NULL,
  ctx TEXT NOT NULL,
  starts INTEGER NOT NULL,
  ends INTEGER NOT NULL,
  ceiling INTEGER NOT NULL CHECK (ceiling > 0),
  status TEXT NOT NULL DEFAULT 'draft',
  note TEXT NOT NULL DEFAULT '',
  sig TEXT NOT NULL DEFAULT '',
  reach INTEGER NOT NULL DEFAULT 0,
  taps INTEGER NOT NULL DEFAULT 0,
  refunded INTEGER NOT NULL DEFAULT 0
) STRICT;
CREATE INDEX broadcasts_of_echo ON broadcasts (echo, n);
CREATE INDEX broadcasts_open ON broadcasts (status, kind) WHERE status IN ('draft', 'signed', 'live');

-- Who wants no more of one, by marks that only the same person makes again.
CREATE TABLE dampens (
  broadcast INTEGER NOT NULL REFERENCES broadcasts ON DELETE CASCADE,
  vote TEXT NOT NULL,
  PRIMARY KEY (broadcast, vote)
) STRICT, WITHOUT ROWID;

-- Browsers that an owner has let in. key: with which they did, since the next one may be somebody else's.
CREATE TABLE ad_sessions (
  id TEXT PRIMARY KEY,
  echo TEXT NOT NULL REFERENCES echoes ON DELETE CASCADE,
  key TEXT NOT NULL,
  digest TEXT NOT NULL UNIQUE,
  made INTEGER NOT NULL,
  last INTEGER NOT NULL
) STRICT;
CREATE INDEX ad_sessions_of_echo ON ad_sessions (echo, last);
`;
