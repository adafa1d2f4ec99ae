// Loaded first into every process and thread of a test. Opening a database stretches its key in 256,000 rounds, which
// was a fifth of a test's time. So the files that phones and windows make, always in a thread, get two rounds. What a
// test opens itself, as those of the history do, and a file that it brings along keep the real number.

const { createHmac, pbkdf2Sync } = require("node:crypto");
const { closeSync, openSync, readSync } = require("node:fs");
const { isMainThread } = require("node:worker_threads");
const Sqlite = require("better-sqlite3-multiple-ciphers");

const rounds = 2;
const { key: setKey } = Sqlite.prototype;

/** @this {Sqlite.Database} @param {Buffer} key */
Sqlite.prototype.key = function (key) {
  const page = firstPage(this.name);
  if (page ? hasQuickKey(page, key) : !isMainThread) this.pragma(`kdf_iter = ${rounds}`);
  return setKey.call(this, key);
};

/** Nothing while the file is empty. @param {string} path */
function firstPage(path) {
  const page = Buffer.alloc(4096);
  const file = openSync(path, "r");
  const length = readSync(file, page);
  closeSync(file);
  return length > 0 ? page : undefined;
}

/** A page of SQLCipher 4 ends with an HMAC, and the first begins with the salt. @param {Buffer} page @param {Buffer} key */
function hasQuickKey(page, key) {
  const salt = page.subarray(0, 16);
  const stretched = pbkdf2Sync(key, salt, rounds, 32, "sha512");
  const macSalt = salt.map((byte) => byte ^ 0x3a);
  const mac = createHmac("sha512", pbkdf2Sync(stretched, macSalt, 2, 32, "sha512"));
  const pageNumber = Buffer.from([1, 0, 0, 0]);
  return mac.update(page.subarray(16, -64)).update(pageNumber).digest().equals(page.subarray(-64));
}
