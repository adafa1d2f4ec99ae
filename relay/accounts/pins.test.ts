/*
 * Tests the PIN of an account through the relay's calls: signing in, guessing, changing,
 * resetting, and getting in by a passkey instead. Most tests start with device `a`, which signs up
 * and sets a PIN, and let its siblings come as newcomers or thieves. The `share` in the answers
 * shows what a step did to the account: a changed PIN keeps it, while a reset or "not me" gives a
 * new one and the old one is handed out as `former` or waits. Time passes only when the clock
 * jumps.
 */
import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { hours } from "#test/clock.ts";
import type { PlainDevice } from "#test/plain/plain-device.ts";
import { relayAlone } from "#test/relay.ts";

/**
 * The relay takes a PIN as 32 bytes in base64. One typed plainly, like "1234", is refused as
 * `bad_pin` below.
 */
const [pin, other, third] = [1, 2, 3].map(() => toBase64(randomBytes(32))) as [string, string, string];

/**
 * Notices come oldest first, so this gives the earliest one of its kind, or undefined.
 */
async function noticeOf(device: PlainDevice, kind: string) {
  const { body } = await device.call("GET /api/security/notices?after=0");
  return body.notices.find((notice: { kind: string }) => notice.kind === kind);
}

test("the words alone don't let anybody in once there is a PIN, and guessing ends soon", async () => {
  const { device, clock } = await relayAlone();
  const a = await device().signUp();
  expect((await a.call("PUT /api/pin", { pin: "1234" })).body.error).toBe("bad_pin");
  const { share } = (await a.call("PUT /api/pin", { pin })).body;
  const thief = a.sibling();
  expect((await thief.signIn()).body.error).toBe("pin_required");
  const answers = [];
  for (let tries = 0; tries < 5; tries++) answers.push((await thief.signIn({ pin: other })).body);
  // Five tries are allowed. The first four wrong ones leave 4, 3, 2 and 1, and the fifth locks,
  // with `until` in place of a number.
  expect(answers.map(({ error, tries_left }) => tries_left ?? error)).toEqual([4, 3, 2, 1, "pin_locked"]);
  // The right PIN is refused too while the lock holds. The answer equals the fifth one, `until`
  // included, so trying during the lock doesn't prolong it.
  expect((await thief.signIn({ pin })).body).toEqual(answers[4]);
  expect(await noticeOf(a, "pin_locked")).toMatchObject({ detail: { until: answers[4].until } });

  // The account's own device isn't locked out by somebody else's guesses.
  expect((await a.call("POST /api/pin/check", { pin })).body).toEqual({ share });
  // The lock ends exactly 24 hours after the last counted try, not a moment later.
  await clock.jump(hours(24));
  expect((await a.sibling().signIn({ pin })).body.share).toBe(share);

  // The owner, who was told of it, changes the PIN, and the other devices sign in with the new one.
  for (let tries = 0; tries < 5; tries++) await thief.signIn({ pin: other });
  // A new PIN also clears the strangers' count. Otherwise the sign-in below would meet the lock
  // from the five guesses just made.
  await a.call("PUT /api/pin", { pin: third });
  expect((await a.sibling().signIn({ pin: third })).body.share).toBe(share);
});

test("a new PIN signs the other devices out, and their old one doesn't count as a guess", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const { share } = (await a.call("PUT /api/pin", { pin })).body;
  const b = a.sibling();
  await b.signIn({ pin });
  await b.register();
  // The first is the PIN in force, the second isn't. Both get the same answer, so a newcomer can't
  // find out the PIN by trying to set one.
  for (const guess of [pin, other]) {
    expect((await b.call("PUT /api/pin", { pin: guess })).body.error).toBe("device_too_new");
  }
  // Opened before the change, to see that the new PIN also ends a connection that is already
  // there.
  const line = await b.connect();
  expect((await a.call("PUT /api/pin", { pin: other })).body).toEqual({ share });
  await line.closed;
  expect((await b.call("GET /api/me")).status).toBe(401);
  // Changed a second time, so that there are two former PINs. Both are known as such, which is why
  // each answer still says five tries.
  await a.call("PUT /api/pin", { pin: third });
  for (const old of [pin, other])
    expect((await b.signIn({ pin: old })).body).toEqual({ error: "pin_wrong", tries_left: 5 });
  expect((await b.signIn({ pin: third })).body.share).toBe(share);
});

test("whoever signs in again and again leaves little at the relay, however often the PIN changes", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  await a.call("PUT /api/pin", { pin });
  for (const [now, next] of [
    [pin, other],
    [other, third],
  ] as const) {
    for (let times = 0; times < 60; times++) {
      const newcomer = a.sibling();
      await newcomer.signIn({ pin: now });
      // Asked of the last of the 60 only: the limit must not shut out whoever has just signed in.
      if (times === 59) expect((await newcomer.call("GET /api/me")).status).toBe(200);
    }
    expect((await a.call("PUT /api/pin", { pin: next })).status).toBe(200);
  }
  // There were 120 sign-ins in two rounds, besides the device of `a`. Fewer than 110 rows means
  // that older tokens go when new ones come.
  expect(relay.store.all("SELECT 1 FROM tokens").length).toBeLessThan(110);
});

test("a forgotten PIN is replaced after seven days, unless a device of the account objects", async () => {
  const { device, clock } = await relayAlone();
  const a = await device().signUp();
  const { share } = (await a.call("PUT /api/pin", { pin })).body;
  const b = a.sibling();
  const started = await b.signIn({ reset: "start" });
  // Seven days are 168 hours from the start, and the status tells the same time later on.
  const due = new Date(clock.now() + hours(7 * 24)).toISOString();
  expect(started).toMatchObject({ status: 202, body: { reset_due_at: due } });
  expect((await b.signIn({ reset: "status" })).body).toEqual({ recovery_set: false, reset_due_at: due });
  // An objection ends the reset for good. The next one starts its seven days anew.
  await a.call("DELETE /api/pin/reset");
  expect((await b.signIn({ reset: "complete", pin: other })).body.error).toBe("no_reset");

  await b.signIn({ reset: "start" });
  expect((await b.signIn({ reset: "complete", pin: other })).body.error).toBe("reset_not_due");
  await clock.jump(hours(7 * 24));
  const done = await b.signIn({ reset: "complete", pin: other });
  // Whoever resets proves no knowledge of the old PIN, so the account gets another share and the
  // former one is held back.
  expect(done.body.share).not.toBe(share);
  await b.register();
  // 425 says that it is too early: the share exists, but isn't given out yet.
  expect((await b.call("GET /api/pin/previous-share")).status).toBe(425);
  // `b` came in by the reset itself. It may not delete the old share, while `a`, which was there
  // before, can do so below.
  expect((await b.call("DELETE /api/pin/previous-share")).body.error).toBe("device_after_reset");
  // The share is released 23 days after the reset was completed, which makes 30 days from its
  // start.
  await clock.jump(hours(23 * 24));
  expect((await b.call("GET /api/pin/previous-share")).body).toEqual({ share });
  expect(await noticeOf(b, "old_backups_back")).toBeDefined();
  expect((await a.call("DELETE /api/pin/previous-share")).status).toBe(200);
  expect((await b.call("GET /api/pin/previous-share")).status).toBe(404);
});

test("a reset may end with the PIN from before, and its end is answered again", async () => {
  const { device, clock } = await relayAlone();
  const a = await device().signUp();
  await a.call("PUT /api/pin", { pin });
  const b = a.sibling();
  await b.signIn({ reset: "start" });
  await clock.jump(hours(7 * 24));
  const { share } = (await b.signIn({ reset: "complete", pin })).body;
  // The same request once more, as a device sends it when the first answer was lost. It gives the
  // same share and no error.
  expect((await b.signIn({ reset: "complete", pin })).body.share).toBe(share);
  expect((await b.signIn({ pin })).body.share).toBe(share);
  expect((await b.signIn({ reset: "status" })).body.reset_done).toBe(true);
  // That is no way to guess it without end.
  expect((await b.signIn({ reset: "complete", pin: other })).body).toEqual({
    error: "pin_wrong",
    tries_left: 4,
  });

  // A new start takes the place of the finished reset. After the objection the old end isn't
  // answered again either, even with the right PIN.
  await b.signIn({ reset: "start" });
  await a.call("DELETE /api/pin/reset");
  expect((await b.signIn({ reset: "complete", pin })).body.error).toBe("no_reset");
});

// `old` names the PIN that the new one is to replace, and the change is refused if another one is
// in force by then.
test("a PIN that had to wait takes the place of the one it was to replace, and of no other", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  await a.call("PUT /api/pin", { pin });
  expect((await a.call("PUT /api/pin", { pin: other, old: pin })).status).toBe(200);
  expect((await a.call("PUT /api/pin", { pin: third, old: pin })).body.error).toBe("pin_wrong");
  // The first change again. `other` is already in force, so repeating it succeeds although `old`
  // no longer fits.
  expect((await a.call("PUT /api/pin", { pin: other, old: pin })).status).toBe(200);
});

test("a passkey stands in for the PIN, once it was registered", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const { share } = (await a.call("PUT /api/pin", { pin })).body;
  const b = a.sibling();
  expect((await b.signIn({ recovery: "key", new_pin: other })).body.error).toBe("no_recovery");
  await a.call("PUT /api/pin/recovery", { recovery: "key" });
  expect((await b.signIn({ recovery: "wrong", new_pin: other })).body.error).toBe("pin_wrong");
  // The wrong passkey above was the first of five tries. These four use up the rest, since both
  // kinds of guess share one count.
  for (let tries = 0; tries < 4; tries++) await b.signIn({ pin: third });
  for (const guess of [{ pin }, { recovery: "wrong", new_pin: other }])
    expect((await b.signIn(guess)).body.error).toBe("pin_locked");
  // The right passkey gets in despite the lock, sets the new PIN and keeps the share.
  expect((await b.signIn({ recovery: "key", new_pin: other })).body.share).toBe(share);
  expect((await a.sibling().signIn({ pin: other })).status).toBe(200);

  const slot = "/api/recovery/slot";
  expect((await a.call(`PUT ${slot}`, { tag: "mine", blob: "words" })).status).toBe(200);
  // The slot belongs to the tag that filled it. Another tag can neither overwrite nor delete it,
  // yet reading needs no tag.
  expect((await b.call(`PUT ${slot}`, { tag: "other", blob: "x" })).status).toBe(403);
  expect((await b.call(`DELETE ${slot}`, { tag: "other" })).status).toBe(404);
  expect((await b.call(`GET ${slot}`)).body).toEqual({ blob: "words" });
});

test("'not me' turns a device away, signs out the rest and renews what guards the backups", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  const { share } = (await a.call("PUT /api/pin", { pin })).body;
  const thief = a.sibling();
  const b = a.sibling();
  for (const one of [thief, b]) {
    await one.signIn({ pin });
    await one.register();
  }
  const line = await thief.connect();
  // It was reported lost before.
  relay.store.run(
    "INSERT INTO blocks (account, device, until, proof, only_reported) VALUES (?, ?, 0, 'proof', 1)",
    a.account.id,
    thief.id,
  );
  const accuse = (given: string) =>
    a.call("POST /api/security/not-me", { device_id: thief.id, pin: given, new_pin: third, proof: "proof" });
  // With a wrong PIN nothing happens to the accused device. The try counts against `a`, whose five
  // become four.
  expect((await accuse(other)).body).toEqual({ error: "pin_wrong", tries_left: 4 });
  const { body } = await accuse(pin);
  await line.closed;
  // The accuser is signed out like the rest and goes on with the tokens from the answer. Without
  // taking them over, its later calls would fail.
  expect((await a.call("GET /api/me")).status).toBe(401);
  a.token = body.token;
  a.deviceToken = body.device_token;
  expect(body.former).toEqual([share]);
  expect((await b.call("GET /api/me")).status).toBe(401);
  // `a` and `b` remain. `b` has lost its token but not its place on the list, while the thief has
  // lost both.
  expect((await a.call(`GET /api/keys/${a.account.id}`)).body.devices).toHaveLength(2);

  // Nobody who has just come takes away what opens the backups from before.
  const guest = a.sibling();
  await guest.signIn({ pin: third });
  await guest.register();
  await guest.call("DELETE /api/pin/previous-share");
  expect((await guest.signIn({ pin: third })).body).toMatchObject({ share: body.share, former: [share] });

  // It can do nothing any more but hear that it is to erase itself, and say that it did, also once that report is taken back.
  expect((await a.call("DELETE /api/lost/report", { pin: third })).status).toBe(200);
  // Cancelling lifts only blocks that come from a report. This one began as such, but "not me" has
  // made it a block that stays.
  expect((await thief.connect()).joining.response.reason).toBe("device_blocked");
  expect((await thief.call("GET /api/devices")).body.error).toBe("device_blocked");
  expect((await thief.call(`GET /api/lost/check/${thief.id}`)).body).toEqual({
    flag: { targets: [thief.id], proof: "proof" },
  });
  expect((await thief.call(`DELETE /api/devices/${a.id}`)).body.error).toBe("device_blocked");
  expect((await thief.call(`DELETE /api/devices/${thief.id}`)).status).toBe(200);
  await thief.signIn({ pin: third });
  // Knowing the new PIN doesn't help: the block is on the device, not on its token.
  expect((await thief.register()).body.error).toBe("device_blocked");
});

test("nobody who was put out or has left comes back by a passkey of theirs, and the owner's own still counts", async () => {
  const { clock, device } = await relayAlone();
  const a = await device().signUp();
  await a.call("PUT /api/pin", { pin });
  /** Gives why the key lets nobody in, once the thief is out and the PIN is another one. */
  const putOut = async (
    recovery: string,
    by: "owner" | "thief",
    how:
      | "left"
      | "lost"
      | "lost after a new PIN"
      | "not me"
      | "removed"
      | "removed after a new PIN"
      | "removed after a reset"
      | "removed before a reset",
  ) => {
    const thief = a.sibling();
    await thief.signIn({ pin });
    await thief.register();
    // Gives the thief's device time to settle, so that the relay accepts a passkey from it.
    await clock.jump(hours(73));
    expect((await (by === "thief" ? thief : a).call("PUT /api/pin/recovery", { recovery })).status).toBe(200);
    const reset = async () => {
      await a.signIn({ reset: "start" });
      await clock.jump(hours(7 * 24 + 1));
      await a.signIn({ reset: "complete", pin: other });
    };
    if (how !== "not me") {
      if (how.endsWith("after a new PIN")) await a.call("PUT /api/pin", { pin: other });
      if (how.endsWith("after a reset")) await reset();
      if (how.startsWith("lost")) await a.call("POST /api/lost/report", { proof: "proof" });
      else await (how === "left" ? thief : a).call(`DELETE /api/devices/${thief.id}`);
      // In the cases without a reset the PIN changes only now, after the thief is out. The order
      // matters, as the passkey must be gone whether the PIN changes before or after.
      if (how.endsWith("before a reset")) await reset();
      else if (!how.endsWith("after a reset")) await a.call("PUT /api/pin", { pin: other });
    } else {
      const accusation = { device_id: thief.id, pin, new_pin: other };
      const { body } = await a.call("POST /api/security/not-me", accusation);
      a.token = body.token;
      a.deviceToken = body.device_token;
    }
    // A fresh device tries the passkey. Undefined means that it got in, `no_recovery` that the key
    // no longer counts.
    const { error } = (await a.sibling().signIn({ recovery, new_pin: third })).body;
    // Each round begins by signing in with `pin`, so it has to be in force again.
    await a.call("PUT /api/pin", { pin });
    return error;
  };
  expect(await putOut("1", "owner", "not me")).toBeUndefined();
  expect(await putOut("2", "thief", "not me")).toBe("no_recovery");
  expect(await putOut("3", "owner", "removed")).toBeUndefined();
  expect(await putOut("4", "thief", "removed")).toBe("no_recovery");
  expect(await putOut("5", "thief", "left")).toBe("no_recovery");
  expect(await putOut("6", "thief", "removed after a new PIN")).toBe("no_recovery");
  expect(await putOut("7", "thief", "lost")).toBe("no_recovery");
  expect(await putOut("8", "thief", "lost after a new PIN")).toBe("no_recovery");
  expect(await putOut("9", "thief", "removed before a reset")).toBe("no_recovery");
  expect(await putOut("10", "thief", "removed after a reset")).toBe("no_recovery");
  expect(await putOut("11", "owner", "removed before a reset")).toBeUndefined();
  expect(await noticeOf(a, "pin_recovery_removed")).toBeDefined();
});

test("nobody who signed in with the former PIN joins once a reset or a passkey has replaced it", async () => {
  const { clock, device } = await relayAlone();
  const a = await device().signUp();
  await a.call("PUT /api/pin", { pin });
  await a.call("PUT /api/pin/recovery", { recovery: "key" });
  const removed = a.sibling();
  await removed.signIn({ pin });
  await removed.register();
  await a.call(`DELETE /api/devices/${removed.id}`);
  for (const how of ["reset", "passkey"]) {
    // The rounds build on each other: the reset leaves `other` as the PIN, with which the second
    // round signs in.
    const now = how === "reset" ? pin : other;
    const newcomer = a.sibling();
    // Both sign in while the PIN still holds. What is tested is whether that sign-in outlives the
    // PIN.
    for (const one of [newcomer, removed]) expect((await one.signIn({ pin: now })).status, how).toBe(200);
    const owner = a.sibling();
    if (how === "reset") {
      await owner.signIn({ reset: "start" });
      await clock.jump(hours(7 * 24));
      await owner.signIn({ reset: "complete", pin: other });
    } else await owner.signIn({ recovery: "key", new_pin: third });
    expect((await newcomer.register()).status, how).toBe(401);
    // A device that was a member once and was removed gets no further than a new one.
    expect((await removed.register({ again: true })).status, how).toBe(401);
    expect((await owner.register()).status, how).toBe(200);
    expect((await a.call("GET /api/me")).status, how).toBe(200);
  }
});

test("newcomers share their tries, so that more devices bring no more guesses", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  await a.call("PUT /api/pin", { pin });
  const left = [];
  for (let count = 0; count < 3; count++) {
    const b = a.sibling();
    await b.signIn({ pin });
    await b.register();
    left.push(b);
  }
  const answers = [];
  for (const one of left)
    answers.push((await one.call("POST /api/pin/check", { pin: other })).body.tries_left);
  // Each device guesses once, but the count goes on from one to the next. The settled device `a`
  // has its own and still starts from five.
  expect(answers).toEqual([4, 3, 2]);
  expect((await a.call("POST /api/pin/check", { pin: other })).body.tries_left).toBe(4);
});

test("a share that waits after a reset is still released when the next one is renewed too", async () => {
  const { device, clock } = await relayAlone();
  const a = await device().signUp();
  const { share } = (await a.call("PUT /api/pin", { pin })).body;
  const b = a.sibling();
  await b.signIn({ reset: "start" });
  await clock.jump(hours(7 * 24));
  await b.signIn({ reset: "complete", pin: other });
  await b.register();
  const blocked = { device_id: b.id, pin: other, new_pin: third };
  const { body } = await a.call("POST /api/security/not-me", blocked);
  a.token = body.token;
  a.deviceToken = body.device_token;
  // Only the share from the reset is given out at once. The first one is still waiting.
  expect(body.former).toHaveLength(1);
  await clock.jump(hours(23 * 24));
  // The second renewal doesn't start the 23 days again: the first share comes on time and is added
  // after the other.
  expect((await a.call("POST /api/pin/check", { pin: third })).body.former).toEqual([...body.former, share]);
});
