import { cp, rm } from "node:fs/promises";
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { chainedTrio, sayIn, textsAt } from "#test/groups.ts";

test("what is written after the data folder was set back arrives, once", async () => {
  const { a, b, gid } = await chainedTrio();
  await a.stop();
  const before = await emptyFolder();
  await cp(a.folder, before, { recursive: true });
  await a.start();
  for (const text of ["1", "2", "3"]) await sayIn(a, gid, text);
  await a.stop();
  await rm(a.folder, { recursive: true });
  await cp(before, a.folder, { recursive: true });
  await a.clock.jump(minutes(60));
  await a.start();
  for (const text of ["4", "5"]) await sayIn(a, gid, text);
  await a.clock.skip(minutes(12));
  expect(await textsAt(b, gid)).toEqual(["1", "2", "3", "4", "5"]);
});
