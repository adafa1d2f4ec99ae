import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { createReadStream, createWriteStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import type { Platform } from "../src/platform/platform.ts";
import { median, report } from "./report.ts";

const size = 100_000_000;
const highWaterMark = 1 << 20;

/** Seals and opens a large file, and puts the same file through nothing but AES-GCM, there and back. */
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
  for (let round = 0; round < 11; round++) {
    times.push(
      await timeOf(async () => {
        const key = await jobs.sealFile({ plain, sealed });
        await jobs.openFile({ sealed, plain: opened, key });
      }),
    );
    bareTimes.push(await timeOf(() => bareAes(plain, sealed, opened)));
  }
  report(
    "a file of 100 MB, sealed and opened",
    ["in chunks", median(times)],
    ["AES-GCM alone", median(bareTimes)],
  );
}

/** The sealed file has to be safe on disk here too. */
async function bareAes(plain: string, sealed: string, opened: string): Promise<void> {
  const [key, nonce] = [randomBytes(32), randomBytes(12)];
  const cipher = createCipheriv("aes-256-gcm", key, nonce);
  const read = (path: string) => createReadStream(path, { highWaterMark });
  await pipeline(read(plain), cipher, createWriteStream(sealed, { flush: true }));
  const decipher = createDecipheriv("aes-256-gcm", key, nonce).setAuthTag(cipher.getAuthTag());
  await pipeline(read(sealed), decipher, createWriteStream(opened));
}
