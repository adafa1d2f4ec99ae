/*
 * Writes a link with both marks set and reads it back, then tries texts that must give nothing.
 */
import { expect, test } from "vitest";
import { VelmuraPostLink } from "./post-link.ts";

/**
 * Sixteen characters are the fewest an id may have, so `slice(1)` below leaves one too short.
 */
const echoId = "e".repeat(16);
const postId = "p_-".repeat(10);
const ids = `e=${echoId}&p=${postId}`;

test("a link reads back as it was written, and in the application's own form", () => {
  const link = { echoId, postId, video: true, community: true };
  const written = VelmuraPostLink.toWebUri(link, "web.example");
  expect(written).toBe(`https://web.example/p?${ids}&k=v&c=1`);
  for (const text of [` ${written} `, `velmura://post/any?c=1&k=v&${ids}`])
    expect(VelmuraPostLink.tryParse(text, "web.example")).toEqual(link);
});

// The full stop after the ids becomes part of "p", where `idForm` refuses it.
test.each([
  `https://web.example/p/?${ids}`,
  `https://web.example.org/p?${ids}`,
  `http://web.example/p?${ids}`,
  `https://web.example/p?e=${echoId.slice(1)}&p=${postId}`,
  `https://web.example/p?${ids}.`,
  "no link",
])("%s names no post", (text) => {
  expect(VelmuraPostLink.tryParse(text, "web.example")).toBeUndefined();
});
