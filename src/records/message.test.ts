/*
 * Checks the stored form of a message: first that writing and reading it loses nothing, then what
 * reading makes of missing, outdated or wrong values.
 */
import { expect, test } from "vitest";
import { messageFromJson, messageToJson, newMessage } from "./message.ts";

test("a message written and read again is the same", () => {
  // `sentAt` has to be given here: without it, reading would fill in `ts` and the two would
  // differ.
  const message = newMessage("m1", true, "hi", 1_700_000_000_000, {
    wireId: "w1",
    status: "delivered",
    sentAt: 1_699_999_999_000,
    deliveredAt: 1_700_000_001_000,
    forwardHops: 3,
    mediaKind: "video",
    albumId: "a",
    albumIdx: 0,
    albumN: 2,
    perms: 5,
  });
  const json = messageToJson(message);
  // Only undefined values are left out. The null of `rts` stays, since a missing key would be read
  // as a receipt from an unknown time.
  expect(json).toMatchObject({ fwd: true, fwdn: 3, mk: 5, st: 2, rts: null });
  expect(messageFromJson(JSON.parse(JSON.stringify(json)))).toEqual(message);
  expect(Object.keys(messageToJson(newMessage("m2", false, "", 0)))).not.toContain("fwd");
});

test("records of older versions are understood, and broken ones refused", () => {
  // Without `sts`, `t` gives the sending time. Kind 40 is beyond the list and becomes its last
  // entry, and an album id that is no text is dropped, not refused.
  const old = messageFromJson({ id: "m1", mine: true, st: 2, t: 5, fwdn: 5000, mk: 40, ab: 12 });
  expect(old).toMatchObject({ sentAt: 5, deliveredAt: 0, forwardHops: 999, mediaKind: "callLog" });
  expect(old.readAt).toBeUndefined();
  expect(old.albumId).toBeUndefined();
  // A missing `st` counts as 3, "read".
  expect(messageFromJson({ id: "m1" })).toMatchObject({ status: "read", seenAt: 0 });
  expect(messageFromJson({ id: "m1", sys: true }).seenAt).toBeUndefined();
  // The key is there, so its null means not delivered, where a missing one would give 0.
  expect(messageFromJson({ id: "m1", mine: true, st: 2, dts: null }).deliveredAt).toBeUndefined();
  // 9e15 is a number, but beyond the 8.64e15 milliseconds that a date can hold.
  for (const broken of [{}, { id: "m1", w: 12 }, { id: "m1", t: "5" }, { id: "m1", t: 9e15 }])
    expect(() => messageFromJson(broken)).toThrow(TypeError);
});
