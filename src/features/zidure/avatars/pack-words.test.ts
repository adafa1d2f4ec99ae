/*
 * Runs searchPack on the real pack; `hot` also finds the camera, because `photo` is among its
 * words.
 */
import { expect, test } from "vitest";
import { AvatarPack } from "#records/zidure/avatar-pack.ts";
import { searchPack } from "./pack-words.ts";

test.each([
  ["sea", ["fish", "wave", "anchor"]],
  [" CUP ", ["trophy", "coffee", "tea"]],
  ["fish sea", ["fish"]],
  ["hot", ["hot", "camera"]],
  ["xyz", []],
  ["  ", AvatarPack.glyphs],
])("%o finds its faces", (query, found) => expect(searchPack(query)).toEqual(found));
