/*
 * Drives a relay through its sockets and calls, and checks what each device hears, in which order
 * and after which failures. Each test starts its own relay with `relayAlone`, signs devices up,
 * sends sealed letters on a lane or open ones on a device's connection, and reads them at the
 * other end. What is heard once is used up, so successive `texts` calls on a line read on from
 * where the last one stopped. Where time matters, the test moves the clock instead of waiting.
 */
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { Line } from "#test/plain/plain-line.ts";
import { relayAlone } from "#test/relay.ts";

const texts = async (line: Line, count: number) =>
  (await line.hears("message:new", count)).map(({ ciphertext }) => ciphertext);

test("what a device doesn't acknowledge comes again at its next join, in order", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const b = await device().signUp();
  const lane = await a.lane();
  const letter = (ciphertext: string) => ({ to: b.account.id, ciphertext, type: "seal" });

  // Sent before b has any connection, so it can only come from the queue. The batch below arrives
  // while b is connected.
  await lane.push("sealed:send", letter("1"));
  const first = await b.connect();
  await lane.push("sealed:send_batch", { items: [letter("2"), letter("3")] });
  const [one, two] = await first.hears("message:new", 3);
  expect([one.ciphertext, two.ciphertext]).toEqual(["1", "2"]);
  // Twice, as when the first one got lost on its way back.
  await first.push("message:ack", { id: two.id });
  // The second acknowledgement finds no row to delete. It must neither fail nor take a neighbour
  // such as "3" with it.
  await first.push("message:ack", { id: two.id });
  await first.break();

  await lane.push("sealed:send", letter("4"));
  // "1" and "3" were already heard on the first connection, but hearing isn't enough: only the
  // acknowledged "2" is gone.
  expect(await texts(await b.connect(), 3)).toEqual(["1", "3", "4"]);
});

test("each device gets its own copy, and only what is for it", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const b = await device().signUp();
  const b2 = b.sibling();
  await b2.signIn();
  await b2.register();
  const lane = await a.lane();
  const lines = [await b.connect(), await b2.connect()] as const;

  await lane.push("sealed:send", { to: b.account.id, ciphertext: "both" });
  await lane.push("sealed:send", { to: b.account.id, ciphertext: "second", dev: b2.id });
  // An ephemeral letter is never stored. Both devices hear it because both connections are already
  // open.
  await lane.push("sealed:send", { to: b.account.id, ciphertext: "now", ephemeral: true });
  await lane.push("sealed:send_group", { to: [a.account.id, b.account.id], ciphertext: "group" });
  expect(await texts(lines[0], 3)).toEqual(["both", "now", "group"]);
  // One more than the first device hears: "second" names this device in `dev`, so no copy is made
  // for the other.
  expect(await texts(lines[1], 4)).toEqual(["both", "second", "now", "group"]);

  // Nobody to go to; but whoever else is in the batch gets it.
  const nobody = { to: b.account.id, ciphertext: "?", dev: "aaaaaaaaaaaa" };
  // A named device that doesn't exist gets no fallback. Only a letter without `dev` may wait for
  // an account's first device.
  expect(await lane.push("sealed:send", nobody)).toMatchObject({ response: { reason: "no_recipient" } });
  const batch = await lane.push("sealed:send_batch", {
    items: [nobody, { to: b.account.id, ciphertext: "last" }],
  });
  // One accepted item is enough for the batch to succeed. The refusal of the other isn't reported,
  // since a refused frame isn't sent again.
  expect(batch.status).toBe("ok");
  expect(await texts(lines[0], 1)).toEqual(["last"]);
});

test("an account that has no device yet loses nothing, and after 30 days the relay forgets", async () => {
  const { device, clock } = await relayAlone();
  const a = await device().signUp();
  const b = device();
  const { body } = await b.call("POST /api/register", b.bundle());
  b.token = body.token;
  b.account.id = body.account_id;
  const lane = await a.lane();

  // The account exists and its token is set, but no device is registered, so the join is refused.
  expect((await b.connect()).joining.response.reason).toBe("device_auth_required");
  // Stored with no device. The registration that follows claims it, which is why the first proper
  // join hears it.
  await lane.push("sealed:send", { to: b.account.id, ciphertext: "early" });
  await b.register();
  const line = await b.connect();
  expect(await texts(line, 1)).toEqual(["early"]);
  await line.close();
  // 30 days are 720 hours. This stops one hour short, and the later jump of two ends one hour past
  // it. "early" is never acknowledged, so only its age can remove it.
  await clock.jump(hours(719));
  const again = await b.connect();
  expect(await texts(again, 1)).toEqual(["early"]);
  await again.close();
  await clock.jump(hours(2));
  await (await a.lane()).push("sealed:send", { to: b.account.id, ciphertext: "late" });
  // Queues are read oldest first, so "early" would be heard here in place of "late" if it were
  // still kept.
  expect(await texts(await b.connect(), 1)).toEqual(["late"]);
});

test("what comes while an account has only a blocked device waits for the next one", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const lost = a.sibling();
  const next = a.sibling();
  await lost.signIn();
  await lost.register();
  await a.call("POST /api/lost/report", { proof: "proof" });
  // Takes away the account's working device, so that the blocked one is all that remains when the
  // letter comes.
  await a.call(`DELETE /api/devices/${a.id}`);
  const lane = await device().lane();
  expect((await lane.push("sealed:send", { to: a.account.id, ciphertext: "meanwhile" })).status).toBe("ok");
  await next.signIn();
  await next.register();
  expect(await texts(await next.connect(), 1)).toEqual(["meanwhile"]);
});

test("what two accounts say to each other without a seal carries the sender", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  const b = await device().signUp();
  const mine = await a.connect();
  const theirs = await b.connect();
  const from = a.account.id;

  await mine.push("message:send", { to: b.account.id, ciphertext: "open" });
  await mine.push("receipt", { to: b.account.id, id: "w1", kind: "read" });
  await mine.push("typing", { to: b.account.id, state: "start" });
  expect(await theirs.hears("message:new")).toMatchObject([{ from, ciphertext: "open" }]);
  expect(await theirs.hears("receipt")).toEqual([{ from, id: "w1", kind: "read" }]);
  expect(await theirs.hears("typing")).toEqual([{ from, state: "start" }]);
  // `toMatchObject` also compares the length of an array, so this shows that the receipt and the
  // typing sign aren't recorded as letters.
  expect(relay.test.received).toMatchObject([{ from, to: [b.account.id], ciphertext: "open" }]);
});

test("two people see each other online once both have asked, and nobody else learns anything", async () => {
  const { clock, device } = await relayAlone();
  const a = await device().signUp();
  const b = await device().signUp();
  const stranger = await device().signUp();
  const mine = await a.connect();
  const theirs = await b.connect();
  const strange = await stranger.connect();
  // Asking is itself part of what is tested: it returns what `line` may see of the others, and
  // also counts as its own side's interest in them.
  const sees = async (line: typeof mine, ...others: (typeof a)[]) => {
    await line.push("presence:get_many", { account_ids: others.map(({ account }) => account.id) });
    const [{ states }] = await line.hears("presence:states");
    return states.map(({ online }: { online: boolean | null }) => online);
  };
  // The answer is ignored. This only makes b ask first, so that a's question below completes the
  // pair.
  await sees(theirs, a);
  expect([await sees(mine, b), await sees(theirs, a)]).toEqual([[true], [true]]);
  expect(await sees(strange, a, b)).toEqual([null, null]);

  // Whichever of the two hides, both directions turn to null: who hides doesn't see the other
  // either.
  for (const hiding of [mine, theirs]) {
    await hiding.push("presence:mode", { private: true });
    expect([await sees(mine, b), await sees(theirs, a)]).toEqual([[null], [null]]);
    await hiding.push("presence:mode", { private: false });
  }
  // Still online after 99 seconds, and unknown after 100, although a has asked again in between.
  await clock.skip(seconds(99));
  expect(await sees(mine, b)).toEqual([true]);
  await clock.skip(seconds(1));
  expect(await sees(mine, b)).toEqual([null]);

  await theirs.push("presence:mode", { private: true });
  await theirs.close();
  const tablet = b.sibling();
  await tablet.signIn();
  await tablet.register();
  // b asks again from a new device that never set a mode. The null below therefore comes from the
  // private mode, which belongs to the account and outlasts the connection that set it.
  await sees(await tablet.connect(), a);
  expect(await sees(mine, b)).toEqual([null]);
});

test("a frame that makes no sense ends its own connection and nothing else", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  // Properly closed brackets, 100,000 levels deep, so the third frame is valid JSON and tests
  // depth rather than syntax.
  const deep = "[".repeat(100_000) + "]".repeat(100_000);
  for (const frame of ["?", "{}", `[null, ${deep}, "elsewhere", "x", {}]`]) {
    // Each bad frame costs its lane, so every round needs a new one.
    const lane = await a.lane();
    lane.say(frame);
    await lane.closed;
  }
  const lane = await a.lane();
  // The same account 2000 times counts as one recipient. A second copy would be heard below in
  // place of "last".
  const group = { to: Array(2000).fill(a.account.id), ciphertext: "once" };
  expect((await lane.push("sealed:send_group", group)).status).toBe("ok");
  await lane.push("sealed:send", { to: a.account.id, ciphertext: "last" });
  expect(await texts(await a.connect(), 2)).toEqual(["once", "last"]);
});

test("what only matters now doesn't pile up for a device that sleeps", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const line = await a.connect();
  const lane = await a.lane();
  line.pause();
  const ciphertext = "x".repeat(900_000);
  // 40 letters of 900,000 characters make 36 million, far more than should be held for a line that
  // isn't reading.
  for (let count = 0; count < 40; count++) {
    await lane.push("sealed:send", { to: a.account.id, ciphertext, ephemeral: true });
  }
  await lane.push("sealed:send", { to: a.account.id, ciphertext: "kept" });
  line.resume();
  let heard = 0;
  while ((await texts(line, 1))[0] !== "kept") heard++;
  // Fewer than 30 of 40 means that at least 11 were dropped. "kept" isn't ephemeral, so it comes
  // in any case and ends the loop.
  expect(heard).toBeLessThan(30);
});

test("a connection lasts as long as somebody is at its other end", async () => {
  const { clock, device, relay } = await relayAlone();
  const a = await device().signUp();
  const b = await device().signUp();
  const line = await a.connect();
  const asleep = await b.connect();
  // A paused line stays open but reads nothing, like a device that vanished without closing.
  asleep.pause();
  await clock.skip(minutes(5));
  expect((await line.push("presence:get", { account_id: "nobody" })).status).toBe("ok");
  expect([a, b].map(({ account }) => relay.online.of(account.id).length)).toEqual([1, 0]);
});

test("of a device's connections the one that was opened last stands, however late the others join", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  // Opens the socket without joining, so that opening and joining can happen in a different order.
  const open = () => Line.open(`${a.relay}/socket/websocket?token=${a.token}`, `queue:${a.account.id}`);
  const late = await open();
  const first = await a.connect();
  const last = await a.connect();
  await first.closed;
  const proof = { device_id: a.id, device_token: a.deviceToken };
  // `late` was opened before the other two and joins after them. If the order of joins decided, it
  // would push out `last`.
  expect((await late.push("phx_join", proof)).response.reason).toBe("in_use_elsewhere");
  expect((await last.push("presence:mode", {})).status).toBe("ok");
});

test("tests can stage what goes wrong between a relay and a device", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  const b = await device().signUp();
  const lane = await a.lane();
  const line = await b.connect();
  const send = (...all: string[]) =>
    Promise.all(all.map((ciphertext) => lane.push("sealed:send", { to: b.account.id, ciphertext })));

  // Each fault is spent on what comes next: "lost" is dropped and "1" passes, "2" comes twice, and
  // "3" and "4" change places.
  relay.test.drop(b.account.id);
  await send("lost", "1");
  relay.test.double(b.account.id);
  await send("2");
  relay.test.reorder(b.account.id);
  await send("3", "4");
  const release = relay.test.hold(b.account.id);
  await send("5");
  // Answered although the hold is on: it keeps back letters, not replies.
  await line.push("presence:get", { account_id: "nobody" });
  expect(await texts(line, 5)).toEqual(["1", "2", "2", "4", "3"]);
  await release();
  expect(await texts(line, 1)).toEqual(["5"]);

  relay.test.refuseNextJoin("app_expired", { until: "2030-01-01T00:00:00Z" });
  // Staged before the refused join, yet still in force at the one after it, while the refusal is
  // used up by the first.
  relay.test.without("sealed_only");
  expect((await b.connect()).joining.response).toEqual({
    reason: "app_expired",
    until: "2030-01-01T00:00:00Z",
  });
  expect((await b.connect()).joining.response.sealed_only).toBe(false);

  // Matches by the start of the path. With `times` at 1 the second call gets the relay's own
  // answer again.
  relay.test.answer("/api/keys", 502, {}, { times: 1 });
  expect((await a.call(`GET /api/keys/${b.account.id}`)).status).toBe(502);
  expect((await a.call(`GET /api/keys/${b.account.id}`)).status).toBe(200);
  relay.test.answer("/socket/websocket", 502);
  await expect(b.connect()).rejects.toThrow("502");
});
