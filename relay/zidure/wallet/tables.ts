/** Nothing in here tells whose a wallet is, or which coins came from it. */
export const walletTables = `
-- The keys that sign coins.
CREATE TABLE lasting_values (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT, WITHOUT ROWID;

-- A wallet is known by the digest of its id.
CREATE TABLE wallets (
  digest BLOB PRIMARY KEY,
  velm INTEGER NOT NULL CHECK (velm >= 0)
) STRICT, WITHOUT ROWID;

-- Codes, by their digests. wallet: the one that has used it.
CREATE TABLE top_ups (
  digest BLOB PRIMARY KEY,
  velm INTEGER NOT NULL,
  wallet BLOB
) STRICT, WITHOUT ROWID;

-- Requests for coins that were paid, and coins that were spent. Both are kept for good, as digests.
CREATE TABLE issued (digest BLOB PRIMARY KEY) STRICT, WITHOUT ROWID;
CREATE TABLE spent_coins (digest BLOB PRIMARY KEY) STRICT, WITHOUT ROWID;
`;
