/*
 * Runs the window's lifecycle on test phones, with a hand-made `front` object and a clock that is
 * skipped by hand. One test hides the window and brings it back, first unlocked and then with the
 * app lock on; the other counts the redraws at full minutes.
 */
import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";

test("a window that comes back has its link again, but not past the lock", async () => {
  let change = () => {};
  const follow = (told: () => void) => {
    change = told;
    return () => {};
  };
  const front = { inFront: true, visible: true, follow };
  const [phone] = await phones(1, { registered: true, parts: { front } });
  const { clock, log } = phone;
  const comeBack = async () => {
    phone.app.lifecycle.follow();
    Object.assign(front, { inFront: false, visible: false });
    change();
    // Without this cut, a channel that had merely stayed joined would pass the check below too.
    phone.app.connection.disconnect();
    await clock.skip(minutes(2));
    Object.assign(front, { inFront: true, visible: true });
    change();
    await clock.skip(seconds(1));
  };

  await comeBack();
  expect(phone.app.connection.channelJoined).toBe(true);
  expect(log.join("\n")).toContain('resumed  {"after_s":120,"was":"paused"}');

  await phone.app.secureStore.appLock.save(true);
  await phone.restart();
  await comeBack();
  expect(phone.app.relayChannel).toBeUndefined();
});

test("a window in which nothing happens is drawn anew as each minute begins, and so at midnight", async () => {
  const [{ app, clock }] = await phones(1);
  await clock.skip(seconds(17));
  const drawn: number[] = [];
  const end = app.lifecycle.follow();
  app.listen(() => drawn.push(app.clock.now() % minutes(1)));
  await clock.skip(minutes(2));
  end();
  await clock.skip(minutes(2));
  // The two minutes after `end()` add nothing, because ending also stops the minute timer.
  expect(drawn).toEqual([0, 0]);
});
