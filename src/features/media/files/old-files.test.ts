/*
 * Checks that a restart finds media again whose stored paths name a folder that is no longer
 * theirs, and that it seals what still lies there plain. The first start is made to fail at the
 * sealing, the second may finish it.
 */
import { expect, test } from "vitest";
import { newMessage } from "#records/message.ts";
import { chatOf, friends } from "#test/friends.ts";
import { noise } from "#test/media.ts";

test("files are found after the data folder has moved, and plain ones are sealed before they go", async () => {
  const { a, b, atB } = await friends();
  const { files } = b.platform;
  const bytes = noise(99);
  const legacy = `${files.documents}/velmura_media`;
  await files.makeFolder(legacy);
  await files.write(`${legacy}/old.jpg`, bytes);
  const { key } = await b.app.storage.sealAndWrite("media", "new.enc", bytes);
  // The first file is sealed already and brings its key. The second has none, so the sealing makes
  // a new one.
  const stored = [
    { mediaPath: "/before/velmura-2/media/new.enc", mediaKey: key },
    { mediaPath: "/before/velmura_media/old.jpg" },
  ];
  for (const [index, file] of stored.entries()) {
    const message = newMessage(`in${index}`, false, "", index, { mediaKind: "image", ...file });
    await b.app.messageStore.insertMessage(atB.contact.id, message);
  }

  // A folder in the way of the sealed file makes the first try fail.
  const sealed = b.app.storage.sealedBlobPath("media", "old.jpg.enc");
  await files.makeFolder(sealed);
  await b.restart();
  // The plain file is removed last, after the history took the new path, so a failed sealing
  // leaves it whole.
  expect(await b.platform.files.read(`${legacy}/old.jpg`)).toEqual(bytes);

  await b.platform.files.remove(sealed);
  await b.restart();
  for (const message of chatOf(b, a).messages) {
    expect(await b.app.media.files.hasFile(message)).toBe(true);
    expect(await b.app.media.files.mediaBytes(message)).toEqual(bytes);
  }
  // The folder goes only after a pass without failures.
  expect(await b.platform.files.stat(legacy)).toBeUndefined();
});
