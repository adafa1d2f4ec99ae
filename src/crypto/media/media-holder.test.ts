/*
 * Checks the marks by which holders of a file are counted against Node's own HMAC, and the limits
 * and duplicates in counting devices and accounts.
 */
import { createHmac } from "node:crypto";
import { expect, test } from "vitest";
import { utf8 } from "../primitives/encoding.ts";
import { mediaHolder } from "./media-holder.ts";

test("the relay counts holders of a file that it can't name", () => {
  // The name is cut at its first dot before the last "~" is sought, so "x.y~z" gives "x".
  expect(["Ab~CD.jpg.enc", "x.y~z", "Name"].map(mediaHolder.fileOf)).toEqual(["cd", "x", "name"]);
  const mark = (text: string) =>
    createHmac("sha256", "key").update(text).digest().subarray(0, 16).toString("base64url");
  expect(mediaHolder.marks(utf8("key"), "Ab~CD.jpg", "dev")).toEqual({
    a: mark("velmura/media-holder/a\ncd"),
    d: mark("velmura/media-holder/d\ncd\ndev"),
  });
  const devices = Array.from({ length: 17 }, (_, index) => ({ device_id: `${index}` }));
  expect(mediaHolder.deviceCount(devices.slice(1), "1")).toBe(16);
  expect(mediaHolder.deviceCount(devices, "1")).toBeUndefined();
  // The entry without an id is skipped, and "2" isn't among the remaining "0" and "1".
  expect(mediaHolder.deviceCount([{}, ...devices.slice(0, 2)], "2")).toBeUndefined();
  expect(mediaHolder.holders("me", { peer: "me" })).toBe(1);
  expect(mediaHolder.holders("me", { others: ["me", "me", "you"] })).toBe(2);
  expect(mediaHolder.holders(undefined, { peer: "you" })).toBeUndefined();
});
