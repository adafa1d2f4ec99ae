/*
 * Runs a simulated phone against a test relay and reads what the support board holds afterwards.
 * The tests file tickets and reviews, move the clock by hand, and compare the returned sentence
 * with the one the user should read. A ticket or a written review first needs a pass, which a gate
 * and a one-time code give, so many cases stage an answer or cut the wire at one step of that
 * path. Each test has its own phone, but the steps inside a test share its pass, clock and board,
 * so their order matters.
 */
import { expect, test } from "vitest";
import { ticketName } from "#relay/board/replies.ts";
import { boardAt } from "#test/board.ts";
import { minutes, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";

/**
 * The spaces around the title are there to be trimmed by `fileTicket`, and an untrimmed title
 * counts as filled only if something is left of it.
 */
const ticket = { title: " Lost ", body: "All of it", category: "security" };

/** Gives the sentence that the user reads, or "filed". `patience` passes meanwhile. */
async function file({ app, clock, program }: Phone, patience = 0, written = ticket): Promise<string> {
  // The promise is kept and awaited only after the clock has moved. Awaiting it here would leave a
  // filing that runs into a timeout waiting for time that nobody lets pass.
  const filing = app.help.posts.fileTicket(written, true);
  await clock.settle();
  if (patience) await clock.skip(patience);
  const { error } = await filing;
  return error ? program.lang.say(error) : "filed";
}

test("one gate serves three tickets; the fourth needs another, and reads how long to wait for it", async () => {
  const [phone] = await phones(1, { registered: true, clockLead: minutes(30) });
  phone.relay.test.limits.workBits = 4;
  // One pass covers these three. The fourth filing then needs a new gate 18 seconds after the
  // first, and gates must lie 30 seconds apart, so 30 - 18 = 12 seconds are left to wait.
  for (let n = 0; n < 3; n++) expect(await file(phone)).toBe("filed");
  await phone.clock.skip(seconds(18));
  expect(await file(phone)).toBe(
    "A confirmation was asked for a moment ago. Wait 12 seconds, then tap Send again.",
  );
  await phone.clock.skip(seconds(12));
  expect(await file(phone)).toBe("filed");
  // The second pass has served one ticket only, yet after this long it is no longer used. That
  // makes three passes for 3 + 1 + 1 tickets, which the count of `pass_ok` lines confirms.
  await phone.clock.skip(minutes(24.5));
  expect(await file(phone)).toBe("filed");
  expect(phone.log.filter((line) => line.includes("pass_ok"))).toHaveLength(3);

  // Logs follow their tickets in the background, so the fifth may still be on its way when its
  // filing has returned.
  await expect.poll(() => boardAt(phone.relay).match(/Velmura diagnostics export/g)).toHaveLength(5);
  expect(boardAt(phone.relay)).toMatch(/Ticket .* · security · Velmura 1/);
  // The code is the key to the ticket, and this log is what gets attached to tickets, so the code
  // must not stand in it.
  expect(phone.log.join()).not.toContain(phone.app.help.posts.ticketCode ?? "");
});

test("each failure has its sentence, and sending again files the ticket once", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock, relay, wire } = phone;
  // Stages one answer for a path, and not only refusals: status 200 with an odd body works too.
  // After that single use the relay answers by itself again.
  const refuse = (path: string, status: number, body = {}) =>
    relay.test.answer(`/api/board/${path}`, status, body, { times: 1 });
  // Two spaces are trimmed to nothing, so this returns before a pass or a post is asked for.
  expect(await file(phone, 0, { ...ticket, title: "  " })).toBe("A title and a description are both needed.");
  wire.cut();
  await clock.settle();
  expect(await file(phone)).toMatch(/^Velmura is not connected right now/);
  wire.mend();
  // Gives the phone time to connect again, since the codes for the next gates come over that
  // connection.
  await clock.skip(minutes(1));

  refuse("gate/start", 200, { gate: "" });
  expect(await file(phone)).toBe(
    "The support board could not confirm this ticket (http_200). Try again in a moment.",
  );
  // The gate opens, but its code never arrives, so the filing ends only because 30 seconds pass
  // meanwhile.
  refuse("gate/start", 200, { gate: "one whose code never comes" });
  expect(await file(phone, seconds(30))).toMatch(/^The confirmation did not reach Velmura/);
  // Here the gate succeeds and the post itself is refused. The pass stays, because only `bad_pass`
  // makes the app drop it.
  refuse("post", 400, { error: "bad_category" });
  expect(await file(phone)).toBe("That category is not on the board’s list any more.");
  // With a pass still in hand, the filing gets as far as the post. That is why the sentence
  // differs from the one for the first cut, where no pass could be had.
  wire.cut();
  expect(await file(phone, seconds(20))).toBe(
    "Could not reach the support board. Check the connection and try again.",
  );
  wire.mend();
  await clock.skip(minutes(1));

  // Only the upload of the log fails. The ticket is already on the board by then, so the user
  // still reads success and the failure shows as `"log":false`.
  refuse("log", 500);
  expect(await file(phone)).toBe("filed");
  expect(boardAt(relay)).toContain("== 1 tickets ==");
  await expect.poll(() => phone.log.join()).toContain('ticket_filed  {"category":"security","log":false}');
});

test("after an answer is lost, trying again files nothing twice and brings the first one's code", async () => {
  const [phone] = await phones(1, { registered: true });
  const { clock, relay } = phone;
  const { posts } = phone.app.help;
  // The board takes the post, but its answer never reaches the phone, which can't tell this from a
  // post that was lost.
  relay.test.withholdReply("/api/board/post");
  expect(await file(phone, seconds(20))).toMatch(/^Could not reach/);
  // The name of a post comes from a hash of its trimmed title, its body and its category. `attach`
  // is not part of it, so this counts as the same try although `file` had passed true.
  const { code } = await posts.fileTicket(ticket, false);
  expect(boardAt(relay)).toMatch(/== 1 tickets ==/);
  expect(boardAt(relay)).toContain(`Ticket ${ticketName(code ?? "")} `);
  // Once its code is there, the same words are another ticket.
  expect((await posts.fileTicket(ticket, false)).code).not.toBe(code);

  // The posts so far may have used up the pass, and a new gate needs 30 seconds since the last
  // one.
  await clock.skip(minutes(1));
  relay.test.withholdReply("/api/board/review");
  const lost = posts.submitReview(4, "Calm");
  // Lets the review go out before time jumps; the 20 seconds then run out on the missing answer.
  await clock.settle();
  await clock.skip(seconds(20));
  expect(await lost).toMatch(/^Could not reach/);
  expect(await posts.submitReview(4, "Calm")).toBeUndefined();
  expect(boardAt(relay)).toMatch(/== 2 tickets ==.*== 1 reviews ==/s);
});

test("a pass that the board has lost isn't tried again", async () => {
  const [phone] = await phones(1, { registered: true });
  // The phone is handed a pass that the board never gave out, so the post comes back with
  // `bad_pass`.
  phone.relay.test.answer("/api/board/gate/confirm", 200, { pass: "lost", uses: 3 }, { times: 1 });
  expect(await file(phone)).toBe("The board refused the ticket (bad_pass).");
  // The bad pass was dropped, so the next ticket needs a fresh gate, and that is allowed only
  // after 30 seconds.
  await phone.clock.skip(seconds(30));
  expect(await file(phone)).toBe("filed");
});

test("the codes of a stranger's gates, before and after the own one, don't fail a ticket", async () => {
  const [{ app, clock, relay }] = await phones(1, { registered: true });
  const account = app.relayAccountId ?? "";
  let sent = 0;
  // Each code gets its own number, 1 and then 2, since a repeated one would be dropped as a
  // duplicate before it reached the pass.
  const sendForeignCode = () =>
    relay.online.emit(account, "verify:code", { purpose: "app", gate: `foreign ${++sent}`, otp: `${sent}` });
  const filing = app.help.posts.fileTicket(ticket, false);
  // The first arrives before any answer has named the own gate.
  sendForeignCode();
  // A second device opens a real gate for the same account, so the phone also gets a code that the
  // board did send but that isn't its own.
  const stranger = new PlainDevice(relay.url);
  await stranger.call(
    "POST /api/board/gate/start",
    { account, purpose: "app" },
    { "x-forwarded-for": "10.6.6.6" },
  );
  sendForeignCode();
  await clock.settle();
  expect(await filing).toHaveProperty("code");
  expect(boardAt(relay)).not.toContain("log:");
});

test("stars alone need no pass, and a written review does", async () => {
  const [phone] = await phones(1, { registered: true });
  const { posts } = phone.app.help;
  phone.app.connection.disconnect();
  expect(await posts.submitReview(0, "")).toBe("Pick a star rating first.");
  // A blank text is trimmed away, and without words no pass is needed. So this one arrives while
  // the channel is down, and the next does not.
  expect(await posts.submitReview(3, " ")).toBeUndefined();
  expect(await posts.submitReview(5, "Calm")).toMatch(/^Velmura is not connected/);
  await phone.app.connection.connectChannel();
  await phone.clock.settle();
  // One character over the limit. `submitReview` doesn't measure the text, so the refusal comes
  // from the board and is turned into this sentence.
  expect(await posts.submitReview(5, "x".repeat(1001))).toBe(
    "That review is too long — 1000 characters maximum.",
  );
  expect(await posts.submitReview(5, "Calm")).toBeUndefined();
  expect(boardAt(phone.relay)).toMatch(/2 reviews.*Review 3\/5 · \S+ · browser.*Review 5\/5.*\| Calm/s);
});

test("a code for the board's site is shown once in the official chat, and nothing else that the relay says", async () => {
  const [{ app, clock, log, relay }] = await phones(1, { registered: true });
  const chat = app.conversations.byAccount(app.program.build.official.accountId);
  const unread = chat?.unread ?? 0;
  // Only the first and third may show. The second repeats the first, the fourth has a code with
  // spaces and a dot, the fifth has such a ticket name under a purpose without a wording of its
  // own, and the last belongs to the app's own pass.
  for (const event of [
    { purpose: "idea", otp: "123456", ticket: "T-1" },
    { purpose: "idea", otp: "123456", ticket: "T-1" },
    { purpose: "login", otp: "77A7", ticket: "T-2" },
    { purpose: "idea", otp: "see evil.example", ticket: "T-3" },
    { purpose: "login", otp: "654321", ticket: "at evil.example" },
    { purpose: "app", otp: "111111", ticket: "T-4" },
  ])
    relay.online.emit(app.relayAccountId ?? "", "verify:code", event);
  await clock.settle();
  expect(chat?.messages.filter(({ system }) => system).map(({ text }) => text)).toEqual([
    expect.stringContaining(
      `Someone on ${app.board.host} wants to post a roadmap idea as this account. Code: 123 456 —`,
    ),
    expect.stringMatching(/^Ticket T-2 on \S+ asks you to confirm this account. Code: 77A7 —/),
  ]);
  // Compared with the count from before, since the chat may already hold unread messages.
  expect(chat?.unread).toBe(unread + 2);
  expect(log.join()).not.toMatch(/123456|77A7|111111/);
});
