/** What communities add to the tables of the public side. Their posts are rows of `posts` whose kind is "sealed". */
export const communityTables = `
-- Prices are in Velm. rekey: the members' key has to be replaced. invite: the hash of the link's value.
CREATE TABLE communities (
  id TEXT PRIMARY KEY REFERENCES echoes ON DELETE CASCADE,
  rules TEXT NOT NULL,
  once INTEGER,
  month INTEGER,
  year INTEGER,
  epoch INTEGER NOT NULL DEFAULT 0,
  rekey INTEGER NOT NULL,
  pins TEXT NOT NULL DEFAULT '',
  invite TEXT UNIQUE,
  banner TEXT,
  banner_picture BLOB
) STRICT;

-- state: "requested", "paid" (and waits to be let in), "active", "declined", "removed", or "left" while a block lasts.
-- since: when they asked or paid. until: the end of paid time. blocked: until when they can't post, and 0 for no end.
CREATE TABLE community_members (
  n INTEGER PRIMARY KEY AUTOINCREMENT,
  community TEXT NOT NULL REFERENCES communities ON DELETE CASCADE,
  mark TEXT NOT NULL,
  box TEXT NOT NULL,
  role TEXT NOT NULL,
  state TEXT NOT NULL,
  since INTEGER NOT NULL,
  note TEXT NOT NULL,
  who TEXT NOT NULL,
  plan TEXT,
  price INTEGER,
  until INTEGER,
  blocked INTEGER,
  UNIQUE (community, mark)
) STRICT;
CREATE INDEX community_members_by_state ON community_members (community, state, n);

-- All marks that a member has had there, so that a block or a ban holds for each.
CREATE TABLE community_marks (
  community TEXT NOT NULL,
  mark TEXT NOT NULL,
  member INTEGER NOT NULL REFERENCES community_members ON DELETE CASCADE,
  PRIMARY KEY (community, mark)
) STRICT, WITHOUT ROWID;
CREATE INDEX marks_of_member ON community_marks (member);

-- The community's keys, each sealed to one member.
CREATE TABLE community_wraps (
  member INTEGER NOT NULL REFERENCES community_members ON DELETE CASCADE,
  epoch INTEGER NOT NULL,
  wrapped TEXT NOT NULL,
  PRIMARY KEY (member, epoch)
) STRICT, WITHOUT ROWID;

-- Those that anybody may have while the community is open.
CREATE TABLE community_open_keys (
  community TEXT NOT NULL REFERENCES communities ON DELETE CASCADE,
  epoch INTEGER NOT NULL,
  key TEXT NOT NULL,
  PRIMARY KEY (community, epoch)
) STRICT, WITHOUT ROWID;

-- Each lets one person in. state: "new", "used" or "revoked". days: 0 for no end.
CREATE TABLE community_codes (
  hash TEXT PRIMARY KEY,
  community TEXT NOT NULL REFERENCES communities ON DELETE CASCADE,
  days INTEGER NOT NULL,
  state TEXT NOT NULL DEFAULT 'new',
  made INTEGER NOT NULL,
  used_at INTEGER,
  used_by TEXT
) STRICT, WITHOUT ROWID;
CREATE INDEX codes_of_community ON community_codes (community, state, made);

-- For the staff. revealed: the words, where the reporter has shown them and they are the author's. member: a digest that is the same
-- for all that one member reports of a post. Others have none.
CREATE TABLE community_reports (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  community TEXT NOT NULL REFERENCES communities ON DELETE CASCADE,
  post INTEGER NOT NULL REFERENCES posts ON DELETE CASCADE,
  reason TEXT NOT NULL,
  note TEXT NOT NULL,
  revealed TEXT,
  member BLOB
) STRICT;
CREATE INDEX reports_of_community ON community_reports (community);
CREATE INDEX community_reports_of_post ON community_reports (post);
CREATE UNIQUE INDEX community_reports_of_member ON community_reports (post, member) WHERE member IS NOT NULL;

-- What members paid and took back, by month, such as "2026-12".
CREATE TABLE community_income (
  community TEXT NOT NULL REFERENCES communities ON DELETE CASCADE,
  month TEXT NOT NULL,
  paid INTEGER NOT NULL DEFAULT 0,
  refunded INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (community, month)
) STRICT, WITHOUT ROWID;
`;
