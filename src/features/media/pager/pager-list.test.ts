/*
 * Checks which messages the pager takes up, and which one is in sight after another leaves.
 */
import { expect, test } from "vitest";
import { type Message, newMessage } from "#records/message.ts";
import { isPagerMedia, listAt, without } from "./pager-list.ts";

const photo = (id: string, more: Partial<Message> = {}) =>
  newMessage(id, false, "", 0, { mediaKind: "image", ...more });

test("the pager lists no sticker, file, view-once or deleted item", () => {
  const all = [
    photo("photo", { contentType: "image/webp" }),
    photo("video", { mediaKind: "video" }),
    photo("sticker", { contentType: "IMAGE/WEBP", mediaName: "Sticker.webp" }),
    photo("file", { mediaKind: "file" }),
    photo("once", { viewOnce: true }),
    photo("deleted", { deleted: true }),
  ];
  expect(all.filter(isPagerMedia).map(({ id }) => id)).toEqual(["photo", "video"]);
});

// Opened at 1, when item 0 leaves, the index drops to 0 and b stays in sight. Indexes of 9 and -1
// are first clamped to 2 and 0; when c leaves at 2, b is the last one left.
test.each([
  [1, 0, "b"],
  [1, 1, "c"],
  [1, 2, "b"],
  [9, 2, "b"],
  [-1, 2, "a"],
])("opened at %i, when item %i leaves, %s is in sight", (index, leaving, shown) => {
  const items = ["a", "b", "c"].map((id) => photo(id));
  const left = without(listAt(items, index), items[leaving] as Message);
  expect(left.items[left.index]?.id).toBe(shown);
});
