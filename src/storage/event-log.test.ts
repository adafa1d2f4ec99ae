/*
 * Runs the event log on real folders with a clock that the tests move by hand, and compares what
 * it keeps in memory, writes to its session files and puts in the report. The first four tests
 * open a log through `start`, and skip time where folding or batching depends on it. The last one
 * logs through the apps of two people and searches the saved report for their secrets.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { build } from "#build";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { logError } from "#platform/log-error.ts";
import { openEventLog } from "#platform/node/event-log.ts";
import { seconds, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { phones } from "#test/phone.ts";

/**
 * Two calls with the same folder and clock act as two runs of the program on one computer.
 */
async function start(folder?: string, clock = new TestClock()) {
  const place = folder ?? (await emptyFolder());
  const eventLog = await openEventLog(place, build, clock);
  const diagnostics = `${place}/documents/velmura/diagnostics`;
  const sessions = () => readdirSync(diagnostics).filter((name) => name.startsWith("session_"));
  // The head of a new session file is three lines, and the text ends with a line break, which
  // leaves an empty last piece: both are cut off.
  const written = () =>
    readFileSync(`${diagnostics}/${sessions().at(-1)}`, "utf8")
      .split("\n")
      .slice(3, -1);
  return { folder: place, clock, eventLog, diagnostics, sessions, written };
}

test("an error that repeats itself is counted, and told with the next one", async () => {
  const { clock, eventLog } = await start();
  const fail = (at: string) => eventLog.log("error", "send", { at });
  // "a" fails at 0, 5 and 10 seconds. The first is written; the other two come within 30 seconds
  // of it and are only counted.
  for (const wait of [0, 5, 5]) {
    await clock.skip(seconds(wait));
    fail("a");
  }
  fail("b");
  // Now 31 seconds have passed since "a" was written. The folding time runs from that writing, not
  // from the last repeat, so the next "a" is written and carries the count of 2.
  await clock.skip(seconds(21));
  fail("a");
  const events = (await eventLog.events()).filter(({ cat }) => cat === "error");
  expect(events.map(({ data }) => data)).toEqual([{ at: "a" }, { at: "b" }, { at: "a", repeated: 2 }]);
  expect(await eventLog.export()).toContain("\nerrors:    5 this session\n");
});

test("events reach the file in order: the urgent ones at once, the others soon", async () => {
  const { clock, eventLog, folder, sessions, written } = await start();
  eventLog.log("chat", "one", { n: 1 });
  // "one" starts the two-second timer, and "more0" joins its batch at second 1. The timer fires at
  // second 2, before "more1" is logged, so "more1" and "more2" are still waiting when the file is
  // read.
  for (let wait = 0; wait < 3; wait++) {
    await clock.skip(seconds(1));
    eventLog.log("chat", `more${wait}`);
  }
  // The time takes 23 characters and the gap after it two, so the category begins at 25.
  expect(written().map((line) => line.slice(25))).toEqual([
    expect.stringMatching(/^\[lifecycle\] session_start {2}\{"id":"\d{8}_\d{6}","build":438,"env":"beta",/),
    '[chat] one  {"n":1}',
    "[chat] more0",
  ]);
  eventLog.log("call", "ring");
  await eventLog.flush();
  expect(written().at(-1)).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3} {2}\[call\] ring$/);

  await eventLog.clear();
  eventLog.log("call", "after");
  await eventLog.flush();
  expect(written()).toHaveLength(0);
  expect((await eventLog.events()).map(({ action }) => action)).toEqual(["after"]);

  // Appending fails without the folder, so the flush makes it again and repeats the append.
  rmSync(`${folder}/documents/velmura`, { recursive: true });
  eventLog.log("call", "without the first account");
  await eventLog.flush();
  expect(sessions()).toHaveLength(1);
});

test("each run has a file, the last twenty stay, and the report tells how the one before ended", async () => {
  const folder = await emptyFolder();
  const diagnostics = `${folder}/documents/velmura/diagnostics`;
  mkdirSync(diagnostics, { recursive: true });
  for (let day = 10; day < 30; day++) writeFileSync(`${diagnostics}/session_202001${day}_000000.log`, "");
  const clock = new TestClock();
  const first = await start(folder, clock);
  first.eventLog.log("chat", "last words");
  await first.eventLog.flush();
  // Within the same second.
  const { eventLog, sessions } = await start(folder, clock);
  expect(sessions()).toHaveLength(20);
  // Each start deletes the oldest file to make room for its own: the first run removes day 10, the
  // second day 11.
  expect(sessions()[0]).toBe("session_20200112_000000.log");

  const path = await eventLog.saveToFile();
  const report = readFileSync(path ?? "", "utf8").split("\n");
  expect(report.slice(0, 4)).toEqual([
    "Velmura diagnostics export",
    expect.stringMatching(/^generated: \d{4}-/),
    "build:     Velmura 1.0.0 :B438 - Browser",
    "env:       beta · rail: web",
  ]);
  expect(report.slice(-5)).toEqual([
    "-".repeat(40),
    `session file: ${sessions().at(-2)} · 2 lines, showing 2`,
    expect.stringContaining("[chat] last words"),
    expect.stringContaining("[lifecycle] session_start"),
    "",
  ]);
});

test("only the newest events are kept", async () => {
  const { eventLog } = await start();
  // With `session_start` that makes 3001 events, so the start is dropped and "0" becomes the
  // oldest.
  for (let event = 0; event < 3000; event++) eventLog.log("chat", `${event}`);
  const events = await eventLog.events();
  expect([events.length, events[0]?.action]).toEqual([3000, "0"]);
});

test("the report of two people names neither of them, and opens nothing", async () => {
  const people = await phones(2);
  const secrets = ["ann@mail.example.org", "+49 170 1234567"];
  for (const { app } of people) {
    const accountId = crypto.randomUUID();
    const token = toBase64(randomBytes(32));
    await app.secureStore.saveAccount(accountId, token);
    await app.secureStore.mnemonic.save("twelve words");
    secrets.push(accountId, token);
  }
  const [ann, bob] = people;
  const id = await bob.app.secureStore.accountId.read();
  await ann.app.secureStore.safetyMuted.save(new Set([`c${id}`]));
  // Index 3 is Ann's token: two contact details come first, then the account id and token of each
  // person.
  const url = `${ann.relay.url}/api/keys/${id}?token=${secrets[3]}`;
  await ann.program.http.ask({ method: "GET", url }, 6000);
  logError(ann.platform.log, "send", new Error(`no way to ${secrets.join(", ")}`), { to: id, secrets });

  const path = await ann.platform.eventLog.saveToFile();
  const report = readFileSync(path ?? "", "utf8");
  // Shows that the error did reach the report, without which finding no secrets would prove
  // nothing.
  expect(report).toContain("[error] send");
  expect([...secrets, "twelve words"].filter((secret) => report.includes(secret))).toEqual([]);
});
