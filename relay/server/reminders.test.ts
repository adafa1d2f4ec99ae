/*
 * Starts a relay on a clock that the test moves and counts what reaches the mocked `remind`, first
 * for refused sign-ups and then for a disk short of room.
 */
import { expect, test, vi } from "vitest";
import { hours, minutes, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { startRelay } from "#test/relay.ts";

test("whoever runs the relay is told at once and once a day that it is closed to somebody, or its disk nearly full", async () => {
  const clock = new TestClock();
  const remind = vi.fn();
  const relay = await startRelay({ clock, folder: await emptyFolder(), limits: { accounts: 0 }, remind });
  const stranger = new PlainDevice(relay.url);
  const tryToJoin = () => stranger.call("POST /api/register", stranger.bundle());
  // With room for 0 accounts both tries are refused, yet the same text within a day is said only
  // once.
  for (let tries = 0; tries < 2; tries++) expect((await tryToJoin()).status).toBe(403);
  expect(remind.mock.calls).toEqual([[expect.stringContaining("--accounts 0 takes nobody new")]]);
  // A full day is enough, since the text is repeated from exactly 24 hours on; the next refusal
  // brings it up again.
  await clock.jump(hours(24));
  await tryToJoin();
  expect(remind).toHaveBeenCalledTimes(2);

  // Counting starts anew here, so the numbers below are about the disk alone.
  remind.mockClear();
  // No disk has this much free, so room counts as short from the next look on.
  relay.limits.filesSpareBytes = Number.MAX_SAFE_INTEGER;
  await clock.skip(hours(23));
  expect(remind.mock.calls).toEqual([[expect.stringMatching(/Little room is left.*no photos/)]]);
  // 23 and 2 hours make 25, so the day since the first reminder has passed once.
  await clock.skip(hours(2));
  expect(remind).toHaveBeenCalledTimes(2);
  // Once there is room again the reminder is forgotten, so the next shortage is told at once,
  // minutes later, without waiting for a day to pass.
  relay.limits.filesSpareBytes = 0;
  await clock.skip(minutes(10));
  relay.limits.filesSpareBytes = Number.MAX_SAFE_INTEGER;
  await clock.skip(minutes(10));
  expect(remind).toHaveBeenCalledTimes(3);
});
