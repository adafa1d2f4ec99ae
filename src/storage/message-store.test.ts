/*
 * Seeds one message with its optional fields set and one without, then reads the chat back, so
 * that a field lost on the way shows as a difference.
 */
import { expect, test } from "vitest";
import { chat, history, person } from "../../test/history.ts";
import { newMessage } from "../records/message.ts";

test("a message comes back with all that it holds", async () => {
  const { store } = await history();
  // The zeros of `albumIdx` and `deliveredAt` must not come back as absent, nor may the key
  // `__proto__` get lost, as it would in a plain object filled by assignment.
  const full = newMessage("m1", true, "hi", 5000, {
    viewOnce: true,
    viewed: true,
    status: "delivered",
    wireId: "w1",
    senderId: "acc",
    readReceiptSent: true,
    replyToText: "before",
    replyToWire: "w0",
    forwardHops: 3,
    deleted: true,
    edited: true,
    reaction: "👍",
    mediaKind: "video",
    blobId: "b",
    contentType: "video/mp4",
    mediaName: "a.mp4",
    mediaSize: 9,
    mediaPath: "media/a.enc",
    mediaKey: "k",
    mediaGone: true,
    expiresAt: 9000,
    system: true,
    readBy: new Set(["a", "b"]),
    deliveredBy: new Set(["c"]),
    reactionsBy: new Map([["__proto__", "❤"]]),
    perms: 5,
    labels: ["work"],
    linkPreview: { url: "https://a.example/", host: "a.example", title: "A", description: "" },
    echoTag: "e",
    parentWire: "p",
    filedFromLabel: "fl",
    filedFromAccount: "fa",
    filedFromChat: "fc",
    refWire: "r",
    sentAt: 4000,
    albumId: "al",
    albumIdx: 0,
    albumN: 2,
    deliveredAt: 0,
    readAt: 6000,
    seenAt: 7000,
  });
  const plain = newMessage("m2", false, "", 6000);
  store.seedAll([{ ...chat(person("c1")), messages: [full, plain] }]);
  // Without a `sentAt` of its own, a message comes back with its time, 6000; the first keeps 4000
  // beside its 5000. `toEqual` ignores undefined fields, but not the order.
  expect(store.loadAllMessages("c1")).toEqual([full, { ...plain, sentAt: 6000 }]);
});
