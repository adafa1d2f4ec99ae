import { expect, test } from "vitest";
import { friends } from "#test/friends.ts";
import { sendAlbum, sendFile, sendLarge, sendPicture, sendVideo, sendVoice } from "#test/send-media.ts";

test("each kind of item arrives", async () => {
  const { a, b, atA, atB } = await friends();
  for (const send of [sendPicture, sendFile, sendVoice, sendVideo, sendLarge]) await send(a, b);
  await sendAlbum(a, b, 3);
  await a.clock.skip(10_000);
  expect(atA.messages.filter(({ status }) => status === "delivered")).toHaveLength(8);
  expect(atB.messages.filter(({ mediaPath }) => mediaPath)).toHaveLength(8);
  expect(await a.platform.files.list(a.app.storage.dirFor("tmp"))).toEqual([]);
});
