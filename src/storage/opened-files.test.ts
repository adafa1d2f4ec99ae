/*
 * Checks which files `OpenedFiles` drops at its default limits of 24 files and 48 MiB.
 */
import { expect, test } from "vitest";
import { OpenedFiles } from "./opened-files.ts";

const size = (mebibytes: number) => new Uint8Array(mebibytes << 20);

test("the files that were used last are kept, up to a number and a size", () => {
  const files = new OpenedFiles();
  // Reading counts as use, so this also reorders the files it finds.
  const kept = (names: string[]) => names.filter((name) => files.get(name, "key"));
  const names = Array.from({ length: 25 }, (_, index) => `${index}`);
  for (const name of names.slice(0, 24)) files.put(name, "key", size(0));
  files.get("0", "key");
  files.put("24", "key", size(0));
  expect(kept(names)).toEqual(names.filter((name) => name !== "1"));

  files.clear();
  files.put("a", "key", size(30));
  // Takes the place of the 30, so 20 + 28 is exactly 48 and both stay.
  files.put("a", "key", size(20));
  files.put("b", "key", size(28));
  files.put("huge", "key", size(49));
  expect(kept(["a", "b", "huge"])).toEqual(["a", "b"]);
  // Makes 49, so "a" goes: the check above read it before "b".
  files.put("c", "key", size(1));
  expect(kept(["a", "b", "c"])).toEqual(["b", "c"]);
  expect(files.get("b", "another key")).toBeUndefined();
});
