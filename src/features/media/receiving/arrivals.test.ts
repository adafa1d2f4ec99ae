import { expect, test } from "vitest";
import { chatOf, friends } from "#test/friends.ts";
import { filesAt, receiveMedia, uploaded } from "#test/media.ts";
import { png } from "#test/pictures.ts";

test("a photo arrives, lies sealed, shows after a restart, and leaves the relay once all have it", async () => {
  const { a, b } = await friends();
  const photo = png(40, 30);
  const blob = await uploaded(a, photo, 2);
  await a.app.media.held.sayHeld(String(blob.blobId));
  const message = await receiveMedia(a, b, { kind: "image", text: "Look", name: "a.png", ...blob });
  expect(message).toMatchObject({ mediaKind: "image", text: "Look", mediaSize: photo.length });
  expect(b.app.media.downloads.stateOf(message)).toBe("local");
  expect(await filesAt(b)).toEqual([`${message.id}_${blob.blobId}.enc`]);
  await expect(a.app.relay.downloadBlob(String(blob.blobId))).rejects.toThrow("404");
  await b.restart();
  const [stored] = chatOf(b, a).messages;
  expect(stored && (await b.app.media.files.mediaPicture(stored))).toEqual(photo);
});
