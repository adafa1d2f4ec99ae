/*
 * Runs devices against a test relay on a simulated clock and checks when one that returns believes
 * that it has missed something. The tests let it connect first, so that `Absence` has a time to
 * measure from, then move the clock or restart the relay with a `put-back.json` in its folder, and
 * look at flags, losses or a friend's log.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { days, minutes, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";
import { startRelay } from "#test/relay.ts";

test.each([
  ["was on all the time", 0],
  ["has a clock that was set months ahead", 90],
])("a computer that %s doesn't pass for one that was away for long", async (_, lead) => {
  const [a] = await phones(1, { registered: true });
  const desktop = await a.another();
  for (let week = 0; week < 6; week++) {
    // Further down, 40 days in one piece are too long. These 42 aren't, because the two minutes
    // after each jump let `#lastIn` move on, which leaves gaps of about 7 days.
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

test.each([
  ["by a clock that was a year ahead", () => days(365)],
  ["and names another time at each connection", (start: number) => minutes(start)],
])("a relay that was put back %s doesn't have friends asked each time", async (_, aheadAt) => {
  const { a, b } = await friends();
  await a.clock.skip(minutes(5));
  const { board, url } = a.relay;
  const options = { port: Number(new URL(url).port), folder: board.folder, clock: a.clock };
  let { relay } = a as { relay: Awaited<ReturnType<typeof startRelay>> };
  const putBackAt = a.clock.now();
  const before = b.log.length;
  for (let start = 1; start <= 4; start++) {
    await relay.stop();
    // The first row names the same time at each start, so once saved it no longer differs. The
    // second names 1, 2, 3 and 4 minutes after `putBackAt`; there `#asked` holds further questions
    // back, for its day outlasts these 20 minutes.
    const note = { copy: "2026-12-24_033000", at: putBackAt + aheadAt(start) };
    writeFileSync(join(options.folder, "put-back.json"), JSON.stringify(note));
    relay = await startRelay(options);
    await a.clock.skip(minutes(5));
  }
  expect(b.log.slice(before).filter((line) => line.includes("rekey_ping_recv"))).toHaveLength(1);
});

test("a relay that was put back long ago, and says so only since it was updated, has nobody look for what is missing", async () => {
  const [a] = await phones(1, { registered: true });
  const desktop = await a.another();
  const { board, url } = a.relay;
  const note = { copy: "2026-12-24_033000", at: a.clock.now() };
  for (let time = 0; time < 2; time++) {
    await a.clock.jump(days(4));
    await a.clock.skip(minutes(2));
  }
  await a.relay.stop();
  // The time named now differs from the stored 0, but `#lastIn` is about 8 days past it, so it
  // lies before `#lastIn - day` and doesn't count.
  writeFileSync(join(board.folder, "put-back.json"), JSON.stringify(note));
  await startRelay({ port: Number(new URL(url).port), folder: board.folder, clock: a.clock });
  await a.clock.skip(minutes(5));
  expect(desktop.app.losses.has("missed_chats")).toBe(false);
});

test("a computer that is updated as it returns counts as away, although the version of then kept the time under another name", async () => {
  const [a] = await phones(1, { registered: true });
  await a.clock.skip(minutes(1));
  const { bookMetAt, lastIn } = a.app.secureStore;
  // If the time weren't found under this name, `#lastIn` would load as 0, which means never in,
  // and the 40 days would go unnoticed.
  await bookMetAt.save(await lastIn.read());
  await lastIn.remove();
  await a.stop();
  await a.clock.jump(days(40));
  await a.start();
  expect(a.app.absence.wasTooLong).toBe(true);
});

test("what was told during two absences counts, although the line broke in between before all of it had come", async () => {
  const { a, b } = await friends();
  const desktop = await a.another();
  await a.clock.skip(minutes(2));
  await desktop.stop();
  await a.app.blocks.setBlocked(idOf(b), true);
  await a.clock.skip(minutes(1));
  await a.clock.jump(days(20));
  const release = a.relay.test.hold(idOf(a));
  await desktop.start();
  // This ends before the 15 seconds after which the time is noted, so the second absence is
  // measured from the start of the first: 20 + 14 days instead of 14.
  await a.clock.skip(seconds(5));
  await desktop.stop();
  await release();
  await a.clock.jump(days(14));
  await a.clock.skip(minutes(90));
  await desktop.start();
  await a.clock.skip(minutes(5));
  expect(desktop.app.blocks.isBlocked(idOf(b))).toBe(true);
});
