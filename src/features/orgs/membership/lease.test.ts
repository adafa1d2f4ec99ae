import { expect, test } from "vitest";
import { days } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { lastInWithOthers, leaseEnd } from "./lease.ts";

test.each([
  ["no other account", 0, 14, 14, 0],
  ["others on another day each week", 20, 14, 35, 0],
  ["others that were there before this one", -5, 14, 14, 0],
  ["others each day, for months", 200, 14, 90, 0],
  ["a lease of a year", 200, 365, 365, 0],
  ["a clock that is a year ahead", 20, 14, 400, 365],
])("with %s, the lease ends when it should", (_, lastIn, leaseDays, end, lead) => {
  const seen = days(1000);
  const others = { at: lastIn === 0 ? 0 : seen + days(lastIn), lead: days(lead) };
  expect((leaseEnd({ leaseDays, seen }, others) - seen) / days(1)).toBe(end);
});

test.each([
  ["today's version", "lastIn"],
  ["an earlier one", "bookMetAt"],
] as const)(
  "only other accounts of the same relay keep the computer in touch, by the clock that it had then: noted by %s",
  async (_, name) => {
    const [{ app, program }] = await phones(1, { registered: true });
    const relay = (await app.secureStore.relayUrl.read()) ?? "";
    const others = [
      { slot: "before", url: relay, at: 5000, lead: 9000 },
      { slot: "last", url: `${relay}/`, at: 7000, lead: 300 },
      { slot: "elsewhere", url: "https://other.example", at: 8000, lead: 0 },
    ];
    for (const { at, lead, slot, url } of others) {
      await program.accountSlots.remember({ slot });
      const store = program.secureStoreOf(slot);
      await store.relayUrl.save(url);
      await store[name].save(at);
      await store.clockLead.save(lead);
    }
    await app.secureStore.lastIn.save(9000);
    expect(await lastInWithOthers(app)).toEqual({ at: 7000, lead: 300 });
  },
);
