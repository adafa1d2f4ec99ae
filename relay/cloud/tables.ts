import { endedFilesOf } from "../server/disk/files.ts";

/** What the backup cloud keeps. It has a file of its own, in which no account is named: a key is all that is known. */
const tables = `
CREATE TABLE lasting_values (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT, WITHOUT ROWID;

-- A backup, or an upload that may still become one. asked: when its owner was last heard of, or a part of it came.
CREATE TABLE backups (
  id TEXT PRIMARY KEY,
  region TEXT NOT NULL,
  owner TEXT NOT NULL,
  name TEXT NOT NULL,
  size INTEGER NOT NULL,
  asked INTEGER NOT NULL,
  whole INTEGER NOT NULL DEFAULT 0
) STRICT, WITHOUT ROWID;
CREATE UNIQUE INDEX whole_backups ON backups (region, owner, name) WHERE whole;
CREATE INDEX backups_by_owner ON backups (region, owner);
CREATE INDEX uploads_by_time ON backups (asked) WHERE NOT whole;
CREATE INDEX backups_by_time ON backups (asked) WHERE whole;

-- n counts from 1. file: its name in the folder of the cloud's files.
CREATE TABLE parts (
  backup TEXT NOT NULL REFERENCES backups ON DELETE CASCADE,
  n INTEGER NOT NULL,
  file TEXT NOT NULL UNIQUE,
  PRIMARY KEY (backup, n)
) STRICT, WITHOUT ROWID;
${endedFilesOf("parts")}
CREATE TABLE profiles (
  region TEXT NOT NULL,
  owner TEXT NOT NULL,
  data TEXT NOT NULL,
  asked INTEGER NOT NULL,
  PRIMARY KEY (region, owner)
) STRICT, WITHOUT ROWID;
CREATE INDEX profiles_by_time ON profiles (asked);
`;

/** The schema's migrations, in order. Add a step for each change. */
export const cloudSteps: readonly string[] = [tables];
