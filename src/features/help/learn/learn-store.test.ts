/*
 * Tests the store of learning videos against a relay whose published files lie in a folder, so a
 * test can alter what the host serves by writing to that folder. The first test goes through the
 * refusals of an index, the second through those of a video and then its reuse from disk. In both,
 * the steps build on each other: each one starts from the files that the previous one left.
 */
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { publishLearnVideo } from "#test/learn-videos.ts";
import { phones } from "#test/phone.ts";
import { publisherKey } from "#test/publisher.ts";
import { learnFolder } from "./learn-folder.ts";
import { type LearnVideo, learnBase } from "./learn-index.ts";
import { LearnStore } from "./learn-store.ts";

async function learning() {
  const [{ program, relay }] = await phones(1, { build: { publisherKey } });
  const published = (name: string) => join(relay.published.folder, learnBase, name);
  return { files: program.platform.files, published, relay, store: new LearnStore(program) };
}

test("an index that is missing, changed or for another edition lists nothing", async () => {
  const { published, relay, store } = await learning();
  await expect(store.fetchIndex()).rejects.toThrow("The videos are not published yet");
  await publishLearnVideo(relay, { env: "prod" });
  await expect(store.fetchIndex()).rejects.toThrow("The video index is for another edition of Velmura");
  const index = JSON.parse(await readFile(published("index.json"), "utf8"));
  // Only the signed bytes change here, and the signature stays. The edition would now be right, so
  // the refusal has to come from the signature, which is verified before the edition is read.
  const catalog = btoa(atob(index.catalog).replace("prod", "beta"));
  await writeFile(published("index.json"), JSON.stringify({ ...index, catalog }));
  await expect(store.fetchIndex()).rejects.toThrow(
    "The video index is not signed by Velmura — nothing shown",
  );
});

test("only the video that was signed is kept, and it plays again without the host", async () => {
  const { files, published, relay, store } = await learning();
  await publishLearnVideo(relay);
  const { dark } = ((await store.fetchIndex())[0] as LearnVideo).files;
  const good = await readFile(published(dark.file));
  // Each body is stopped by a different check: one byte too many by the limit on reading, 100
  // bytes by the comparison of lengths, and the reversed bytes, whose length is right, by the
  // digest.
  for (const [served, refusal] of [
    [Buffer.concat([good, Buffer.of(0)]), "The video is larger than the index says — not played"],
    [good.subarray(0, 100), `The video arrived incomplete (100 of ${good.length} bytes)`],
    [Buffer.from(good).reverse(), "The video does not match what Velmura signed — not played"],
  ] as const) {
    await writeFile(published(dark.file), served);
    await expect(store.videoFile(dark)).rejects.toThrow(refusal);
  }
  // Not even the folder exists, because it is made only after a body has passed every check.
  expect(await files.stat(learnFolder(files))).toBeUndefined();

  await writeFile(published(dark.file), good);
  const path = await store.videoFile(dark);
  // With the file gone from the host, the next call can only succeed from the copy on disk.
  await rm(published(dark.file));
  expect(await store.videoFile(dark)).toBe(path);
  // The reversed copy has the right size, so only its digest gives it away. The store then turns
  // to the host again, which the 404 proves.
  await files.write(path, Buffer.from(good).reverse());
  await expect(store.videoFile(dark)).rejects.toThrow("answered 404");
});
