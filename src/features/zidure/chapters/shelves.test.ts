/*
 * Checks which shelf a long post lands on, what its card is called, and how many columns fit. The
 * posts are built from JSON by one helper, with defaults that make a plain chapter, so each case
 * states just what differs.
 */
import { expect, test } from "vitest";
import { WaveCard } from "#records/zidure/public-post.ts";
import { feedKey } from "../feeds/feed-item.ts";
import { layoutFor, shelvesOf, titleOf } from "./shelves.ts";

const taste = {
  notInteresting: new Set<string>(),
  // Looks at the post alone and ignores whose it is.
  isDisliked: (_: string, post: string) => post === "disliked",
};

/**
 * The given fields are spread last and so replace the defaults, such as the form or the time.
 */
function card(id: string, fields: object = {}, echo = "echo-ana") {
  const owner = { id: echo, handle: "ana", kind: "voice", conductor: "key" };
  return WaveCard.fromJson({ id, pn: "key", body: id, form: "chapter", created: 1, echo: owner, ...fields });
}

test("each long post stands on one shelf, once, and nothing that the user doesn't want", () => {
  // Has a voice note as well as a clip. The clip decides, so it belongs on the shelf to watch.
  const film = card("film", { media: ["aud1", "vid1"] });
  const repost = card("again", { ref: { kind: "resound", echo: "echo-ana", id: "film" } }, "echo-bea");
  const { read, watch } = shelvesOf(
    [
      film,
      { ...repost, post: { ...repost.post, refPost: film } },
      card("old", { media: ["aud2"] }),
      card("new", { created: 2, media: ["img1"] }),
      card("old"),
      card("short", { form: "clip" }),
      card("reply", { parent: "old" }),
      card("flash", { kind: "flash" }),
      card("gone", { removed: true }),
      card("disliked"),
    ],
    taste,
  );
  expect(watch.map(({ card, thumb }) => [card.post.id, thumb?.includes("vid1p")])).toEqual([["film", true]]);
  // "new" was created at 2 and so precedes "old" at 1. "old" comes twice, and the first one
  // counts, which is why its audio is kept.
  expect(read.map(({ audio, card }) => [feedKey(card), audio])).toEqual([
    ["p:echo-ana/new", false],
    ["p:echo-ana/old", true],
  ]);
});

test("a card is named by its title, or else by the first words of its text", () => {
  const named = (fields: object) => titleOf(card("one", fields));
  // The line "---" is nothing but marks and is skipped; "## > Words" loses both of its marks.
  expect([named({ title: " A title " }), named({ body: "\n---\n## > Words\nmore" })]).toEqual([
    "A title",
    "Words",
  ]);
});

// 500 less 48 is 452, too narrow for two columns. 908 gives exactly the 860 that three need, and
// 2000 is held at 1120.
test.each([
  [500, 452, 1],
  [908, 860, 3],
  [2000, 1120, 3],
])("in a window of %i, the shelves have room", (available, width, columns) => {
  expect(layoutFor(available)).toEqual({ width, columns });
});
