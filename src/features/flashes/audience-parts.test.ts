/*
 * Checks that audience choices made apart on two devices merge into one that respects both, and
 * that choices made one after another replace each other. Audiences are written as short texts,
 * which read turns into the real shape, and after gives just the parts that a choice changes.
 */
import { expect, test } from "vitest";
import type { FlashAudience, FlashAudienceMode } from "#records/zidure/flash-audience.ts";
import { type AudiencePart, audienceOf, changedParts } from "./audience-parts.ts";

/**
 * "off hideOnly ann" becomes on: false, mode "hideOnly" and picks ["a:ann"]. The colon matters, as
 * only keys that have one count as chats.
 */
function read(text: string): FlashAudience {
  const [mode, ...names] = text.replace("off ", "").split(" ");
  const picks = names.map((name) => `a:${name}`);
  return { on: !text.startsWith("off "), mode: mode as FlashAudienceMode, picks };
}

function after(parts: ReadonlyMap<string, AudiencePart>, text: string, list: string) {
  return changedParts(read(text), parts, list);
}

test.each([
  ["everyone", "hideOnly ann", "hideOnly ben", "hideOnly ann ben"],
  ["hideOnly ann", "hideOnly ann ben", "hideOnly cem", "hideOnly ben cem"],
  ["hideOnly ann", "hideOnly ann ben", "everyone", "hideOnly ben"],
  ["hideOnly ann", "everyone", "hideOnly ann ben", "hideOnly ben"],
  ["hideOnly ann", "showOnly ben", "hideOnly ann cem", "showOnly ben"],
  ["hideOnly ann", "showOnly ben cem", "hideOnly ann cem", "showOnly ben"],
  ["hideOnly ann", "noOne", "everyone", "noOne"],
  ["everyone", "showOnly ann", "showOnly ben", "showOnly ben"],
  ["showOnly ann", "showOnly ann ben", "showOnly ann cem", "showOnly ann ben cem"],
  ["showOnly ann", "noOne", "showOnly ann ben", "noOne"],
  ["showOnly ann ben", "everyone", "showOnly ann", "hideOnly ben"],
  ["showOnly ann ben", "showOnly ann", "everyone", "hideOnly ben"],
  ["everyone", "off everyone", "hideOnly ann", "off hideOnly ann"],
])("from %s, %s on one device and then %s on another make %s", (start, first, second, both) => {
  const parts = new Map(after(new Map(), start, "first list"));
  // Both choices start from the same parts, as if neither device knew of the other. Where they
  // change the same key, the second one wins.
  const merged = new Map([
    ...parts,
    ...after(parts, first, "second list"),
    ...after(parts, second, "third list"),
  ]);
  const { mode, on, picks } = audienceOf(merged);
  expect({ mode, on, picks: picks.toSorted() }).toEqual(read(both));
});

test("whoever was hidden from is let in again by the next choice for everyone", () => {
  const parts = new Map<string, AudiencePart>();
  // Ann and ben end up hidden from along the way, and "everyone" has to set both back to null.
  for (const choice of ["hideOnly ann ben", "showOnly ann cem", "showOnly cem", "noOne", "everyone"]) {
    for (const [key, part] of after(parts, choice, choice)) parts.set(key, part);
    expect(audienceOf(parts)).toEqual(read(choice));
  }
});
