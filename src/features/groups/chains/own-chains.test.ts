import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { chainedTrio, sayIn, textsAt } from "#test/groups.ts";
import { copyOfFolder } from "#test/older-copies.ts";

test("what is written after the data folder was set back arrives, once", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const putBack = await copyOfFolder(a);
  for (const text of ["1", "2", "3"]) await sayIn(a, gid, text);
  await putBack();
  await a.clock.jump(seconds(1));
  await a.start();
  for (const text of ["4", "5"]) await sayIn(a, gid, text);
  await a.clock.skip(minutes(1));
  expect(await textsAt(b, gid)).toEqual(["1", "2", "3", "4", "5"]);
  // Both lack the new chain of `a`. In a large group, everybody would else have to answer everybody.
  const asked = [b, c].flatMap(({ log }) => log.filter((line) => line.includes("gk_ask")));
  expect(asked.filter((line) => !line.includes('"to":1'))).toEqual([]);
});
