/*
 * Holds the SQL that creates the public database as one migration step, in which most rows hang
 * from echoes or posts by foreign keys and go with them. The triggers on echoes keep the name
 * index in step, and those on posts, echoes and members write to changes, from which devices learn
 * what is new. UNIQUE (post, what) with INSERT OR REPLACE keeps one row for each post and kind,
 * and each replacement gets a higher n. The words index has its text in posts, and none of the
 * triggers written out here fill it, so code that changes posts must keep it right.
 */
import { endedFilesOf } from "../server/disk/files.ts";
import { adsTables } from "./ads/tables.ts";
import { communityTables } from "./communities/tables.ts";
import { openingsTable } from "./openings.ts";
import { walletTables } from "./wallet/tables.ts";

/**
 * All that the public side keeps. It has a file of its own, in which no account is named: who acts is known by
 * keys that the relay can't tie to one. Whoever runs the relay may also write to it while the relay runs.
 */
const tables = `
-- Whatever people post in. kind: "voice" for the profile of an @handle. hidden: only found by its link. adult: for those who said
-- that they are 18.
CREATE TABLE echoes (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  handle TEXT NOT NULL UNIQUE,
  title TEXT NOT NULL,
  blurb TEXT NOT NULL,
  conductor TEXT NOT NULL,
  box TEXT,
  box_sig TEXT,
  -- A JSON list: how the key came to be the present one.
  line TEXT NOT NULL DEFAULT '[]',
  pav TEXT NOT NULL DEFAULT '',
  dm INTEGER NOT NULL DEFAULT 0,
  closed INTEGER NOT NULL DEFAULT 0,
  review TEXT NOT NULL DEFAULT 'open',
  topics TEXT NOT NULL DEFAULT '',
  lists_hidden INTEGER NOT NULL DEFAULT 0,
  verified TEXT,
  created INTEGER NOT NULL,
  posts INTEGER NOT NULL DEFAULT 0,
  reach INTEGER NOT NULL DEFAULT 0,
  pending INTEGER NOT NULL DEFAULT 0,
  last_post INTEGER,
  avatar TEXT,
  picture BLOB,
  hidden INTEGER NOT NULL DEFAULT 0,
  adult INTEGER NOT NULL DEFAULT 0
) STRICT;
CREATE UNIQUE INDEX voices_by_key ON echoes (conductor) WHERE kind = 'voice';
CREATE INDEX echoes_by_reach ON echoes (reach);

CREATE VIRTUAL TABLE names USING fts5 (
  id UNINDEXED, handle, title, prefix='2 3',
  tokenize="unicode61 remove_diacritics 2 categories 'L* N* Co Mn Mc'"
);
INSERT INTO names (names, rank) VALUES ('secure-delete', 1);
CREATE TRIGGER named AFTER INSERT ON echoes BEGIN
  INSERT INTO names (rowid, id, handle, title) VALUES (new.rowid, new.id, new.handle, new.title);
END;
CREATE TRIGGER renamed AFTER UPDATE OF title ON echoes BEGIN
  UPDATE names SET title = new.title WHERE rowid = new.rowid;
END;
CREATE TRIGGER unnamed AFTER DELETE ON echoes BEGIN
  DELETE FROM names WHERE rowid = old.rowid;
END;

-- What a key is and has done in an echo.
CREATE TABLE members (
  echo TEXT NOT NULL REFERENCES echoes ON DELETE CASCADE,
  pn TEXT NOT NULL,
  mod INTEGER NOT NULL DEFAULT 0,
  muted INTEGER NOT NULL DEFAULT 0,
  posts INTEGER NOT NULL DEFAULT 0,
  amps INTEGER NOT NULL DEFAULT 0,
  reverbs INTEGER NOT NULL DEFAULT 0,
  pav TEXT,
  pph TEXT,
  photo BLOB,
  UNIQUE (echo, pn)
) STRICT;
CREATE INDEX members_by_key ON members (pn);
CREATE INDEX moderators ON members (echo) WHERE mod;

-- status: "live", "pending", "rejected" or "removed". media, tags and at: joined by commas. wiped: its day is over, and
-- its words are gone. A higher rank stands further up in the feed. Only sealed posts have the last three: which key opens them, what
-- their author is committed to, and whether anybody may have that key.
CREATE TABLE posts (
  n INTEGER PRIMARY KEY AUTOINCREMENT,
  echo TEXT NOT NULL REFERENCES echoes ON DELETE CASCADE,
  id TEXT NOT NULL,
  parent TEXT,
  pn TEXT NOT NULL,
  sig TEXT NOT NULL,
  body TEXT NOT NULL,
  title TEXT NOT NULL,
  kind TEXT NOT NULL,
  form TEXT NOT NULL,
  media TEXT NOT NULL,
  tags TEXT NOT NULL,
  at TEXT NOT NULL,
  ref_kind TEXT,
  ref_echo TEXT,
  ref_id TEXT,
  og TEXT NOT NULL,
  created INTEGER NOT NULL,
  expires INTEGER,
  wiped INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL,
  amp INTEGER NOT NULL DEFAULT 0,
  views INTEGER NOT NULL DEFAULT 0,
  reverbs INTEGER NOT NULL DEFAULT 0,
  resounds INTEGER NOT NULL DEFAULT 0,
  hype INTEGER NOT NULL DEFAULT 0,
  dislikes INTEGER NOT NULL DEFAULT 0,
  reports INTEGER NOT NULL DEFAULT 0,
  rank REAL NOT NULL DEFAULT 0,
  epoch INTEGER,
  fc TEXT,
  open INTEGER NOT NULL DEFAULT 0,
  UNIQUE (echo, id)
) STRICT;
CREATE INDEX posts_by_time ON posts (echo, created, n);
CREATE INDEX posts_on_top ON posts (echo, created, n) WHERE parent IS NULL AND status = 'live';
CREATE INDEX posts_by_key ON posts (pn, created);
CREATE INDEX posts_waiting ON posts (echo, created) WHERE status = 'pending';
CREATE INDEX posts_by_rank ON posts (form, rank) WHERE status = 'live' AND parent IS NULL AND kind = 'post' AND ref_kind IS NOT 'resound';
CREATE INDEX replies ON posts (echo, parent, created) WHERE parent IS NOT NULL;
CREATE INDEX open_posts ON posts (echo, created, n) WHERE open AND status = 'live' AND parent IS NULL;
CREATE INDEX open_posts_by_rank ON posts (form, rank) WHERE open AND status = 'live' AND parent IS NULL;
CREATE INDEX flashes_by_end ON posts (expires) WHERE expires IS NOT NULL AND NOT wiped;
-- Whoever follows many @handles asks for the live Flashes of all of them at once.
CREATE INDEX flashes_of_echo ON posts (echo, expires) WHERE expires IS NOT NULL;
CREATE INDEX reposts ON posts (ref_id, pn) WHERE ref_id IS NOT NULL;

-- What is new of each post, for devices that have the earlier ones. what: "post", or "counts" for those alone.
CREATE TABLE changes (
  n INTEGER PRIMARY KEY AUTOINCREMENT,
  echo TEXT NOT NULL,
  post INTEGER NOT NULL REFERENCES posts ON DELETE CASCADE,
  what TEXT NOT NULL,
  UNIQUE (post, what)
) STRICT;
CREATE INDEX changes_of_echo ON changes (echo, n);
CREATE TRIGGER post_made AFTER INSERT ON posts WHEN new.kind <> 'sealed' BEGIN
  INSERT INTO changes (echo, post, what) VALUES (new.echo, new.n, 'post');
END;
-- Posts bring along what they quote, which may be taken back.
CREATE TRIGGER post_changed AFTER UPDATE OF pn, status, body ON posts BEGIN
  INSERT OR REPLACE INTO changes (echo, post, what) SELECT echo, n, 'post' FROM posts
    WHERE (n = new.n OR (ref_id = new.id AND ref_echo = new.echo)) AND kind <> 'sealed';
END;
CREATE TRIGGER post_counted AFTER UPDATE OF amp, views, reverbs, resounds, hype ON posts WHEN new.kind <> 'sealed' BEGIN
  INSERT OR REPLACE INTO changes (echo, post, what) VALUES (new.echo, new.n, 'counts');
END;
-- They also show the face of whoever wrote them. Somebody may have written thousands, and the latest are enough.
CREATE TRIGGER voice_face_changed AFTER UPDATE OF title, pav, avatar, verified ON echoes WHEN new.kind = 'voice' BEGIN
  INSERT OR REPLACE INTO changes (echo, post, what) SELECT echo, n, 'post' FROM posts
    WHERE pn = new.conductor AND kind <> 'sealed' ORDER BY created DESC LIMIT 200;
END;
CREATE TRIGGER mark_face_changed AFTER UPDATE OF pav, pph ON members BEGIN
  INSERT OR REPLACE INTO changes (echo, post, what) SELECT echo, n, 'post' FROM posts
    WHERE pn = new.pn AND kind <> 'sealed' ORDER BY created DESC LIMIT 200;
END;

-- Only of posts that feeds may show.
CREATE TABLE hashtags (
  tag TEXT NOT NULL,
  at INTEGER NOT NULL,
  post INTEGER NOT NULL REFERENCES posts ON DELETE CASCADE,
  PRIMARY KEY (tag, at, post)
) STRICT, WITHOUT ROWID;
CREATE INDEX hashtags_of_post ON hashtags (post);
CREATE VIRTUAL TABLE words USING fts5 (
  title, body, form, content='posts', content_rowid='n',
  tokenize="unicode61 remove_diacritics 2 categories 'L* N* Co Mn Mc'"
);
INSERT INTO words (words, rank) VALUES ('secure-delete', 1);

-- Profiles whose owners have deleted them, for whoever follows one and asks much later.
CREATE TABLE ended_profiles (id TEXT PRIMARY KEY) STRICT, WITHOUT ROWID;

-- What was deleted with many others, and is still in the index: to find the words of all there takes minutes.
CREATE TABLE ended_words (
  post INTEGER PRIMARY KEY,
  title TEXT NOT NULL,
  body TEXT NOT NULL,
  form TEXT NOT NULL
) STRICT;

-- Who marked a post, by marks that only the same person makes again. kind: "like" or "dislike".
CREATE TABLE votes (
  post INTEGER NOT NULL REFERENCES posts ON DELETE CASCADE,
  kind TEXT NOT NULL,
  vote TEXT NOT NULL,
  PRIMARY KEY (post, kind, vote)
) STRICT, WITHOUT ROWID;

CREATE TABLE follows (
  n INTEGER PRIMARY KEY AUTOINCREMENT,
  echo TEXT NOT NULL REFERENCES echoes ON DELETE CASCADE,
  vote TEXT NOT NULL,
  voice TEXT REFERENCES echoes ON DELETE SET NULL,
  UNIQUE (echo, vote)
) STRICT;
CREATE INDEX named_followers ON follows (echo, n) WHERE voice IS NOT NULL;
CREATE UNIQUE INDEX follows_of_voice ON follows (voice, echo) WHERE voice IS NOT NULL;

-- Digests of what counted already: a token on a target, or a view. Kept for as long as the token holds.
CREATE TABLE counted (
  digest BLOB PRIMARY KEY,
  vote BLOB NOT NULL,
  at INTEGER NOT NULL
) STRICT, WITHOUT ROWID;
CREATE INDEX counted_by_time ON counted (at);

CREATE TABLE spent_hypes (
  digest BLOB PRIMARY KEY,
  post INTEGER NOT NULL,
  at INTEGER NOT NULL
) STRICT, WITHOUT ROWID;
CREATE INDEX hypes_by_time ON spent_hypes (at);

-- post: the one that took it. A clip's poster has its id and a "p".
CREATE TABLE media (
  id TEXT PRIMARY KEY,
  echo TEXT NOT NULL REFERENCES echoes ON DELETE CASCADE,
  pn TEXT NOT NULL,
  type TEXT NOT NULL,
  ms INTEGER NOT NULL,
  made_at INTEGER NOT NULL,
  post INTEGER REFERENCES posts ON DELETE CASCADE,
  file TEXT NOT NULL,
  size INTEGER NOT NULL
) STRICT;
CREATE INDEX media_by_key ON media (pn, made_at);
CREATE INDEX media_of_post ON media (post);
CREATE INDEX media_untaken ON media (made_at) WHERE post IS NULL;
CREATE UNIQUE INDEX files_of_media ON media (file);
${endedFilesOf("media")}
-- What the owner of a profile is told. kind: "mention", "reported" or "reported_profile".
CREATE TABLE notices (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  voice TEXT NOT NULL REFERENCES echoes ON DELETE CASCADE,
  kind TEXT NOT NULL,
  post INTEGER REFERENCES posts ON DELETE CASCADE,
  n INTEGER NOT NULL DEFAULT 0,
  at INTEGER NOT NULL
) STRICT;
CREATE INDEX notices_of_voice ON notices (voice, kind, post);
CREATE INDEX notices_of_post ON notices (post) WHERE post IS NOT NULL;
CREATE INDEX notices_by_time ON notices (at);

-- Notes that only the owner of a profile can open. Nothing says who has sent one. token: a digest of the one that let it in, for as
-- long as that token holds.
CREATE TABLE requests (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  voice TEXT NOT NULL REFERENCES echoes ON DELETE CASCADE,
  token BLOB,
  blob BLOB NOT NULL,
  at INTEGER NOT NULL,
  UNIQUE (voice, token)
) STRICT;
CREATE INDEX requests_by_time ON requests (at);

-- revealed: the words of a community's post, where the reporter has shown them and they are the author's.
CREATE TABLE reports (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  echo TEXT NOT NULL REFERENCES echoes ON DELETE CASCADE,
  post TEXT,
  reason TEXT NOT NULL,
  note TEXT NOT NULL,
  at INTEGER NOT NULL,
  revealed TEXT
) STRICT;
CREATE INDEX reports_of_echo ON reports (echo, post);

-- Keys that others have taken the place of.
CREATE TABLE retired_keys (old TEXT PRIMARY KEY, new TEXT NOT NULL) STRICT, WITHOUT ROWID;

-- A profile that will have another key.
CREATE TABLE moves (
  echo TEXT PRIMARY KEY REFERENCES echoes ON DELETE CASCADE,
  link TEXT NOT NULL,
  new TEXT NOT NULL,
  box TEXT NOT NULL,
  box_sig TEXT NOT NULL,
  due INTEGER NOT NULL
) STRICT, WITHOUT ROWID;
CREATE INDEX moves_due ON moves (due);

-- state: "pending", "declined" or "approved". shown: whoever runs the relay has seen what is asked for.
CREATE TABLE verifications (
  echo TEXT PRIMARY KEY REFERENCES echoes ON DELETE CASCADE,
  kind TEXT NOT NULL,
  proof TEXT NOT NULL,
  state TEXT NOT NULL,
  note TEXT NOT NULL DEFAULT '',
  at INTEGER NOT NULL,
  shown INTEGER NOT NULL DEFAULT 0
) STRICT, WITHOUT ROWID;
`;

/** The schema's migrations, in order. Add a step for each change. */
export const zidureSteps: readonly string[] = [
  [tables, openingsTable, adsTables, communityTables, walletTables].join("\n"),
];

/**
 * The names in remembered must match tables of the schema. All three number their rows by
 * AUTOINCREMENT, so a number isn't used again once its row is gone, and whoever has read up to one
 * can ask for what lies above it. If the counts of a post stand in changes as row 12 and change
 * when 40 is the highest number, row 12 goes and row 41 takes its place, so a device that had read
 * up to 40 still gets them.
 */
export const zidureFile = { name: "zidure.db", remembered: ["changes", "notices", "requests"] };
