/*
 * Checks in one table what a message of each listed kind reads as outside the app, where undefined
 * means that there is nothing to share.
 */
import { expect, test } from "vitest";
import { build } from "#build";
import { type MediaKind, newMessage } from "#records/message.ts";
import { shareTextOf } from "./share-text.ts";

// The first location keeps its two coordinates, writes 77 as 77.0 and loses the rest. In "1,2&q=x"
// the second isn't a number, so no address is made and no parameter gets into one.
test.each<[MediaKind, string, string | undefined]>([
  ["none", " as written ", " as written "],
  ["none", " ", undefined],
  ["image", "a caption", undefined],
  ["location", "12.9716, 77,live,9", `https://${build.hosts.maps}/maps/search/?api=1&query=12.9716,77.0`],
  ["location", "12.9716,", undefined],
  ["location", "1,2&q=x", undefined],
  ["pay", '{"am":"150.00","note":" lunch "}', "Payment request · ₹150.00 · lunch"],
  ["pay", '{"am":"150.00","note":""}', "Payment request · ₹150.00"],
  ["pay", '{"am":{"toString":1}}', undefined],
  ["poll", '{"q":"When?","o":["Now","Later"]}', "When?\n• Now\n• Later"],
  ["poll", '{"q":"When?","o":7}', undefined],
  ["contact", '{"acc":"a","label":" Bea "}', "Bea on Velmura"],
  ["contact", '{"acc":"a"}', undefined],
])("%s '%s' leaves as %j", (mediaKind, text, shared) => {
  expect(shareTextOf(newMessage("m", false, text, 0, { mediaKind }), build)).toBe(shared);
});
