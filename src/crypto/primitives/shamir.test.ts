/*
 * Splits random secrets and joins them again, checks one pair of pieces worked out by hand, and
 * holds each refusal to its message.
 */
import { expect, test } from "vitest";
import { fromHex, toHex } from "./encoding.ts";
import { randomBytes } from "./primitives.ts";
import { shamir } from "./shamir.ts";

test("any pieces that are enough give the secret back", () => {
  const secret = randomBytes(16);
  const [a, b, c, d] = shamir.split(secret, 4, 3) as [Uint8Array, Uint8Array, Uint8Array, Uint8Array];
  // A piece is its place and one byte for each byte of the secret, so 1 + 16 = 17.
  expect([a, b, c, d].map((share) => [share[0], share.length])).toEqual([1, 2, 3, 4].map((x) => [x, 17]));
  for (const enough of [
    [a, b, c],
    [d, b, a],
    [a, b, c, d],
  ])
    expect(shamir.combine(enough)).toEqual(secret);
  // Two points fit a line where the curve is a parabola, so `combine` gives wrong bytes and no
  // error.
  expect(shamir.combine([a, b])).not.toEqual(secret);
  // 255 is the limit because a place fills one byte and 0 belongs to the secret.
  expect(shamir.combine(shamir.split(secret, 255, 255))).toEqual(secret);
});

test("pieces that another device made are understood", () => {
  // On the curves 0x53 + 0xca·x and 0x01 + 0x80·x, worked out by hand with 0x80·2 = 0x1b and 0xca·2 = 0x8f.
  expect(toHex(shamir.combine([fromHex("019981"), fromHex("02dc1a")]))).toBe("5301");
});

test.each<[string, () => unknown]>([
  ["need 2 <= t <= n <= 255", () => shamir.split(new Uint8Array(16), 3, 1)],
  ["need 2 <= t <= n <= 255", () => shamir.split(new Uint8Array(16), 256, 2)],
  ["no shares", () => shamir.combine([])],
  ["duplicate share", () => shamir.combine([fromHex("0101"), fromHex("0102")])],
  ["a share has no place", () => shamir.combine([fromHex("0101"), fromHex("0042")])],
  ["a share is too short", () => shamir.combine([fromHex("010101"), fromHex("0242")])],
])("refused: %s", (reason, use) => {
  expect(use).toThrow(reason);
});
