/*
 * Runs four jobs that all end in failure through a lane of one, and notes after each step which
 * are under way.
 */
import { setImmediate as turn } from "node:timers/promises";
import { expect, test } from "vitest";
import { Lane } from "./lane.ts";

test("work waits its turn, also after a failure, and what is hurried neither waits nor widens the lane", async () => {
  const lane = new Lane(1);
  const hurry = new AbortController();
  const running = new Map<string, () => void>();
  for (const name of ["a", "b", "c", "d"]) {
    const work = () => new Promise((_, reject) => running.set(name, reject));
    lane.run(work, ...(name === "d" ? [hurry.signal] : [])).catch(() => running.delete(name));
  }
  const seen: string[] = [];
  for (const step of [
    () => {},
    () => hurry.abort(),
    ...["a", "d", "b"].map((name) => () => running.get(name)?.()),
  ]) {
    step();
    await turn();
    seen.push([...running.keys()].join(""));
  }
  // The abort starts d beside a. When a ends, d still fills the lane, so b waits until d is done
  // too.
  expect(seen).toEqual(["a", "ad", "d", "b", "c"]);
});
