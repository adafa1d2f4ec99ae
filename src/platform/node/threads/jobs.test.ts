import { createHash, randomBytes } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import { sealMedia } from "#crypto/media/media.ts";
import { decodeMediaKey } from "#crypto/media/media-key.ts";
import { emptyFolder } from "#test/folder.ts";
import { NodeFiles } from "../files/files.ts";
import { JobThreads } from "./jobs.ts";

const chunk = 1_048_576;
const sealedChunk = chunk + 16;

test("large files are sealed, checked and opened in threads beside them", async () => {
  const files = new NodeFiles(await emptyFolder());
  await files.prepare();
  const jobs = new JobThreads(files.root, console.error);
  onTestFinished(() => jobs.stop());
  const at = (name: string) => `${files.documents}/${name}`;
  const bytes = randomBytes(17 * chunk + 1);
  await files.write(at("plain"), bytes);

  const key = await jobs.sealFile({ plain: at("plain"), sealed: at("sealed") });
  const sealed = await files.read(at("sealed"));
  expect(sealed.length).toBe(17 * sealedChunk + 17);
  const { size = 0, n = 0, root } = decodeMediaKey(key) ?? {};
  expect(await jobs.rootOfFile({ sealed: at("sealed"), size, n })).toEqual(root);
  const digest = createHash("sha256").update(bytes).digest("hex");
  expect(await jobs.digestFile({ path: at("sealed"), key })).toBe(digest);
  await jobs.openFile({ sealed: at("sealed"), plain: at("opened"), key });
  expect(await jobs.digestFile({ path: at("opened") })).toBe(digest);

  const [first, second] = [sealed.slice(0, sealedChunk), sealed.slice(sealedChunk, 2 * sealedChunk)];
  sealed.set(second);
  sealed.set(first, sealedChunk);
  await files.write(at("swapped"), sealed);
  await expect(jobs.openFile({ sealed: at("swapped"), plain: at("none"), key })).rejects.toThrow();
  expect(await files.stat(at("none"))).toBeUndefined();

  const piece = await sealMedia(bytes);
  await files.write(at("piece"), piece.blob);
  const parts = await jobs.resealFile({ sealed: at("piece"), key: piece.keyB64, parts: at("parts") });
  expect(await jobs.digestFile({ path: at("parts"), key: parts })).toBe(digest);
  await expect(jobs.resealFile({ sealed: at("parts"), key: parts, parts: at("none") })).rejects.toThrow(
    "already sealed in parts",
  );
  expect(await files.stat(at("none"))).toBeUndefined();
});
