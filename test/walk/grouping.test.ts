/*
 * Takes one group through several crossings per seed and expects no faults after each. The stories
 * so far go into the failure message, and the device logs are written when a test fails.
 */
import { expect, test } from "vitest";
import { minutes } from "../clock.ts";
import { Admins } from "./grouping.ts";
import { keepLogs, seeds } from "./seeds.ts";

/**
 * The crossings of a seed share one world, so each starts from the group the last one left.
 */
const crossings = 6;

test.for(seeds("11-12"))(
  "whoever changes a group at once, all agree again, and nobody is in it against what was decided: seed %i",
  { timeout: minutes(10) },
  async (seed, { onTestFailed }) => {
    const admins = await Admins.begin(seed);
    onTestFailed(() => keepLogs(`grouping-${seed}`, admins.devices));
    const stories: string[] = [];
    for (let count = 0; count < crossings; count++) {
      const { faults, story } = await admins.cross();
      stories.push(story);
      expect(faults, `seed ${seed}, after\n${stories.join("\n")}\n`).toEqual([]);
    }
  },
);
