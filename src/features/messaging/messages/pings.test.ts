/*
 * Stores reminders as raw records, restarts the phone so that they are loaded, and checks the list
 * then and the store after a deletion.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";

test("a reminder is kept as it was written, and gone once it is deleted", async () => {
  const [phone] = await phones(1);
  const whole = { id: "p2", n: "Call", a: "", at: 2000, c: 1000, cid: "c1", wid: "w1", d: true };
  const stored = [{ id: "p1", at: 1, cid: "c1" }, { id: "p3", at: 1 }, whole];
  await phone.app.secureStore.pings.save(stored);
  await phone.restart();
  const { pings, secureStore } = phone.app;
  const [first] = pings.pings;
  expect(pings.pings.map(({ id, createdAt, done }) => [id, createdAt, done])).toEqual([
    ["p1", 1, false],
    ["p2", 1000, true],
  ]);
  // The second round finds nothing left to remove and must leave the same store behind.
  for (let time = 0; time < 2; time++) if (first) await pings.deletePing(first);
  expect(await secureStore.pings.read()).toEqual([whole]);
});
