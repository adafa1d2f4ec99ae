/*
 * Sends batches from phone a with `sendMediaBatch`, then compares what both phones hold with what
 * a's log or the relay recorded. The clocks are moved by hand, so deliveries and waits are let
 * through with `settle`, `skip` or `jump` before they are checked. To step in halfway through a
 * batch, several tests give one item a `readBytes` of their own. Items are read one after another,
 * so when it runs, those before it have been dealt with and those after it are untouched.
 */
import { expect, test } from "vitest";
import { albumTiles } from "#features/chat/bubble/media/album-layout.ts";
import type { Conversation } from "#records/conversation.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import type { Message } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, storedAt } from "#test/friends.ts";
import { filesAt } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { batchPicture, noise, plainFile, sendAlbum } from "#test/send-media.ts";
import type { MediaBatchItem } from "./albums.ts";

test("twelve pictures arrive once each as two albums, though the wire is cut among them", async () => {
  const { a, b, atA } = await friends();
  const pictures = Array.from({ length: 12 }, () => noise());
  // Set up before the batch and not awaited: it waits for a message that only the batch below
  // brings about.
  void a.app.until(() => atA.messages.some(({ status }) => status === "sent")).then(() => a.wire.cut());
  a.app.outgoing.armNoSave = true;
  await a.app.media.albums.sendMediaBatch(atA, pictures.map(batchPicture), "the sea", { perms: "armed" });
  await a.clock.skip(minutes(1));
  // Shows that the cut came in time. With all twelve already there, the rest would prove nothing
  // about resuming.
  expect((await storedAt(b, a)).length).toBeLessThan(12);
  a.wire.mend();
  await a.clock.skip(minutes(1));

  const got = await storedAt(b, a);
  expect(got).toHaveLength(12);
  expect(new Set(got.map(({ albumId }) => albumId)).size).toBe(2);
  for (const message of got) {
    const { albumIdx = 0, albumN, perms, text } = message;
    // Twelve items make albums of 10 and 2, so `albumN` tells which one a message is in: index 1
    // of the second album is picture 10 + 1 = 11.
    const at = albumN === 10 ? albumIdx : 10 + albumIdx;
    const bytes = await b.app.media.files.mediaBytes(message);
    expect([bytes, text, perms]).toEqual([pictures[at], at === 0 ? "the sea" : "", 7]);
  }
  // One upload for each picture: those that had gone before the cut aren't uploaded again.
  expect(a.log.filter((line) => line.includes("upload_ok"))).toHaveLength(12);
});

test("an item that fails leaves a gap and a notice, and takes neither the caption nor the reply with it", async () => {
  const { a, b, atA, atB } = await friends();
  const { albums, sending } = a.app.media;
  // `size` is only what the item claims. The file behind it is small, so 2e9 tests the size check
  // without needing such a file.
  const video = (size: number): MediaBatchItem => {
    const readCopy = () => plainFile(a, noise());
    return { isVideo: true, readCopy, size, name: "clip.webm", contentType: "video/webm" };
  };
  const unreadable = { ...batchPicture(noise()), readBytes: () => Promise.reject(new Error("moved")) };
  // The video of 2e9 bytes is dropped before places are given out, so three items share the album.
  // The unreadable one has index 0 and fails later, which leaves the gap; caption and reply pass
  // to index 1, the first that goes.
  const items = [unreadable, video(2e9), video(2000), batchPicture(noise())];
  await albums.sendMediaBatch(atA, items, "look", { reply: { text: "well?" } });
  await b.clock.settle();
  expect(atB.messages.toSorted((x, y) => (x.albumIdx ?? 0) - (y.albumIdx ?? 0))).toMatchObject([
    { albumIdx: 1, albumN: 3, text: "look", replyToText: "well?", contentType: "video/webm" },
    { albumIdx: 2, albumN: 3, text: "", replyToText: undefined },
  ]);
  expect(sending.takeSendNotice()).toBe("1 of the 3 items could not be sent.");
  expect(await filesAt(a)).toHaveLength(2);
});

test("what the end of the program has cut off of an album is told of once in its chat, and what only waits for the lock isn't", async () => {
  const { a, b } = await friends();
  const told = () => chatOf(a, b).messages.flatMap(({ system, text }) => (system ? text : []));
  const cutOffBy = async (end: () => Promise<void>) => {
    // Runs while the second picture is being read, when the first is already in the chat and the
    // batch is still being made ready.
    const readBytes = async () => {
      await end();
      return noise();
    };
    const items = [batchPicture(noise()), { ...batchPicture(noise()), isVideo: false as const, readBytes }];
    await a.app.media.albums.sendMediaBatch(chatOf(a, b), items, "");
  };
  await cutOffBy(async () => {
    await a.app.appLock.setAppPin("482917");
    await a.app.appLock.setAppLockEnabled(true);
    await a.app.appLock.lockNow();
    await a.app.appLock.unlock();
  });
  expect(told()).toEqual([]);

  const cut = Promise.withResolvers<void>();
  // Never settles, since its read never ends; awaiting it would hang the test. `cut` tells when
  // that read has begun.
  void cutOffBy(() => {
    cut.resolve();
    return new Promise(() => {});
  });
  await cut.promise;
  await a.kill();
  // The second start shows that the notice is kept in the chat and isn't added again. Each start
  // needs `unlock`, because the app lock was turned on above.
  for (const _ of ["the next start", "another"]) {
    await a.start();
    await a.app.appLock.unlock();
    await a.clock.settle();
    expect(told()).toEqual([
      "Velmura ended before all that you sent here was ready. Send again what is missing.",
    ]);
    await a.stop();
  }
});

test("a batch wakes its reader once, and one that may be seen once is no album", async () => {
  const { a, atA } = await friends();
  const { received } = a.relay.test;
  // Drops what the relay got while the two became friends, so that only the wakes of this batch
  // are counted.
  received.length = 0;
  await a.app.media.albums.sendMediaBatch(atA, [noise(), noise(), noise()].map(batchPicture), "", {
    viewOnce: true,
  });
  await a.clock.settle();
  expect(atA.messages).toMatchObject(Array(3).fill({ viewOnce: true, status: "sent" }));
  expect(atA.messages.some(({ albumId }) => albumId)).toBe(false);
  expect(received.filter(({ wake }) => wake === "msg")).toHaveLength(1);
});

test("an album that is unsent while its pictures are still being read sends none of the rest", async () => {
  const { a, b, atA } = await friends();
  const items = [batchPicture(noise()), batchPicture(noise()), batchPicture(noise())];
  const readBytes = async () => {
    // Without `single`, unsending one message takes back the album as far as it has been sent.
    await a.app.messages.unsend(atA, atA.messages[0] as Message);
    return noise();
  };
  items.splice(2, 0, { ...batchPicture(noise()), isVideo: false, readBytes });
  const { takenBack } = await a.app.media.albums.sendMediaBatch(atA, items, "wrong chat");
  // Index 2 was being read and index 3 never was: both are handed back as taken back, not counted
  // as failed.
  expect(takenBack).toEqual(items.slice(2));
  await a.clock.skip(minutes(1));
  expect([await storedAt(a, b), await storedAt(b, a), await filesAt(a)]).toEqual([[], [], []]);
});

test("a photo that was deleted or taken back leaves no place to wait in its album, on either side", async () => {
  const { a, b, atA, atB } = await friends();
  // The index of the picture on each tile, row by row. A tile that still waits for its picture
  // would show up as undefined.
  const places = (phone: Phone, other: Phone) => {
    const { albumsGone, messages } = chatOf(phone, other);
    return MediaAlbum.rows(messages, albumsGone).map(({ album, albumCount, albumGone }) =>
      albumTiles(album ?? [], albumCount, albumGone).map(({ member }) => member?.albumIdx),
    );
  };
  const [, unsent] = await sendAlbum(a, b, 4);
  await a.app.messages.unsend(atA, unsent as Message, { single: true });
  await a.clock.settle();
  await b.app.messages.deleteForMe(atB, atB.messages[0] as Message, { single: true });
  const items = [noise(), noise(), noise()].map(batchPicture);
  const readBytes = async () => {
    // Lets the first picture of the new album reach b. Otherwise the last message there would
    // still be one of the album before.
    await a.clock.settle();
    await b.app.messages.deleteForMe(atB, atB.messages.at(-1) as Message);
    return noise();
  };
  items[1] = { ...batchPicture(noise()), isVideo: false, readBytes };
  await a.app.media.albums.sendMediaBatch(atA, items, "");
  await a.clock.skip(minutes(1));
  expect(places(a, b)).toEqual([
    [0, 2, 3],
    [0, 1, 2],
  ]);
  // The second run checks the same after a restart and after a deletion that was undone: neither
  // may bring back a place that is gone.
  for (let run = 0; run < 2; run++) {
    expect(places(b, a)).toEqual([
      [2, 3],
      [1, 2],
    ]);
    await b.stop();
    await b.start();
    await b.clock.settle();
    const chat = chatOf(b, a);
    await b.app.messages.deleteForMe(chat, chat.messages[0] as Message);
    await b.app.messages.undoDeleteForMe();
  }
});

test("an album waits for what may still come: its reader for as long as the relay keeps it, its sender while they send", async () => {
  const { a, b, atA, atB } = await friends();
  const isGrowing = ({ app }: Phone, chat: Conversation) => app.media.albums.isGrowing(chat, chat.messages);
  const seen: boolean[] = [];
  const readBytes = async () => {
    await a.clock.settle();
    // Asked during the read, when both sides still expect the second picture.
    seen.push(isGrowing(a, atA), isGrowing(b, atB));
    throw new Error("moved");
  };
  const lost = { ...batchPicture(noise()), isVideo: false, readBytes } as const;
  await a.app.media.albums.sendMediaBatch(atA, [batchPicture(noise()), lost], "");
  seen.push(isGrowing(a, atA), isGrowing(b, atB));
  await b.clock.jump(hours(720));
  // Once the batch is over, a stops waiting at once, while b can't know that the item failed and
  // waits until the retention window has passed.
  expect([...seen, isGrowing(b, atB)]).toEqual([true, true, false, true, false]);
});

test.for<[what: string, happen: (a: Phone, chat: Conversation, first: Message) => unknown, leave: number]>([
  ["was deleted here", ({ app }, ...first) => app.messages.deleteForMe(...first), 2],
  ["went with all of its chat", ({ app }, chat) => app.conversations.clearChat(chat), 2],
  [
    "was deleted and brought back",
    async ({ app: { clock, messages } }, ...first) => {
      await messages.deleteForMe(...first);
      // Not awaited, so the read ends while the deletion can still be undone. The batch has to
      // wait for that decision before it sends the rest.
      clock.after(seconds(3), () => messages.undoDeleteForMe());
    },
    4,
  ],
  ["has had its time", ({ app }) => app.disappearing.sweepExpiredMessages(), 4],
])(
  "the rest of an album whose beginning %s leaves only if the user still wants it",
  async ([what, happen, leave]) => {
    const { a, atA } = await friends();
    const items = [noise(), noise(), noise(), noise()].map(batchPicture);
    const readBytes = async () => {
      await new Promise<void>((resolve) => a.app.clock.after(seconds(20), resolve));
      await happen(a, atA, atA.messages[0] as Message);
      return noise();
    };
    items[2] = { ...batchPicture(noise()), isVideo: false, readBytes };
    // Ten seconds run out during the read of twenty, so the sweep finds the first message expired.
    // Expiry isn't the user's wish, so all four leave.
    const msgTtlSec = what === "has had its time" ? 10 : 0;
    // Awaited only after the clock has moved, since the third read waits for twenty seconds of
    // that clock.
    const sending = a.app.media.albums.sendMediaBatch(atA, items, "", { msgTtlSec });
    await a.clock.skip(minutes(1));
    await sending;
    expect(a.log.filter((line) => line.includes("upload_ok"))).toHaveLength(leave);
  },
);
