/*
 * Puts simulated phones in front of a test relay to see how a device copes when a wrong clock, a
 * refusal or a long absence stands between it and a device record that counts. Time passes only as
 * the tests skip or jump the clock, and the outcome is read from `deviceRecordKnown` and the state
 * of the connection.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, say } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { linkedTo } from "#test/linked.ts";
import { phones } from "#test/phone.ts";

test.each([48, -48, 24 * 30, -24 * 30])(
  "whoever signs up with a clock that is %d hours off gets messages, and is heard",
  async (off) => {
    const [friend] = await phones(1, { registered: true });
    const newcomer = await friend.beside({ clockLead: hours(off) });
    await newcomer.register();
    await friend.clock.skip(minutes(1));
    await friend.app.contacts.addContact("", "", idOf(newcomer));
    await newcomer.app.contacts.addContact("", "", idOf(friend));
    await say(friend, newcomer, "hello");
    await say(newcomer, friend, "hello yourself");
    await friend.clock.skip(minutes(1));
    // Own messages become an empty list and vanish in `flatMap`, so each side shows only what
    // reached it from the other.
    const texts = [chatOf(newcomer, friend), chatOf(friend, newcomer)].map(({ messages }) =>
      messages.flatMap(({ mine, text }) => (mine ? [] : text)),
    );
    expect(texts).toEqual([["hello"], ["hello yourself"]]);
    expect(newcomer.app.devices.deviceRecordKnown).toBe(true);
  },
);

test.each([
  [403, "device_auth_required"],
  [409, "device_cap"],
])("a device whose record is refused with %d says so, and tries again", async (status, error) => {
  const [a] = await phones(1, { registered: true });
  const { connection, devices } = a.app;
  // Refuses once only, so the retry within the next minute meets the relay's ordinary answer.
  a.relay.test.answer("/api/devices", status, { error }, { times: 1 });
  await devices.registerAgain();
  expect([devices.deviceRecordKnown, connection.relayStatus]).toEqual([false, "error"]);
  await a.clock.skip(minutes(1));
  expect([devices.deviceRecordKnown, connection.relayStatus]).toEqual([true, "registered"]);
});

test("a linked computer that was off for nine weeks says how it is linked again, and is once that is done", async () => {
  const [a] = await phones(1, { registered: true });
  const linked = await linkedTo(a);
  // Both are off during the jump of 63 * 24 = 1512 hours. The linked one then starts alone, and
  // shows its error before the phone that can help is back.
  for (const phone of [a, linked]) await phone.stop();
  await a.clock.jump(hours(63 * 24));
  await linked.start();
  await a.clock.skip(minutes(1));
  expect(linked.app.connection.relayErrorText).toContain("Open Velmura on a device that keeps your 12 words");
  await a.start();
  await a.clock.skip(minutes(2));
  expect([linked.app.connection.relayStatus, linked.app.devices.deviceRecordKnown]).toEqual([
    "registered",
    true,
  ]);
});
