/*
 * Checks the pure parts of a work account: the cap on message timers, the stored form of a
 * membership, and the sentences that tell an admin about rules and people. Plain values go
 * straight into these functions, with no app, store or connection behind them. The current time is
 * passed in as a number wherever decoding needs it.
 */
import { expect, test } from "vitest";
import { b64u } from "#crypto/primitives/encoding.ts";
import { x25519Pair } from "#crypto/primitives/primitives.ts";
import { bea } from "#test/orgs.ts";
import { Lang } from "#ui/language/lang.ts";
import { decodeMembership, encodeMembership, newMembership } from "./records/membership.ts";
import { capped, longestTimerOf, type OrgRules } from "./records/rules.ts";
import { personFacts, rulesLine, whichOne } from "./screen/texts.ts";

const day = 86_400;

test("a timer that is off or too long becomes the longest that the organisation allows", () => {
  const cases = [
    [0, day, day],
    [3600, day, 3600],
    [7 * day, day, day],
    [0, 0, 0],
    [7 * day, 0, 7 * day],
  ] as const;
  // With a rule of one day, 0 counts as too long and becomes 86400, while 3600 stays. A rule of 0
  // sets no limit, so seven days pass unchanged.
  for (const [chosen, rule, timer] of cases)
    expect([chosen, rule, capped(chosen, longestTimerOf({ disappear_s: rule }))]).toEqual([
      chosen,
      rule,
      timer,
    ]);
});

test("a stored membership is read back, and one that is damaged is none", () => {
  const dirKey = new Uint8Array(32).fill(7);
  const joined = { id: "o", name: "Acme", sector: "media", role: "admin", dirKey };
  // Peers and escrowed are written only when they differ from the defaults, so both are set here.
  // The stored time 5 must win over the 9 given when reading.
  const membership = { ...newMembership(joined, 5), rules: { backup: "own" }, peers: ["a"], escrowed: true };
  expect(decodeMembership(encodeMembership(membership), 9)).toEqual(membership);

  const stored = { id: "o", name: "Acme", sector: "media", role: "admin", dk: b64u(dirKey) };
  const read = (more: object) => decodeMembership(JSON.stringify({ ...stored, ...more }), 9);
  expect(read({})).toEqual(newMembership(joined, 9));
  // Optional fields are repaired one by one: peers that aren't text are dropped, 3.7 days become
  // 3, and a list can't serve as rules.
  expect(read({ peers: [1, "a", {}], lease: 3.7, rules: [] })).toMatchObject({
    peers: ["a"],
    leaseDays: 3,
    rules: undefined,
  });
  // The key and the name are required, so either one being unreadable voids the whole record.
  expect(read({ dk: "not base64!" })).toBeUndefined();
  expect(read({ name: 3 })).toBeUndefined();
});

test("what an admin signs is said as it is", () => {
  const lang = new Lang();
  const said = (rules: OrgRules) => rulesLine(rules, lang, "computer").split(" · ").slice(0, 1).join();
  const cases = { 0: "stay", 3600: "disappear after 1 hour", 43200: "disappear after 1 day" };
  for (const [seconds, text] of Object.entries(cases))
    expect(said({ disappear_s: Number(seconds) })).toBe(`Messages ${text}`);
  // An archive needs the backup mode "own", so the line says nothing of it here.
  expect(
    rulesLine({ backup: "velmura_cloud", region: "eu", archive: true, lease_days: 3 }, lang, "phone"),
  ).toBe(
    "Messages stay · Forwarding allowed · A phone away for 3 days is wiped · Backups to Velmura Cloud in Europe",
  );
});

test("an admin can tell somebody who came back without their words from who they were", () => {
  const lang = new Lang();
  // Months count from 0 in Date, hence 9 becomes 8 for September.
  const since = (month: number, handle?: string) => ({
    ...bea(`mark ${month}`, x25519Pair()),
    handle,
    joinedAt: new Date(2026, month - 1, 5).getTime(),
  });
  const before = since(3, "bea");
  const now = since(9, "bea_two");
  const told = (people: (typeof now)[]) =>
    [whichOne(now, people, lang), personFacts(now, people, lang)].map((words) => words && lang.say(words));
  expect(told([now])).toEqual(["They have been in the organisation since 5 Sep 2026.", ":bea_two"]);
  expect(told([before, now])).toEqual([
    "Somebody else has the same name. This is :bea_two, who has been in the organisation since 5 Sep 2026.",
    ":bea_two · Since 5 Sep 2026",
  ]);
});
