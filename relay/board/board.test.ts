/*
 * Drives the board of a running relay from outside: over its HTTP calls, through the commands of
 * the built relay program, and on the support page in a browser. Each test gets a relay of its own
 * from `board`, with a user whose line hears the gate's code and a stranger who does the posting.
 * A gate and its code are exchanged for a pass, which tickets then spend. Tests move the relay's
 * clock instead of waiting, and look at what was kept through `boardAt`, the commands or the file
 * itself.
 */
import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { boardAt } from "#test/board.ts";
import { emptyPage } from "#test/browser.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { relayAlone, startRelay } from "#test/relay.ts";
import type { Relay } from "../relay.ts";
import type { Limits } from "../server/limits.ts";
import type { Fields } from "../server/requests/calls.ts";
import { boardFileIn } from "./board-file.ts";

const run = promisify(execFile);
/**
 * Runs the built program as a process of its own on the folder of the given relay, so `dist` must
 * have been built before.
 */
const relayCommand = (relay: Relay, ...options: string[]) =>
  run(process.execPath, [
    join(programFolder, "dist/node/relay.js"),
    ...options,
    "--data",
    relay.board.folder,
  ]);

const ticket = { title: "Lost", body: "All of it", category: "issue", app_build: "1" };

/**
 * The default limit is high so that the limit on posts per minute doesn't get in the way of tests
 * about something else. A test that passes limits replaces it, and has to name it again if it
 * posts much.
 */
async function board(limits: Partial<Limits> = { boardPostsPerMinute: 1000 }) {
  const { clock, device, relay } = await relayAlone(limits);
  const user = await device().signUp();
  const line = await user.connect();
  const stranger = device();
  // The relay takes the forwarded address for the caller's, so one stranger can stand for many.
  // Status and body come back as one object.
  const post = async (path: string, body: Fields, address = "10.0.0.1") => {
    const reply = await stranger.call(`POST /api/board/${path}`, body, { "x-forwarded-for": address });
    return { status: reply.status, ...reply.body };
  };
  const start = (address?: string, account = user.account.id) =>
    post("gate/start", { account, purpose: "app" }, address);
  async function openGate(): Promise<{ gate: string; otp: string }> {
    // Starting again from the same address for the same account within 30 seconds is answered with
    // `wait`, so every gate is opened after a jump. A test that opens several has to reckon with
    // the time that passes.
    await clock.jump(seconds(30));
    await start();
    const [{ gate, otp }] = await line.hears("verify:code");
    return { gate, otp };
  }
  const getPass = async (): Promise<string> => (await post("gate/confirm", await openGate())).pass;
  return { clock, getPass, openGate, post, relay, start, stranger, user };
}

test("a gate's code works once, and neither after five wrong tries nor after ten minutes", async () => {
  const { clock, openGate, post } = await board();
  const confirm = (asked: Fields) => post("gate/confirm", asked);
  const used = await openGate();
  expect(used.otp).toMatch(/^\d{6}$/);
  expect(await confirm(used)).toMatchObject({ status: 200, uses: 3 });
  expect((await confirm(used)).error).toBe("expired");

  // Five wrong tries use the gate up: the sixth has the right code and is still told `expired`.
  const guessed = await openGate();
  for (let tries = 0; tries < 5; tries++)
    expect((await confirm({ ...guessed, otp: "x" })).error).toBe("bad_code");
  expect((await confirm(guessed)).error).toBe("expired");

  const late = await openGate();
  await clock.jump(minutes(10));
  expect((await confirm(late)).error).toBe("expired");
});

test("a stranger can't make an account wait, learn whether it exists, or choose what its devices show", async () => {
  const { clock, post, start, user } = await board();
  expect(await start("10.6.6.6")).toHaveProperty("gate");
  expect(await start()).toHaveProperty("gate");
  await clock.jump(seconds(18));
  expect(await start()).toMatchObject({ error: "wait", retry_after: 12 });
  // A name that no account has gets a gate like any other, so the answer doesn't tell whether the
  // account exists.
  expect(await start("10.6.6.6", "nobody")).toHaveProperty("gate");
  expect((await post("gate/start", { account: user.account.id, purpose: "web" }, "10.7.7.7")).status).toBe(
    400,
  );
});

test("a pass serves three posts within its time, also over a restart, which keeps the key too", async () => {
  const { clock, getPass, post, relay, stranger } = await board();
  const pass = await getPass();
  // This pass is never spent, so that its refusal at the end can come only from its age and not
  // from its uses.
  const unused = await getPass();
  const key = (await stranger.call("GET /api/board/abuse/key")).body;
  expect(await post("post", { ...ticket, pass })).toHaveProperty("code");
  await relay.stop();
  // The new relay has another address. `post` calls through `stranger`, so this sends the later
  // posts there too.
  stranger.relay = (await startRelay({ clock, folder: relay.board.folder })).url;

  expect((await stranger.call("GET /api/board/abuse/key")).body).toEqual(key);
  expect((await post("review", { rating: 5, feedback: "Fine", pass })).status).toBe(200);
  expect(await post("post", { ...ticket, pass })).toHaveProperty("code");
  expect((await post("post", { ...ticket, pass })).error).toBe("bad_pass");
  await clock.jump(minutes(25));
  expect((await post("post", { ...ticket, pass: unused })).error).toBe("bad_pass");
});

test("what is refused is named, kept nowhere, and costs no use of the pass", async () => {
  const { getPass, post, relay, user } = await board();
  const pass = await getPass();
  const context = [{ dir: "recv", kind: "text", text: "hi", at: 1 }];
  const report = {
    v: 1,
    reporter: "me",
    about: user.account.id,
    reason: "Spam",
    scope: "chat",
    items: [],
    context,
  };
  const cases: [string, Fields, string][] = [
    ["post", { ...ticket, title: " " }, "title_required"],
    ["post", { ...ticket, title: "x".repeat(141) }, "title_too_long"],
    ["post", { ...ticket, body: 7 }, "bad_body"],
    ["post", { ...ticket, body: "x".repeat(4001) }, "body_too_long"],
    ["post", { ...ticket, category: "praise" }, "bad_category"],
    ["post", { ...ticket, pass: null }, "bad_pass"],
    ["review", { rating: 6 }, "bad_rating"],
    ["review", { rating: 2.5 }, "bad_rating"],
    ["review", { rating: 3, feedback: "x".repeat(1001) }, "feedback_too_long"],
    ["review", { rating: 3, feedback: "x", pass: "made up" }, "bad_pass"],
    ["abuse/report", { ...report, about: "nobody" }, "bad_report"],
    ["abuse/report", { ...report, items: ["p"] }, "bad_report"],
    ["abuse/report", { ...report, items: [{ at: 1 }], context: Array(2000).fill(context[0]) }, "bad_report"],
  ];
  // The fields of a case come after `pass` and replace it, which is how the cases with a wrong
  // pass or none work.
  for (const [path, body, error] of cases) expect((await post(path, { pass, ...body })).error).toBe(error);
  expect(boardAt(relay)).toMatch(/0 tickets.*0 reviews.*0 reports/s);
  // Exactly as long as allowed, where 141 and 4001 characters were refused above. That the same
  // pass still serves three posts shows that no refusal has cost a use.
  const longest = { ...ticket, title: "x".repeat(140), body: "x".repeat(4000), pass };
  for (let use = 0; use < 3; use++) expect(await post("post", longest)).toHaveProperty("code");
});

test("posts need their proof of work, and one address can't flood the board", async () => {
  const { post, relay, start } = await board({ boardPostsPerMinute: 5 });
  relay.test.limits.workBits = 8;
  expect((await start()).error).toBe("pow_required");
  // The bodies are empty, yet the answer is about the work: that is checked before any field.
  for (const path of ["post", "review", "abuse/report"])
    expect((await post(path, {})).error).toBe("pow_required");
  relay.test.limits.workBits = 0;
  expect((await post("review", { rating: 1 })).status).toBe(200);
  // Refused calls count as well: the start, the three posts without work and the first review make
  // five, so this sixth one is over the limit. Another address has its own count.
  expect((await post("review", { rating: 1 })).status).toBe(429);
  expect((await post("review", { rating: 1 }, "10.0.0.2")).status).toBe(200);
});

test("a stranger can neither fill the disk with reports nor use up the room of others", async () => {
  const limits = { boardPostsPerMinute: 1000, boardBytes: 1_200_000, boardBytesPerDay: 500_000 };
  const { clock, post, user } = await board(limits);
  // 100 texts of 4000 bytes make each report a little over 400,000 bytes. One fits into a day's
  // share of 500,000, two don't.
  const context = Array(100).fill({ dir: "recv", kind: "text", text: "x".repeat(4000), at: 1 });
  const report = {
    v: 1,
    reporter: "me",
    about: user.account.id,
    reason: "Spam",
    scope: "chat",
    items: [],
    context,
  };
  const from = async (address: string) => (await post("abuse/report", report, address)).error;
  // The two addresses differ from their fourth group on, but belong to one network and so use up
  // one share.
  expect([await from("2001:db8::1"), await from("2001:db8:0:1::1")]).toEqual([undefined, "rate_limited"]);
  // These have shares of their own. Two reports are kept after the first, about 800,000 bytes, and
  // a third would pass the 1,200,000 of the whole board.
  expect([await from("10.0.0.2"), await from("10.0.0.3")]).toEqual([undefined, "board_full"]);
  await clock.jump(hours(90 * 24));
  // The old reports are deleted by now. Their pages stay in the file but count as free, so there
  // is room again.
  expect(await from("10.6.6.6")).toBeUndefined();
});

test("the board leaves messages their room on the disk", async () => {
  const { post, relay } = await board();
  // No disk has this much to spare, so even a review without text finds no room.
  relay.limits.filesSpareBytes = Number.MAX_SAFE_INTEGER;
  expect(await post("review", { rating: 5, feedback: "" })).toMatchObject({ status: 507, error: "no_room" });
});

test("a body made of countless values is refused before it can hold the relay up", async () => {
  const { post } = await board();
  // The lone quote is escaped in JSON. Whoever counted values without heeding that would take the
  // list after it for text.
  expect((await post("abuse/report", { note: '"', items: Array(300_000).fill({}) })).status).toBe(413);
  // The same signs inside a text are one value, so this body gets through and is refused only for
  // what it says.
  expect((await post("abuse/report", { note: `"${"{,".repeat(300_000)}` })).error).toBe("bad_report");
});

test("a ticket takes one log of up to 1 MB, and --board prints it beside a running relay, harmlessly", async () => {
  const { getPass, post, relay } = await board();
  const { code } = await post("post", {
    ...ticket,
    title: "\x1b[2J\u202e",
    body: "a\nTicket B\r",
    pass: await getPass(),
  });
  const attach = async (blob: string, to = code) => (await post("log", { code: to, blob })).status;
  expect(await attach("x", "ABCD-EFGH-JKMN")).toBe(404);
  // Bytes count, not characters: 500,001 of these make 1,000,002 bytes. The quotes below double in
  // JSON, but are measured as the 900,000 they stand for.
  expect(await attach("ü".repeat(500_001))).toBe(413);
  expect(await attach('"'.repeat(900_000))).toBe(200);
  expect(await attach("another")).toBe(409);

  const list = (await relayCommand(relay, "--board")).stdout;
  const [line = "", name = ""] = /^(\w{8}) · .*$/m.exec(list) ?? [];
  expect(line).toMatch(/ · issue · \\u001b\[2J\\u202e$/);
  const { stdout } = await relayCommand(relay, "--board", name);
  // Signs that could steer a terminal are printed as escapes, and each line of foreign text begins
  // with a bar, so the second line of the body can't pass for the heading of another ticket.
  expect(stdout).toContain(
    `  | \\u001b[2J\\u202e\n  | \n  | a\n  | Ticket B\n  log:\n  | ${'"'.repeat(900_000)}\n`,
  );
});

test("a reply stands on the support page for whoever has the ticket's code, which is in no address and no command", async () => {
  const { getPass, post, relay } = await board();
  const { code } = await post("post", { ...ticket, pass: await getPass() });
  await post("post", { ...ticket, title: "Another", pass: await getPass() });
  const page = await emptyPage();
  const addresses: string[] = [];
  // Listens before the page is opened, so that the first request is among those searched for the
  // code.
  page.on("request", (request) => addresses.push(request.url()));
  await page.goto(`${relay.url}/support.html`);
  const look = async (typed: string) => {
    await page.getByLabel("The code of your ticket").fill(typed);
    await page.keyboard.press("Enter");
  };
  await look("ABCD-EFGH-JKMN");
  await page.getByText("No ticket has this code.").waitFor();
  await look(code);
  await page.getByText("Nobody has replied yet.").waitFor();

  const { stdout } = await relayCommand(relay, "--board");
  const name = /(\S+) · .* · Lost/.exec(stdout)?.[1] ?? "";
  await relayCommand(relay, "--reply", name, "--note", "<b>Found</b>\nBehind you");
  // Typed with a space before it, in small letters and without hyphens, the code still finds its
  // ticket.
  await look(` ${code.toLowerCase().replaceAll("-", "")}`);
  await page.getByText("<b>Found</b>\nBehind you").waitFor();
  expect(await page.getByRole("heading", { name: "Lost" }).count()).toBe(1);
  expect(boardAt(relay)).toContain("| Behind you");
  expect([stdout, ...addresses].join()).not.toContain(code);
});

test("whoever tries many codes of tickets is held back, and others aren't", async () => {
  const { getPass, post } = await board({ boardPostsPerMinute: 5 });
  const { code } = await post("post", { ...ticket, pass: await getPass() });
  const look = async (code: string, address: string) => (await post("ticket", { code }, address)).status;
  for (let tries = 0; tries < 5; tries++) expect(await look(`ABCD-EFGH-JKM${tries}`, "10.6.6.6")).toBe(404);
  // Even the right code is refused now, so going on trying tells nothing.
  expect(await look(code, "10.6.6.6")).toBe(429);
  expect(await look(code, "10.0.0.2")).toBe(200);
});

test("nothing in the board's file links a written review to an account, a pass or an address", async () => {
  const { getPass, post, relay, user } = await board();
  const pass = await getPass();
  await post("review", { rating: 4, feedback: "Calm and quick", pass });
  await relay.stop();
  // Read as latin1, each byte becomes one character, so plain ASCII can be searched for in a
  // binary file.
  const kept = await readFile(boardFileIn(relay.board.folder), "latin1");
  expect(kept).toContain("Calm and quick");
  for (const secret of [user.account.id, pass, "10.0.0.1"]) expect(kept).not.toContain(secret);
});

test("the largest report gets through the door, counts as unproved, and goes after 90 days", async () => {
  const { clock, relay, user } = await board();
  // Each sign takes three bytes in UTF-8, so the texts alone come to 2000 × 4096 × 3, over 24
  // million bytes.
  const context = Array(2000).fill({ dir: "recv", kind: "text", text: "漢".repeat(4096), at: 1 });
  const report = {
    v: 1,
    reporter: "me",
    about: user.account.id,
    reason: "Spam",
    scope: "chat",
    items: [],
    context,
  };
  const { body } = await new PlainDevice(relay.url).call("POST /api/board/abuse/report", report);
  expect(body).toEqual({ ok: true, id: expect.any(String), total: 0, context: 2000, verified: 0 });
  await clock.jump(hours(89 * 24));
  expect(boardAt(relay).slice(0, 400)).toContain("UNPROVED, said to be from: me");
  await clock.jump(hours(24));
  expect(boardAt(relay)).toContain("0 reports");
});
