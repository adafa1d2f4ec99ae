/*
 * Runs shareMessage between two friends with the desk's handOver replaced by a recorder: one album
 * message must bring all three names, and a photo overwritten with noise must end in a notice.
 */
import { expect, test } from "vitest";
import type { Message } from "#records/message.ts";
import { minutes } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { batchPicture, noise, sendPicture } from "#test/send-media.ts";
import { Place } from "#ui/over/place.ts";
import { shareMessage } from "./message-share.ts";

test("a bubble shares its whole album, and whoever shares a damaged photo is told", async () => {
  const { a, b, atA, atB } = await friends();
  const shared: string[] = [];
  b.platform.desk.handOver = async (files) => {
    shared.push(...files.map(({ name }) => name));
    return "saved";
  };
  b.platform.files.addressOf = async (path) => path;
  const names = ["1.png", "2.png", "3.png"];
  const items = names.map((name) => ({ ...batchPicture(noise()), name }));
  await a.app.media.albums.sendMediaBatch(atA, items, "");
  await a.clock.skip(minutes(1));
  const here = new Place(b.app);
  // Only the first message is passed, so the other two names can come only through its album.
  await shareMessage(here, atB, atB.messages[0] as Message);
  expect(shared).toEqual(names);

  await sendPicture(a, b);
  const damaged = atB.messages.at(-1) as Message;
  await b.platform.files.write(damaged.mediaPath ?? "", noise());
  await b.app.storage.forgetPlain();
  await shareMessage(here, atB, damaged);
  // The count still being 3 shows that nothing of the damaged photo was handed over.
  expect([shared.length, b.app.snacks.shown?.message]).toEqual([3, "Could not share this."]);
});
