/*
 * Checks on a registered test phone how long a filed post is kept and which names are refused.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";

async function reader() {
  const [a] = await phones(1, { registered: true });
  return { a, collections: () => a.app.zidure.collections };
}

const card = { id: "one", body: "Words" };

test("a post that leaves one of two collections can be read after a restart, and is gone once it has left both", async () => {
  const { a, collections } = await reader();
  const [first, second] = ["First", "Second"].map((name) => collections().newFocus(name)?.id ?? "");
  for (const id of [first, second]) collections().toggleInFocus(id ?? "", "echo/one", card);
  // Takes the post out of First. The changed card is ignored, as a card is stored only when its
  // post is first filed.
  collections().toggleInFocus(first ?? "", "echo/one", { body: "Changed since" });
  await a.restart();
  expect(collections().all.map(({ name, keys }) => [name, keys])).toEqual([
    ["Second", ["echo/one"]],
    ["First", []],
  ]);
  expect(collections().savedCard("echo/one")?.card).toEqual(card);
  collections().clearFocus(second ?? "");
  expect([collections().saved, collections().inFocus("echo/one")]).toEqual([[], false]);
});

test("names are told apart by more than their capitals", async () => {
  const { collections } = await reader();
  const id = collections().newFocus(" Ideas ")?.id ?? "";
  // Taken once capitals are ignored, empty once trimmed, and 41 long where 40 is the limit: three
  // times undefined, which `toEqual` matches with the holes of `Array(3)`.
  expect(["IDEAS", " ", "a".repeat(41)].map((name) => collections().newFocus(name))).toEqual(Array(3));
  const other = collections().newFocus("a".repeat(40))?.id ?? "";
  // A collection's own name doesn't count as taken, so its capitals can change.
  expect([collections().renameFocus(id, "ideas"), collections().renameFocus(other, "Ideas")]).toEqual([
    true,
    false,
  ]);
  expect(other).not.toBe(id);
});
