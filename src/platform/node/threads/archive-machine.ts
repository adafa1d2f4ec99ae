/*
 * Gives the archive code its files, encryption, hashing and random bytes from Node.js. File calls
 * block the thread, except in settle, which moves finished files to their places. Failures of the
 * disk mostly go through platformError. Reading and both cipher directions reuse a buffer of their
 * own, so a result holds only until the next call of the same function.
 */
import { createCipheriv, createDecipheriv, createHash, randomBytes, randomUUID } from "node:crypto";
import { closeSync, fstatSync, lstatSync, openSync, readSync, rmSync, statfsSync, writeSync } from "node:fs";
import { open } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setImmediate as turn } from "node:timers/promises";
import type { ArchiveMachine, BlockingFile } from "#storage/archive/archive-machine.ts";
import { platformError } from "../errors.ts";
import { freeBytes } from "../files/disk-room.ts";
import { keepNames, type NodeFiles } from "../files/files.ts";
import { rename } from "../files/rename.ts";

/** OpenSSL gets small pieces: allocating a large result costs more than encrypting it. */
const step = 32_768;

/** The files are those of one data folder; whatever lies outside it can't be named. */
export function archiveMachineIn(files: NodeFiles): ArchiveMachine {
  return {
    open: (path, how) =>
      orFail(path, () => {
        const place = files.place(path);
        if (how === "read") return blockingFile(openSync(place, "r"));
        // An old file may have a second name, under which it is a backup in the user's folder.
        rmSync(place, { force: true });
        // Fails if the name exists again by now, and lets the new file be read back too.
        return blockingFile(openSync(place, "wx+", 0o600));
      }),

    sizeOf(path) {
      // A link isn't followed, so it has no size here, just like a folder or a missing file.
      const found = orFail(path, () => lstatSync(files.place(path), { throwIfNoEntry: false }));
      return found?.isFile() ? found.size : undefined;
    },

    remove: (path) => orFail(path, () => rmSync(files.place(path), { force: true })),

    // Asks about the folder, since the file itself may not exist yet.
    roomAt: (path) => orFail(path, () => freeBytes(statfsSync(dirname(files.place(path))))),

    scratch: () => join(files.unfinished, randomUUID()),

    async settle(moves) {
      const folders = new Set<string>();
      // At most 16 files are open at once: 40 moves go as 16, 16 and 8.
      for (let at = 0; at < moves.length; at += 16)
        await Promise.all(
          moves.slice(at, at + 16).map(async ({ from, to }) => {
            const place = files.place(to);
            // The contents must reach the disk before the name does, or a crash could leave the
            // final name on an incomplete file.
            await flush(from);
            await rename(from, place);
            folders.add(dirname(place));
          }),
        ).catch((error) => {
          throw platformError(error);
        });
      // Runs after all the moves, once for each folder however many files it took.
      await Promise.all([...folders].map(keepNames));
    },

    seal(key, nonce) {
      const cipher = createCipheriv("aes-256-gcm", key, nonce);
      return {
        pass: inSteps((piece) => cipher.update(piece)),
        tag() {
          // Must follow the last piece: the tag exists only after this, and nothing can be added
          // then.
          cipher.final();
          return cipher.getAuthTag();
        },
      };
    },

    unseal(key, nonce, tag) {
      const decipher = createDecipheriv("aes-256-gcm", key, nonce).setAuthTag(tag);
      return {
        pass: inSteps((piece) => decipher.update(piece)),
        // Pieces come out of pass unchecked; only this tells whether they match the tag. Ask once,
        // after the last piece, since a second final throws and would read as false.
        isSound() {
          try {
            decipher.final();
            return true;
          } catch {
            return false;
          }
        },
      };
    },

    shaHex: (text) => createHash("sha256").update(text).digest("hex"),
    random: (length) => randomBytes(length),
    turn: () => turn(),
  };
}

function blockingFile(file: number): BlockingFile {
  let room = new Uint8Array();
  return {
    size: fstatSync(file).size,
    read(from, length) {
      if (room.length < length) room = new Uint8Array(length);
      let filled = 0;
      // The system may give less than asked. At the end of the file the result is shorter: 20
      // bytes from 90 in a file of 100 give 10.
      while (filled < length) {
        const count = orFail("", () => readSync(file, room, filled, length - filled, from + filled));
        if (count === 0) break;
        filled += count;
      }
      return room.subarray(0, filled);
    },
    write(at, bytes) {
      for (let done = 0; done < bytes.length; )
        done += orFail("", () => writeSync(file, bytes, done, bytes.length - done, at + done));
    },
    close: () => closeSync(file),
  };
}

function inSteps(pass: (piece: Uint8Array) => Uint8Array): (bytes: Uint8Array) => Uint8Array {
  let room = new Uint8Array();
  return (bytes) => {
    if (room.length < bytes.length) room = new Uint8Array(bytes.length);
    // GCM gives as many bytes as it takes, so each piece lands at its own offset: 70,000 bytes go
    // as 32,768, 32,768 and 4,464.
    for (let at = 0; at < bytes.length; at += step) room.set(pass(bytes.subarray(at, at + step)), at);
    return room.subarray(0, bytes.length);
  };
}

async function flush(path: string): Promise<void> {
  // Windows flushes only what is open for writing.
  const file = await open(path, "r+");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

/**
 * Catches only what is thrown during the call, not a promise that fails later, so settle has a
 * catch of its own.
 */
function orFail<T>(path: string, call: () => T): T {
  try {
    return call();
  } catch (error) {
    throw platformError(error, path);
  }
}
