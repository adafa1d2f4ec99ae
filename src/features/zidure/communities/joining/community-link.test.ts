/*
 * Checks which texts lead into a community: a link, also amid other words, or a bare code, but not
 * plain words.
 */
import { expect, test } from "vitest";
import { communityLink } from "./community-link.ts";

test.each([
  ["velmura-community:MZCzTc8Qkv5ynZos", "MZCzTc8Qkv5ynZos"],
  ["Find :::sea in Zidure on Velmura velmura-community:HXEY-BQRT-DAAD", "HXEY-BQRT-DAAD"],
  ["HXEY-BQRT-DAAD", "HXEY-BQRT-DAAD"],
  ["hx4y bqrt d64d", "hx4y bqrt d64d"],
  ["market trends", undefined],
  ["velmura", undefined],
])("%s leads into a community by %s", (text, invite) => {
  expect(communityLink.inviteIn(text)).toBe(invite);
});
