/*
 * Checks what a report carries and what the board makes of it, from the sender's key to the
 * sentence the user reads. Most cases send texts between test phones, call `sendAbuseReport`
 * through `report`, and then compare both the returned counts and the board's own listing. `total`
 * counts proved items and context together, while `verified` counts just the items whose proof
 * held. One case posts to the board directly, so that it can alter single fields of a proof.
 */
import { readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import type { AbuseReport } from "#net/api/board-api.ts";
import { boardAt } from "#test/board.ts";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { chainedTrio, groupChat, sayIn, writtenAt } from "#test/groups.ts";
import { heard } from "#test/history.ts";
import { type Phone, phones } from "#test/phone.ts";
import { reportDoneText } from "./show-report-sheet.ts";

const idOf = ({ app }: Phone) => app.relayAccountId ?? "";
const report = (by: Phone, about: Phone) => by.app.reports.sendAbuseReport(chatOf(by, about), "Spam or scam");

test("texts have their proof after a restart, after a start offline, and on each of the reader's devices", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  await tablet.app.contacts.addContact("", "", idOf(b));
  // Sent as forwarded, which is why the board lists this one as "verified, passed on" and the
  // later two as plain "verified".
  await b.app.outgoing.sendMessage(chatOf(b, a), "one", { fwdHops: 1 });
  await b.clock.settle();
  // From here on, only the stored key can serve.
  b.relay.test.answer("/api/board/abuse/key", 503);
  await b.restart();
  await say(b, a, "two");
  // With the line cut across the restart, the app starts offline and "three" is written before the
  // relay can be reached. Skipping two minutes after the line is mended gives it time to go out.
  b.wire.cut();
  await b.restart();
  await say(b, a, "three");
  b.wire.mend();
  await b.clock.skip(minutes(2));
  // The tablet is a second device of the same reader, so each of the two must hold all three
  // proofs by itself.
  for (const reader of [a, tablet])
    expect(await report(reader, b)).toEqual({ kept: true, total: 3, verified: 3 });
  expect(boardAt(a.relay)).toContain(
    "  verified, passed on:\n  | one\n  verified:\n  | two\n  verified:\n  | three\n",
  );
});

test("a board that failed isn't asked again for ten minutes, unless the device joins", async () => {
  const [phone] = await phones(1);
  // Answers the next `times` requests for the key with 503, after which the relay serves it as
  // usual.
  const fail = (times: number) => phone.relay.test.answer("/api/board/abuse/key", 503, {}, { times });
  fail(2);
  await phone.register();
  const { abuseKeys } = phone.app;
  await abuseKeys.ensureAbuseKey();
  expect(abuseKeys.current).toBeUndefined();
  // Dropping the connection makes the phone join again. The key is there after one minute, far
  // short of the ten that a failure otherwise costs.
  phone.relay.test.close(idOf(phone));
  await phone.clock.skip(minutes(1));
  expect(abuseKeys.current).toBeDefined();
  // A key belongs to the relay that gave it, so pointing the app at another address must drop it
  // at once.
  await phone.app.connection.setRelayUrl("http://127.0.0.1:1");
  expect(abuseKeys.current).toBeUndefined();
});

test("exported evidence verifies, but not once it is altered or shown in another's name", async () => {
  const { a, b, atA } = await friends();
  for (const text of ["one", "two"]) await say(b, a, text);
  // The exported file holds the proof alone. `wire` and `at` are added because a report's items
  // carry them too, and their made-up values don't keep the proofs from verifying.
  const items: AbuseReport["items"][number][] = [];
  for (const message of await storedAt(a, b)) {
    const { path = "" } = await a.app.evidence.exportEvidence(atA, message);
    items.push({ ...JSON.parse(await readFile(path, "utf8")).item, wire: "w", at: 1 });
  }
  const whole = {
    reporter: idOf(a),
    about: idOf(b),
    reason: "Spam",
    items,
    context: [],
    scope: "chat",
  } as const;
  // Changes the first item and leaves the second intact, so a count of 1 means that just the
  // altered proof fell.
  const first = (change: object) => ({
    items: items.map((item, index) => (index ? item : { ...item, ...change })),
  });
  // Changed text, a changed `b` and a key that isn't base64 each cost one proof. Spreading
  // `items[1]` over the first item makes two copies of the same proof, of which one counts. In the
  // last two rows the names don't fit the proofs, so neither item holds and, with no context
  // beside them, the report isn't kept.
  const cases: [Partial<AbuseReport>, kept: boolean, verified: number][] = [
    [{}, true, 2],
    [first({ p: items[0]?.p?.replace("one", "onf") }), true, 1],
    [first({ b: "other" }), true, 1],
    [first({ k: "not base64" }), true, 1],
    [first({ ...items[1] }), true, 1],
    [{ reporter: "somebody" }, false, 0],
    [{ reporter: idOf(b), about: idOf(a) }, false, 0],
  ];
  for (const [change, kept, verified] of cases)
    expect(await a.app.board.abuseReport({ ...whole, ...change })).toEqual({ kept, total: 2, verified });
  // Seven reports were posted, and the two with wrong names were not kept, which leaves five.
  expect(boardAt(a.relay)).toContain("== 5 reports ==");
  expect(boardAt(a.relay)).toContain("UNPROVED (its proof doesn't hold, or was used already):\n  | onf");
});

test("nobody gets rid of the proofs against them by moving to new words", async () => {
  const { a, b } = await friends();
  // Written before the new words, so its proof rests on what b's account was at that time.
  await say(b, a, "a threat");
  const { accountPin, devices, newWords } = b.app;
  expect(await accountPin.setVelmuraPin("246813")).toBeUndefined();
  await b.clock.jump(hours(73));
  await devices.refreshDevices();
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), "246813")).toBeUndefined();
  // The rotation was requested above; this jump carries the clock past a day before the report is
  // made. The old message must still verify against b.
  await b.clock.jump(hours(24.1));
  expect(await report(a, b)).toEqual({ kept: true, total: 1, verified: 1 });
});

test("what was edited goes as context; what was deleted or is view-once doesn't go; offline nothing does, and a lost answer isn't taken for that", async () => {
  const { a, b, atA, atB } = await friends();
  // An edit replaces the text that the proof was made for, so the message goes as context with its
  // new words, "kind", and not "rude".
  await b.app.messages.editMessage(atB, await say(b, a, "rude"), "kind");
  await say(b, a, "proved");
  await say(a, b, "mine");
  // None of these three may be counted. The total of 3 below is the edited text, the proved one
  // and a's own, of which one is verified.
  for (const more of [{ deleted: true }, { viewOnce: true }, { system: true }])
    await a.app.conversations.add(atA, heard(`hidden ${Object.keys(more)}`, a.clock.now(), more));
  expect(await report(a, b)).toEqual({ kept: true, total: 3, verified: 1 });
  expect(boardAt(a.relay)).toContain("UNPROVED (recv, text):\n  | kind");
  expect(boardAt(a.relay)).toContain("UNPROVED (sent, text):\n  | mine");

  a.relay.test.answer("/api/board/pow", 404);
  // The request is held at the relay, and `settle` lets it get there before the line goes dead.
  // The app then can't know whether the board took the report, so it must say "unanswered".
  const release = a.relay.test.holdRequests("/api/board/abuse/report");
  const unanswered = report(a, b);
  await a.clock.settle();
  a.wire.refuse();
  release();
  await a.clock.skip(minutes(1));
  expect(await unanswered).toBe("unanswered");
  // The line refuses from the start this time, so the report can't have arrived and the result is
  // undefined.
  const failing = report(a, b);
  await a.clock.skip(minutes(1));
  expect(await failing).toBeUndefined();
});

test("a long chat is reported by its newest 2,000 messages, each cut to its limit", async () => {
  const { a, b, atA } = await friends();
  // Several share each time, also across the end of a page.
  const many = Array.from({ length: 2100 }, (_, n) => heard(`text ${10_000 + n}`, 1 + Math.floor(n / 7)));
  // Its time, 5000, is later than the 1 to 300 of the others, so it is the newest and must be in
  // the report.
  const last = heard("long", 5000, { text: "x".repeat(5000) });
  await Promise.all(
    [...many, last].map((message) => a.app.messageStore.insertMessage(atA.contact.id, message)),
  );
  // There are 2,101 messages. The long one takes one of the 2,000 places, so 1,999 of the numbered
  // ones fit and the oldest 101 drop out, hence `slice(101)`. Nothing is verified, since these
  // messages were put into the store without proofs.
  expect(await report(a, b)).toEqual({ kept: true, total: 2000, verified: 0 });
  const kept = boardAt(a.relay);
  expect(kept.match(/text 1\d{4}/g)).toEqual(many.slice(101).map(({ text }) => text));
  expect(kept).toContain(`| ${"x".repeat(4096)}\n`);
});

test("a report about a member never carries what other members wrote", async () => {
  const { a, b, c, gid } = await chainedTrio();
  for (const [phone, text] of [
    [a, "by Ann"],
    [b, "by Bob"],
    [c, "by Cem"],
  ] as const)
    await sayIn(phone, gid, text);
  // Without `picked` the report covers all that the member wrote; with it, just those ids are
  // considered.
  const send = (picked?: Set<string>) =>
    a.app.reports.sendAbuseReport(groupChat(a, gid), "Something else", { member: idOf(b), picked });
  expect(await send()).toMatchObject({ kept: true, total: 1 });
  expect(boardAt(a.relay).match(/by \w+/g)).toEqual(["by Bob"]);
  const picked = (await writtenAt(a, gid)).filter(({ text }) => text.startsWith("by"));
  // All three texts are picked, yet two go: Bob's, and Ann's because she is the reporter. Cem's is
  // left out although it was picked. The board now holds both reports, so "by Bob" appears twice.
  expect(await send(new Set(picked.map(({ id }) => id)))).toMatchObject({ kept: true, total: 2 });
  expect(
    boardAt(a.relay)
      .match(/by \w+/g)
      ?.sort(),
  ).toEqual(["by Ann", "by Bob", "by Bob"]);
  // An empty set is not the same as no set: it picks nothing, and `sendAbuseReport` returns zeros
  // without asking the board.
  expect(await send(new Set())).toEqual({ kept: false, total: 0, verified: 0 });
});

// The first two rows both have `kept` false and differ in the total alone, which is why
// `reportDoneText` has to look at the total first.
test.each([
  [false, 0, 0, "There were no messages here to send."],
  [false, 2, 0, "Velmura could not verify their messages, so it kept none."],
  [true, 1, 0, "Velmura received 1 message, without proof that they sent it."],
  [true, 4, 0, "Velmura received 4 messages, none with proof that they sent them."],
  [true, 1, 1, "Velmura received 1 verified message."],
  [true, 5, 2, "Velmura received 5 messages, 2 with proof that they sent them."],
])("kept %s, %i messages, %i verified: %s", (kept, total, verified, text) => {
  expect(reportDoneText({ kept, total, verified })).toBe(`Reported and blocked. ${text}`);
});
