import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { Platform } from "#platform/platform.ts";
import { report } from "./report.ts";

const size = 100_000_000;

/**
 * Seals and opens a large file, and puts the same file through nothing but AES-GCM, there and back. At most 1.4 times
 * is fine. The quickest round of each counts, since the others also measure what else the machine was doing.
 */
export async function benchMedia({ files, jobs }: Platform): Promise<void> {
  const folder = `${files.documents}/media`;
  const plain = `${folder}/plain`;
  const sealed = `${folder}/sealed`;
  const opened = `${folder}/opened`;
  await files.makeFolder(folder);
  await files.write(plain, randomBytes(size));

  const [times, bareTimes]: [number[], number[]] = [[], []];
  for (let round = 0; round < 15; round++) {
    const started = performance.now();
    const key = await jobs.sealFile({ plain, sealed });
    await jobs.openFile({ sealed, plain: opened, key });
    times.push(performance.now() - started);
    await Promise.all([files.remove(sealed), files.remove(opened)]);
    bareTimes.push(await inThread(bareAes, plain, sealed, opened));
    await Promise.all([files.remove(sealed), files.remove(opened)]);
  }
  report(
    "a file of 100 MB, sealed and opened",
    ["in chunks", Math.min(...times)],
    ["AES-GCM alone", Math.min(...bareTimes)],
  );
}

/** Files are sealed in a thread too, and a thread's fresh memory makes a difference. */
async function inThread(work: typeof bareAes, ...paths: [string, string, string]): Promise<number> {
  const modules = `require("node:crypto"), require("node:fs")`;
  const call = `(${work})(${modules}, ...${JSON.stringify(paths)})`;
  const thread = new Worker(`require("node:worker_threads").parentPort.postMessage(${call})`, { eval: true });
  const [time] = await once(thread, "message");
  return time;
}

/** The plainest program that does as much. Like ours it waits until the sealed file is safe on disk. */
function bareAes(
  crypto: typeof import("node:crypto"),
  fs: typeof import("node:fs"),
  plain: string,
  sealed: string,
  opened: string,
): number {
  const started = performance.now();
  const key = crypto.randomBytes(32);
  const nonce = crypto.randomBytes(12);
  const piece = new Uint8Array(32_768);
  const seal = crypto.createCipheriv("aes-256-gcm", key, nonce);
  const open = crypto.createDecipheriv("aes-256-gcm", key, nonce);
  for (const [cipher, from, to] of [
    [seal, plain, sealed],
    [open, sealed, opened],
  ] as const) {
    if (cipher === open) open.setAuthTag(seal.getAuthTag());
    const source = fs.openSync(from, "r");
    const target = fs.openSync(to, "w");
    for (let length = 1; length > 0; ) {
      length = fs.readSync(source, piece);
      fs.writeSync(target, cipher.update(piece.subarray(0, length)));
    }
    cipher.final();
    if (cipher === seal) fs.fsyncSync(target);
    fs.closeSync(source);
    fs.closeSync(target);
  }
  return performance.now() - started;
}
