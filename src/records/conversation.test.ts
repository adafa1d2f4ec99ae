/*
 * Reads chat pictures and link cards from JSON, good and bad, and checks the rule that settles a
 * tie between two pictures.
 */
import { expect, test } from "vitest";
import { linkPreviewFromJson } from "./cards/link-preview.ts";
import { beatenBy, chatPictureFromJson } from "./media/chat-picture.ts";

test("of two pictures set at once, both sides keep the same", () => {
  const picture = chatPictureFromJson({ p: "", at: 5 });
  expect(picture).toEqual({ path: "", at: 5, byMe: false, id: "", key: "" });
  expect(chatPictureFromJson({ p: "x", at: 1.5 })).toBeUndefined();
  // Both times are 5, so the ids decide: "a" is greater than "", while an equal id doesn't win.
  expect(picture && [beatenBy(picture, 5, ""), beatenBy(picture, 5, "a")]).toEqual([false, true]);
});

test("a received link card is checked and trimmed", () => {
  expect(linkPreviewFromJson({ u: "javascript:alert(1)", t: "x" })).toBeUndefined();
  const card = linkPreviewFromJson({ u: "https://a.example/x", h: "b.example", d: "x ".repeat(300), i: "?" });
  expect(card).toMatchObject({ host: "a.example", title: "" });
  expect(card?.image).toBeUndefined();
  expect(card?.description).toHaveLength(220);
});
