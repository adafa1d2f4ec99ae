/*
 * Runs NodeTasks against a clock that the test moves, so hours pass without waiting. Each test
 * opens the tasks on a fresh folder, gives them a handler through attend, and then compares what
 * the handler and the log collected, order included.
 */
import { expect, test } from "vitest";
import { hours, minutes, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { NodeFiles } from "./files/files.ts";
import { NodeTasks } from "./tasks.ts";

test("tasks run one at a time, go on after a failure, and outlive a restart", async () => {
  const clock = new TestClock();
  const files = new NodeFiles(await emptyFolder());
  await files.prepare();
  const ran: string[] = [];
  let trouble = true;
  const run = async ({ name }: { name: string }) => {
    ran.push(`${name}…`);
    await clock.sleep(minutes(1));
    // Only the first run fails, so one task shows both the retry and the usual repeat.
    if (name === "hourly" && trouble) {
      trouble = false;
      throw new Error("no network");
    }
    ran.push(name);
  };

  const log: string[] = [];
  const open = () => NodeTasks.open(files, clock, (_, event) => log.push(event));
  const tasks = await open();
  await tasks.attend(run);
  await tasks.schedule({ name: "hourly", slot: "", at: clock.now(), every: hours(1) });
  await tasks.schedule({ name: "once", slot: "", at: clock.now() });
  await clock.skip(minutes(30));
  // Both are due at once but share a queue, so "once" starts when "hourly" has failed at minute 1.
  // The retry waits the shorter of an hour and 15 minutes: it starts at minute 16 and ends at 17.
  expect(ran).toEqual(["hourly…", "once…", "once", "hourly…", "hourly"]);
  expect(log).toEqual(["task"]);

  ran.length = 0;
  await clock.jump(hours(10));
  // The handler sleeps a minute, which must pass before a run shows its end.
  await clock.skip(minutes(1));
  expect(ran, "a night asleep makes up for itself once").toEqual(["hourly…", "hourly"]);

  await tasks.schedule({ name: "later", slot: "", at: clock.now() + hours(3) });
  await tasks.stop();
  ran.length = 0;
  await clock.skip(hours(8));
  expect(ran).toEqual([]);
  // This instance knows the tasks only from the stored list, and both fell due while nobody
  // attended.
  const again = await open();
  await again.attend(run);
  await clock.skip(minutes(30));
  expect(ran).toEqual(["hourly…", "hourly", "later…", "later"]);
});

test("a task that was set while the clock was ahead comes in its time once it is right", async () => {
  const clock = new TestClock();
  const files = new NodeFiles(await emptyFolder());
  await files.prepare();
  const ran: string[] = [];
  const tasks = await NodeTasks.open(files, clock, () => {});
  await tasks.attend(async ({ name }) => void ran.push(name));
  const task = () => ({ name: "hourly", slot: "", at: clock.now() + hours(1), every: hours(1) });
  await clock.jump(hours(700));
  await tasks.schedule(task());
  await clock.jump(-hours(700));
  // The kept time is 701 hours away. keepExisting accepts at most 2 here, the new time plus one
  // interval, so the task is set anew.
  await tasks.schedule(task(), { keepExisting: true });
  await clock.skip(minutes(61));
  expect(ran).toEqual(["hourly"]);
});

test("a reminder doesn't wait for a backup that takes hours", async () => {
  const clock = new TestClock();
  const files = new NodeFiles(await emptyFolder());
  await files.prepare();
  const ran: string[] = [];
  const tasks = await NodeTasks.open(files, clock, () => {});
  await tasks.attend(async ({ name }) => {
    if (name === "backup") await clock.sleep(hours(3));
    ran.push(name);
  });
  await tasks.schedule({ name: "backup", slot: "", at: clock.now() });
  // Being brief, it gets another queue than the backup, which holds its own until hour 3.
  await tasks.schedule({ name: "reminder", slot: "", at: clock.now() + hours(1), isBrief: true });
  await clock.skip(hours(2));
  expect(ran).toEqual(["reminder"]);
});

// The last two are valid JSON, but {} has no map, and nameOf can't take null apart.
test.each(["", "{}", "[null]"])(
  "a list of tasks that reads %j is logged, and doesn't stop the start",
  async (text) => {
    const files = new NodeFiles(await emptyFolder());
    await files.prepare();
    await files.write(`${files.support}/tasks.json`, new TextEncoder().encode(text));
    const clock = new TestClock();
    const seen: string[] = [];
    const tasks = await NodeTasks.open(files, clock, (_, event) => seen.push(event));
    await tasks.attend(async ({ name }) => void seen.push(name));
    await tasks.schedule({ name: "new", slot: "", at: clock.now() });
    await clock.skip(minutes(1));
    await tasks.stop();
    expect(seen).toEqual(["tasks_unreadable", "new"]);
  },
);
