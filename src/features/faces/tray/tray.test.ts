/*
 * Checks how reactions are split into words, ranked and filtered by kind, on one pack that has
 * passed through parseMmPack as a real manifest would.
 */
import { expect, test } from "vitest";
import { parseMmPack } from "../packs/mm-pack.ts";
import { searchPacks, searchTokens } from "./mm-index.ts";

test("reactions are found by their words, the best match first", () => {
  const tagged = { one: ["cats", "happy"], two: ["happy", "cat"], three: ["happy"], four: ["can't stop"] };
  const templates = Object.entries(tagged).map(([id, tags]) => ({
    id,
    tags,
    kind: "sticker",
    character: "ann",
    file: "a.webp",
    n: 1,
    fps: 0,
    w: 64,
    h: 64,
    track: [[1, 1, 1, 1, 0]],
  }));
  const manifest = { v: 2, kind: "doridezede", id: "p", name: "P", templates };
  const characters = [{ id: "ann", name: "Ann", face: "ann.webp" }];
  const pack = parseMmPack(JSON.stringify({ ...manifest, characters }), async () => new Uint8Array());
  const found = (query: string) => searchPacks([pack], query, "sticker").map(({ template }) => template.id);
  expect(searchTokens("Don't stop!")).toEqual(["dont", "stop"]);
  // For "happy cat", "two" scores 3 for its first tag and 2 for another, so 5. "one" scores 2 for
  // "happy" and 1 because "cats" starts with "cat", so 3. "three" lacks "cat" and drops out.
  expect([found("happy cat"), found("Can't"), found(""), found("happy dog")]).toEqual([
    ["two", "one"],
    ["four"],
    ["one", "two", "three", "four"],
    [],
  ]);
  expect(searchPacks([pack], "", "loop")).toEqual([]);
});
