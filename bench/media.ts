import { type CipherGCM, createCipheriv, createDecipheriv, type DecipherGCM, randomBytes } from "node:crypto";
import { closeSync, fsyncSync, openSync, readSync, writeSync } from "node:fs";
import type { Platform } from "../src/platform/platform.ts";
import { report } from "./report.ts";

const size = 100_000_000;

/**
 * Seals and opens a large file, and puts the same file through nothing but AES-GCM, there and back. At most 1.4 times
 * is fine. The quickest round of each counts, since the others also measure what else the machine was doing.
 */
export async function benchMedia({ files, jobs }: Platform): Promise<void> {
  const folder = `${files.documents}/media`;
  const [plain, sealed, opened] = [`${folder}/plain`, `${folder}/sealed`, `${folder}/opened`];
  await files.makeFolder(folder);
  await files.write(plain, randomBytes(size));

  const timeOf = async (work: () => Promise<void>) => {
    const started = performance.now();
    await work();
    const time = performance.now() - started;
    await Promise.all([files.remove(sealed), files.remove(opened)]);
    return time;
  };
  const [times, bareTimes]: [number[], number[]] = [[], []];
  for (let round = 0; round < 15; round++) {
    times.push(
      await timeOf(async () => {
        const key = await jobs.sealFile({ plain, sealed });
        await jobs.openFile({ sealed, plain: opened, key });
      }),
    );
    bareTimes.push(await timeOf(async () => bareAes(plain, sealed, opened)));
  }
  report(
    "a file of 100 MB, sealed and opened",
    ["in chunks", Math.min(...times)],
    ["AES-GCM alone", Math.min(...bareTimes)],
  );
}

/** The plainest program that does as much. The sealed file has to be safe on disk here too. */
function bareAes(plain: string, sealed: string, opened: string): void {
  const [key, nonce] = [randomBytes(32), randomBytes(12)];
  const cipher = createCipheriv("aes-256-gcm", key, nonce);
  through(cipher, plain, sealed, fsyncSync);
  through(createDecipheriv("aes-256-gcm", key, nonce).setAuthTag(cipher.getAuthTag()), sealed, opened);
}

function through(
  cipher: CipherGCM | DecipherGCM,
  from: string,
  to: string,
  finish?: (file: number) => void,
): void {
  const [source, target] = [openSync(from, "r"), openSync(to, "w")];
  const piece = new Uint8Array(65_536);
  for (let length = 1; length > 0; ) {
    length = readSync(source, piece);
    writeSync(target, cipher.update(piece.subarray(0, length)));
  }
  cipher.final();
  finish?.(target);
  closeSync(source);
  closeSync(target);
}
