// @ts-nocheck: it wraps overloaded functions of others, whatever their arguments.
// Loaded first into every process and thread of a test. It makes Node's file system and SQLite fail as a full or dead
// disk does, in the data folders that `disk.ts` has marked, so that all of our own storage code runs unchanged.

const fs = require("node:fs");
const { dirname } = require("node:path");
const { syncBuiltinESMExports } = require("node:module");
const Sqlite = require("better-sqlite3-multiple-ciphers");

function rootOf(path) {
  return /^.*[\\/]velmura-(test|window)-[^\\/]+/.exec(String(path))?.[0];
}

function marked(path, state) {
  const folder = rootOf(path);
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

/** The drive that is mounted at this folder, or nothing. */
function driveAt(folder) {
  const marker = `${folder}/drive-holds`;
  if (!/velmura-test-/.test(folder) || !fs.existsSync(marker)) return undefined;
  const files = fs.readdirSync(folder).map((name) => fs.statSync(`${folder}/${name}`).size);
  return { free: Number(fs.readFileSync(marker)) - files.reduce((sum, size) => sum + size, 0) };
}

function failIfDriveIsFull(path, bytes) {
  const drive = driveAt(dirname(String(path)));
  if (drive && bytes > drive.free)
    throw Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
}

/** What `statfs` says of a disk that a test has filled, wholly or but for so many bytes, or of a drive. */
function asStaged(path, facts) {
  const drive = driveAt(String(path));
  const marker = `${rootOf(path)}/disk-has-left`;
  const free = marked(path, "full")
    ? 0
    : fs.existsSync(marker)
      ? Number(fs.readFileSync(marker))
      : drive?.free;
  return free === undefined ? facts : { ...facts, bavail: Math.floor(free / facts.bsize) };
}

function failIfOtherDrive(_, to) {
  if (driveAt(dirname(String(to))))
    throw Object.assign(new Error("EXDEV: cross-device link"), { code: "EXDEV" });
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

const { open, stat, statfs } = fs.promises;
const { closeSync, openSync, renameSync, rmSync, statfsSync, writeSync } = fs;
const pathsByDescriptor = new Map();

guard(fs.promises, ["writeFile", "appendFile", "link"], failIfNoRoom);
guard(fs.promises, ["copyFile"], (_, to) => failIfNoRoom(to));
guard(fs.promises, ["link"], failIfOtherDrive);
guard(fs.promises, ["rename", "rm", "unlink", "mkdir"], failIfFrozen);

fs.promises.stat = async (path, how) => {
  const facts = await stat(path, how);
  return driveAt(String(path)) ? Object.assign(facts, { dev: facts.dev + 1 }) : facts;
};

fs.promises.statfs = async (path, how) => asStaged(path, await statfs(path, how));

fs.promises.open = async (path, flags = "r", mode) => {
  if (flags === "r") failIfDamaged(path);
  else failIfFrozen(path);
  const file = await open(path, flags, mode);
  const { fd } = file;
  pathsByDescriptor.set(fd, path);
  file.once("close", () => pathsByDescriptor.delete(fd));
  guard(file, ["write", "writev", "writeFile", "appendFile"], () => failIfNoRoom(path));
  guard(file, ["writeFile"], (data) => failIfDriveIsFull(path, data.length));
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

fs.writeSync = (fd, data, from, length = data.length, ...rest) => {
  failIfNoRoom(pathsByDescriptor.get(fd));
  failIfDriveIsFull(pathsByDescriptor.get(fd), length);
  return writeSync(fd, data, from, length, ...rest);
};

fs.renameSync = (from, to) => {
  failIfFrozen(from);
  renameSync(from, to);
};

/** The disk has room again once a program gives up what it has kept of it. */
fs.rmSync = (path, how) => {
  const frees = /velmura_room$/.test(path) && fs.statSync(path, { throwIfNoEntry: false })?.size > 0;
  rmSync(path, how);
  if (frees && marked(path, "full")) rmSync(`${rootOf(path)}/disk-is-full`);
};

fs.statfsSync = (path, how) => asStaged(path, statfsSync(path, how));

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
  if (source === "journal_mode = DELETE" && marked(this.name, "full"))
    throw new Sqlite.SqliteError("database or disk is full", "SQLITE_FULL");
  return pragma.call(this, source, ...how);
};

Sqlite.prototype.prepare = function (sql) {
  const statement = prepare.call(this, sql);
  // Temporary tables are in memory.
  if (statement.readonly || /^\s*(BEGIN|CREATE TEMP)/i.test(sql)) return statement;
  for (const name of ["run", "get", "all"]) {
    const call = statement[name].bind(statement);
    statement[name] = (...values) => write(this, sql, () => call(...values));
  }
  return statement;
};

/** A statement that changes nothing needs no room. To find out, it is tried and undone. */
function write(db, sql, statement) {
  if (marked(db.name, "frozen")) throw new Sqlite.SqliteError("disk I/O error", "SQLITE_IOERR");
  if (!marked(db.name, "full")) return statement();
  // It can't be undone.
  if (sql === "VACUUM") throw new Sqlite.SqliteError("database or disk is full", "SQLITE_FULL");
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
