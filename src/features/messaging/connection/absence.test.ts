import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { phones } from "#test/phone.ts";

const days = (count: number) => hours(24 * count);

test.each([
  ["was on all the time", 0],
  ["has a clock that was set months ahead", 90],
])("a computer that %s doesn't pass for one that was away for long", async (_, lead) => {
  const [a] = await phones(1, { registered: true });
  const desktop = await a.another();
  for (let week = 0; week < 6; week++) {
    await a.clock.jump(days(7));
    await a.clock.skip(minutes(2));
  }
  await desktop.stop();
  desktop.clockLead = days(lead);
  await desktop.start();
  await a.clock.skip(minutes(2));
  expect(desktop.app.absence.wasTooLong).toBe(false);
  expect(desktop.app.losses.has("missed_chats")).toBe(false);
});
