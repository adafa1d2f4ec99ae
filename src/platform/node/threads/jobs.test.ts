/*
 * Takes one large file through the job threads and back, in both sealed forms, and compares
 * digests and sizes with the original. It then alters sealed files and expects the jobs to refuse
 * them without leaving a target behind. The steps build on each other: the plain file, its digest
 * and the keys from earlier steps are used again later.
 */
import { createHash, randomBytes } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import { openMedia, sealMedia } from "#crypto/media/media.ts";
import { emptyFolder } from "#test/folder.ts";
import { NodeFiles } from "../files/files.ts";
import { JobThreads } from "./jobs.ts";

const chunk = 1_048_576;
/**
 * Sealing adds 16 bytes to each chunk.
 */
const sealedChunk = chunk + 16;

test("large files are sealed, checked and opened in threads beside them", async () => {
  const files = new NodeFiles(await emptyFolder());
  await files.prepare();
  const jobs = new JobThreads(files.root, console.error);
  onTestFinished(() => jobs.stop());
  const at = (name: string) => `${files.documents}/${name}`;
  // One byte over 17 chunks, so that the last chunk is as short as it can be without being empty.
  // Sealed, that byte takes 17, which is the remainder in the expected length.
  const bytes = randomBytes(17 * chunk + 1);
  await files.write(at("plain"), bytes);

  const key = await jobs.sealFile({ plain: at("plain"), sealed: at("sealed") });
  const sealed = await files.read(at("sealed"));
  expect(sealed.length).toBe(17 * sealedChunk + 17);
  expect(await jobs.checkFile({ sealed: at("sealed"), key })).toBe(bytes.length);
  const digest = createHash("sha256").update(bytes).digest("hex");
  expect(await jobs.digestFile({ path: at("sealed"), key })).toBe(digest);
  await jobs.openFile({ sealed: at("sealed"), plain: at("opened"), key });
  expect(await jobs.digestFile({ path: at("opened") })).toBe(digest);

  const first = sealed.slice(0, sealedChunk);
  const second = sealed.slice(sealedChunk, 2 * sealedChunk);
  // The first place now holds the second chunk, which is intact in itself but stands where it
  // doesn't belong.
  sealed.set(second);
  sealed.set(first, sealedChunk);
  await files.write(at("swapped"), sealed);
  await expect(jobs.openFile({ sealed: at("swapped"), plain: at("none"), key })).rejects.toThrow();
  await expect(jobs.checkFile({ sealed: at("swapped"), key })).rejects.toMatchObject({ code: "damaged" });
  expect(await files.stat(at("none"))).toBeUndefined();

  const piece = await sealMedia(bytes);
  await files.write(at("piece"), piece.blob);
  expect(await jobs.checkFile({ sealed: at("piece"), key: piece.keyB64 })).toBe(bytes.length);
  expect(await jobs.digestFile({ path: at("piece"), key: piece.keyB64 })).toBe(digest);
  // A given key leads to the form in one piece, which `openMedia` must be able to open in memory.
  await jobs.sealFile({ plain: at("plain"), sealed: at("again"), key: piece.keyB64 });
  expect(Buffer.compare(await openMedia(await files.read(at("again")), piece.keyB64), bytes)).toBe(0);
  // Flips one bit within the first piece that is read. The tag shows it after the last piece, when
  // the earlier ones have already been written, and yet no target may remain.
  piece.blob[chunk] = (piece.blob[chunk] ?? 0) ^ 1;
  await files.write(at("changed"), piece.blob);
  const changed = { sealed: at("changed"), key: piece.keyB64 };
  await expect(jobs.checkFile(changed)).rejects.toMatchObject({ code: "damaged" });
  await expect(jobs.openFile({ ...changed, plain: at("none") })).rejects.toThrow();
  const parts = await jobs.resealFile({ sealed: at("piece"), key: piece.keyB64, parts: at("parts") });
  expect(await jobs.digestFile({ path: at("parts"), key: parts })).toBe(digest);
  // Resealing takes files in one piece; one that is already in parts is refused.
  await expect(jobs.resealFile({ sealed: at("parts"), key: parts, parts: at("none") })).rejects.toThrow(
    "already sealed in parts",
  );
  expect(await files.stat(at("none"))).toBeUndefined();
});
