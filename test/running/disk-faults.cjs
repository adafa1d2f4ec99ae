// @ts-nocheck: it wraps overloaded functions of others, whatever their arguments.
// Loaded first into every process and thread of a test. It makes Node's file system and SQLite fail as a full or dead
// disk does, in the data folders that `disk.ts` has marked, so that all of our own storage code runs unchanged.

const fs = require("node:fs");
const { syncBuiltinESMExports } = require("node:module");
const Sqlite = require("better-sqlite3-multiple-ciphers");

function marked(path, state) {
  const folder = /^.*[\\/]velmura-(test|window)-[^\\/]+/.exec(String(path))?.[0];
  return folder !== undefined && fs.existsSync(`${folder}/disk-is-${state}`);
}

function failIfFrozen(path) {
  if (marked(path, "frozen")) throw Object.assign(new Error("EIO: i/o error"), { code: "EIO" });
}

function failIfNoRoom(path) {
  failIfFrozen(path);
  if (marked(path, "full"))
    throw Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
}

function failIfDamaged(path) {
  if (/[\\/]media[\\/]/.test(String(path)) && marked(path, "damaged"))
    throw Object.assign(new Error("EIO: i/o error"), { code: "EIO" });
}

/** Runs `check` with the arguments of each call to these asynchronous methods, before the call. */
function guard(object, names, check) {
  for (const name of names) {
    const call = object[name];
    object[name] = async (...args) => {
      check(...args);
      return call.apply(object, args);
    };
  }
}

// Files

const { open } = fs.promises;
const { closeSync, openSync, renameSync, statfsSync, writeSync } = fs;
const pathsByDescriptor = new Map();

guard(fs.promises, ["writeFile", "appendFile", "link"], failIfNoRoom);
guard(fs.promises, ["rename", "rm", "unlink", "mkdir"], failIfFrozen);

fs.promises.open = async (path, flags = "r", mode) => {
  if (flags === "r") failIfDamaged(path);
  else failIfFrozen(path);
  const file = await open(path, flags, mode);
  const { fd } = file;
  pathsByDescriptor.set(fd, path);
  file.once("close", () => pathsByDescriptor.delete(fd));
  guard(file, ["write", "writev", "writeFile", "appendFile"], () => failIfNoRoom(path));
  guard(file, ["truncate"], () => failIfFrozen(path));
  return file;
};

fs.openSync = (path, flags = "r", mode) => {
  if (flags === "r") failIfDamaged(path);
  else failIfFrozen(path);
  const fd = openSync(path, flags, mode);
  pathsByDescriptor.set(fd, path);
  return fd;
};

fs.closeSync = (fd) => {
  pathsByDescriptor.delete(fd);
  closeSync(fd);
};

fs.writeSync = (fd, ...rest) => {
  failIfNoRoom(pathsByDescriptor.get(fd));
  return writeSync(fd, ...rest);
};

fs.renameSync = (from, to) => {
  failIfFrozen(from);
  renameSync(from, to);
};

fs.statfsSync = (path, how) => {
  const facts = statfsSync(path, how);
  return marked(path, "full") ? { ...facts, bavail: 0 } : facts;
};

syncBuiltinESMExports();

// Databases

const { pragma, prepare } = Sqlite.prototype;
const alone = new WeakSet();

/** The first read of a file that others may share needs room for one beside it. */
Sqlite.prototype.pragma = function (source, ...how) {
  if (/^locking_mode = EXCLUSIVE/i.test(source)) alone.add(this);
  if (
    /^synchronous/.test(source) &&
    !alone.has(this) &&
    marked(this.name, "full") &&
    !fs.existsSync(`${this.name}-shm`)
  )
    throw new Sqlite.SqliteError("disk I/O error", "SQLITE_IOERR_SHMSIZE");
  return pragma.call(this, source, ...how);
};

Sqlite.prototype.prepare = function (sql) {
  const statement = prepare.call(this, sql);
  // Temporary tables are in memory.
  if (statement.readonly || /^\s*(BEGIN|CREATE TEMP)/i.test(sql)) return statement;
  for (const name of ["run", "get", "all"]) {
    const call = statement[name].bind(statement);
    statement[name] = (...values) => write(this, () => call(...values));
  }
  return statement;
};

/** A statement that changes nothing needs no room. To find out, it is tried and undone. */
function write(db, statement) {
  if (marked(db.name, "frozen")) throw new Sqlite.SqliteError("disk I/O error", "SQLITE_IOERR");
  if (!marked(db.name, "full")) return statement();
  const facts = "SELECT total_changes(), * FROM pragma_schema_version, pragma_user_version";
  const state = () => prepare.call(db, facts).raw().get().join();
  const before = state();
  db.exec("SAVEPOINT full_disk");
  try {
    const result = statement();
    if (state() === before) return result;
    throw new Sqlite.SqliteError("database or disk is full", "SQLITE_FULL");
  } finally {
    db.exec("ROLLBACK TO full_disk; RELEASE full_disk");
  }
}
