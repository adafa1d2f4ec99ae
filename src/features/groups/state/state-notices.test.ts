/*
 * Passes three changes made by “ann” through noticesOfChange, and expects exactly one sentence
 * from each.
 */
import { expect, test } from "vitest";
import { newGroup } from "#records/group.ts";
import { noticesOfChange } from "./state-notices.ts";

const both = ["ann", "me"];
const group = (members: string[], admins: string[]) => newGroup("g", "Us", members, admins, 1, "ann");
const alone = group(["ann"], ["ann"]);
const led = group(both, ["ann"]);
const shared = group(both, both);

test.each([
  ["add", alone, led, ":ann added you"],
  ["promote", led, shared, ":ann made you an admin"],
  ["demote", shared, led, ":ann removed you as admin"],
])("what is done to the user reads as a sentence: %s", (op, before, after, notice) => {
  // Has a capital “You” for the user, so the expected small “you” shows that noticesOfChange puts
  // its own word in its place.
  const label = (account: string) => (account === "me" ? "You" : `:${account}`);
  expect(noticesOfChange(op, { before, after, by: "ann", label, me: "me" })).toEqual([notice]);
});
