/*
 * Takes accounts through moves to new recovery words, and checks when a move takes effect, who may
 * ask for one and what ends it. Each test starts from settled(), builds a signed request with
 * move() and words with wordsFor(), sends it from a device, and then moves the clock past the
 * wait. A move that is complete shows in sign-ins: the new words work with the new PIN, and the
 * old ones are refused with 410. Steps of time therefore decide the outcome, and some stop a
 * minute short on purpose.
 */
import { expect, test } from "vitest";
import { type RotationLane, rotationStatement } from "#crypto/identity/rotation.ts";
import { ed25519Sign } from "#crypto/primitives/ed25519.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { hours, minutes } from "#test/clock.ts";
import { PlainAccount, type PlainDevice } from "#test/plain/plain-device.ts";
import { relayAlone } from "#test/relay.ts";

const pin = pinOf(1);
const newPin = pinOf(2);
const otherPin = pinOf(3);
const days = (count: number) => hours(24 * count);

/**
 * Has to stay a function declaration: those are hoisted, and the constants above call it before
 * this line is reached.
 */
function pinOf(byte: number): string {
  return toBase64(new Uint8Array(32).fill(byte));
}

/**
 * Gives an account with a PIN, without which no move can be asked for. The four days make its
 * first device clearly older than the ones that join during a test, and age decides between rival
 * requests.
 */
async function settled() {
  const { clock, device, relay } = await relayAlone();
  const owner = await device().signUp();
  await owner.call("PUT /api/pin", { pin });
  await clock.jump(days(4));
  return { clock, device, owner, relay };
}

/** What a device sends to move its account to these words. */
function move(
  asker: PlainDevice,
  to: PlainAccount,
  now: number,
  {
    lane = "fast" as RotationLane,
    from = asker.account,
    cosigned = lane === "fast",
    ...change
  }: {
    lane?: RotationLane;
    from?: PlainAccount;
    cosigned?: boolean;
    seq?: number;
    prev?: string;
    at?: number;
  } = {},
) {
  // The defaults suit an account that has never moved: number 1, following "genesis". The changes
  // are spread last, so a test can spoil a single field and still have the whole text properly
  // signed.
  const msg = rotationStatement.message({
    account: asker.account.id,
    seq: 1,
    prev: "genesis",
    at: Math.floor(now / 1000),
    lane,
    oldIdentityKey: from.identityKey,
    oldSigningKey: toBase64(from.signing.pub),
    oldPqHash: "-",
    newIdentityKey: to.identityKey,
    newSigningKey: toBase64(to.signing.pub),
    newPqHash: "-",
    deviceId: cosigned ? asker.id : "-",
    ...change,
  });
  // The prekey comes from the new words, since the relay checks it against the new keys and not
  // against those in force.
  const { signed_prekey } = to.bundle();
  // Both the old and the new keys sign the same text. The device's signature is added only when
  // cosigned, in step with the device id in the text.
  return {
    rs: {
      msg,
      sig_old_ed: from.sign(msg),
      sig_new_ed: to.sign(msg),
      ...(cosigned && { sig_dev: toBase64(ed25519Sign(new TextEncoder().encode(msg), asker.keys.secret)) }),
    },
    pin,
    new_pin: newPin,
    signed_prekey: signed_prekey ?? null,
    lost_verifier: "lost",
  };
}

/** The same account with other words. */
function wordsFor({ account }: PlainDevice): PlainAccount {
  // Only the id is carried over, so the keys are new while the account stays the same.
  return Object.assign(new PlainAccount(), { id: account.id });
}

test("after its wait a move gives the account new keys, and the old ones open nothing", async () => {
  const { clock, device, owner, relay } = await settled();
  const other = owner.sibling();
  await other.signIn({ pin });
  await other.register();
  const fresh = wordsFor(owner);
  const asked = await owner.call("POST /api/rotation", move(owner, fresh, clock.now()));
  expect(asked).toMatchObject({ status: 202, body: { device: owner.id, lane: "fast" } });
  const moved = Object.assign(owner.sibling(), { account: fresh });
  // The fast lane waits for 24 hours. One minute before that the new words must still be unknown
  // and the move still pending.
  await clock.jump(hours(24) - minutes(1));
  expect((await moved.signIn({ pin: newPin })).status).toBe(404);
  expect((await other.call("GET /api/rotation")).body).toMatchObject({ seq: 0, pending: asked.body });

  await clock.skip(minutes(1));
  // Completing a move ends the tokens of the account's devices, so this one has to sign in again,
  // though it did nothing itself.
  expect((await other.call("GET /api/rotation")).body).toEqual({ error: "unauthorized" });
  expect((await owner.sibling().signIn({ pin })).status).toBe(410);
  // A device from outside the account tries to register the old keys as if they were new. The
  // relay remembers which keys were left, so they can't found another account.
  expect((await device().call("POST /api/register", owner.bundle())).status).toBe(410);
  expect((await moved.signIn({ pin })).body.error).toBe("pin_wrong");
  expect((await moved.signIn({ pin: newPin })).body.account_id).toBe(owner.account.id);
  // The other device had the words, and has only its own key now.
  expect((await other.signInAsDevice()).status).toBe(200);
  const { rotations } = (await device().call(`GET /api/keys/${owner.account.id}/rotations`)).body;
  const [{ committed_at, msg }] = rotations;
  const { at = 0 } = rotationStatement.parse(msg) ?? {};
  // Contacts measure the wait from the time in the statement. That time is rounded down to a
  // second and the wait is added to the relay's own, so the gap is 86,400 seconds or slightly
  // more.
  expect(Date.parse(committed_at) / 1000 - at).toBeGreaterThanOrEqual(86_400);
  expect(relay.test.asked.size).toBeGreaterThan(0);
});

test("whoever can't show enough gets no move", async () => {
  const { clock, owner } = await settled();
  // It joins without any time passing, so it hasn't settled yet. Its request is signed by its own
  // device and is still refused in the fast lane.
  const newcomer = owner.sibling();
  await newcomer.signIn({ pin });
  await newcomer.register();
  const fresh = wordsFor(owner);
  const thief = new PlainAccount();
  const now = clock.now();
  const plain = move(owner, fresh, now);
  // Each case departs in one way from a request that would pass, so the error names that one
  // check. For example, the statement's time may be 10 minutes off, and 11 gives stale_statement.
  const cases: [string, PlainDevice, object][] = [
    ["pin_wrong", owner, { ...plain, pin: otherPin }],
    ["seq_mismatch", owner, move(owner, fresh, now, { seq: 2 })],
    ["seq_mismatch", owner, move(owner, fresh, now, { prev: "0" })],
    ["key_mismatch", owner, move(owner, fresh, now, { from: thief })],
    ["stale_statement", owner, move(owner, fresh, now - minutes(11))],
    ["key_taken", owner, move(owner, owner.account, now)],
    ["not_cosigner", owner, move(owner, fresh, now, { cosigned: false })],
    ["not_cosigner", newcomer, move(newcomer, fresh, now)],
    ["no_recovery", owner, move(owner, fresh, now, { lane: "passkey" })],
    ["bad_signature", owner, { ...plain, rs: { ...plain.rs, sig_new_ed: toBase64(randomBytes(64)) } }],
    ["bad_signature", owner, { ...plain, signed_prekey: thief.bundle().signed_prekey ?? null }],
  ];
  for (const [error, who, body] of cases)
    expect((await who.call("POST /api/rotation", body as never)).body.error, error).toBe(error);
  // No refused request may leave a pending move behind.
  expect((await owner.call("GET /api/rotation")).body).toEqual({ seq: 0 });
});

test("a new PIN ends a move, unless the device that waits for it says what the PIN is with the new words", async () => {
  const { clock, owner } = await settled();
  const other = owner.sibling();
  await other.signIn({ pin });
  await other.register();
  // A newcomer can't ask in the fast lane until it has settled. The jump also puts time between
  // the two devices.
  await clock.jump(days(4));
  const fresh = wordsFor(owner);
  // Both devices send the same two PINs: one for now, and one for after the move. Only from the
  // device that asked for the move does the second one count.
  const change = (device: PlainDevice, to: string) =>
    device.call("PUT /api/pin", { pin: to, moved_pin: pinOf(4) });
  const waits = async () => "pending" in (await other.call("GET /api/rotation")).body;
  await owner.call("POST /api/rotation", move(owner, fresh, clock.now()));
  await change(other, otherPin);
  // The other device changed the PIN, and its word on the later one isn't taken, so the move ends.
  expect(await waits()).toBe(false);

  await owner.signIn({ pin: otherPin });
  // The PIN in force has changed, so the request has to show the new one. It still names newPin
  // for after the move.
  await owner.call("POST /api/rotation", { ...move(owner, fresh, clock.now()), pin: otherPin });
  // It is in force already, and the move has another one with it.
  await change(owner, otherPin);
  await clock.skip(hours(24));
  const moved = Object.assign(owner.sibling(), { account: fresh });
  // The PIN given later has replaced the one in the request. Otherwise newPin would be in force
  // here.
  expect((await moved.signIn({ pin: pinOf(4) })).status).toBe(200);
});

test("a move is stopped by its asker, by the PIN, and by what turns the asker away", async () => {
  const { clock, owner } = await settled();
  const other = owner.sibling();
  await other.signIn({ pin });
  await other.register();
  await clock.jump(days(4));
  const ask = () => other.call("POST /api/rotation", move(other, wordsFor(owner), clock.now()));
  // The order matters: the last entry turns the asker away, after which it couldn't ask for
  // another move.
  const stops: [string, () => Promise<unknown>][] = [
    ["cancelled", () => other.call("POST /api/rotation/veto", {})],
    ["vetoed", () => owner.call("POST /api/rotation/veto", { pin })],
    ["not_me", () => owner.call("POST /api/security/not-me", { device_id: other.id, pin, new_pin: pin })],
  ];
  for (const [why, stop] of stops) {
    expect((await ask()).status, why).toBe(202);
    // Another device needs the PIN to stop a move. The refused try leaves the move waiting, so
    // that the stop below still has one to end.
    expect((await owner.call("POST /api/rotation/veto", {})).body.error).toBe("pin_required");
    await stop();
    const reply = await owner.call("GET /api/security/notices");
    const voided = (reply.body.notices ?? []).filter(
      ({ kind }: { kind: string }) => kind === "rotation_voided",
    );
    // Turning a device away gives the caller new tokens, and the owner here keeps its old one. The
    // reason is therefore compared only where the notices could be read.
    if (reply.status === 200) expect(voided.at(-1).detail).toEqual({ why });
  }
});

test("the device that was there first has its way, and two requests of newcomers lock each other out", async () => {
  const { clock, owner } = await settled();
  const second = owner.sibling();
  const third = owner.sibling();
  // They join four days apart, so each has settled and their order of age is plain.
  for (const one of [second, third]) {
    await one.signIn({ pin });
    await one.register();
    await clock.jump(days(4));
  }
  const ask = async (who: PlainDevice) =>
    (await who.call("POST /api/rotation", move(who, wordsFor(owner), clock.now()))).body;
  await ask(second);
  // The owner was there before the second device, so its request replaces the one that waits.
  expect(await ask(owner)).toMatchObject({ device: owner.id });
  // The third device is younger than the owner, so it can't outrank it. Both requests fall and the
  // account is locked for seven days, for the owner as well.
  expect((await ask(third)).error).toBe("rotation_contested");
  expect((await ask(owner)).error).toBe("rotation_locked");
  // A lock holds only while its end is still ahead, so exactly seven days are enough.
  await clock.jump(days(7));
  expect(await ask(owner)).toMatchObject({ device: owner.id });
});

test("whoever has only the old words neither gets in before a move is complete nor keeps its owner out afterwards", async () => {
  const { clock, owner } = await settled();
  const fresh = wordsFor(owner);
  const thief = owner.sibling();
  expect((await thief.signIn({ reset: "start" })).status).toBe(202);
  await clock.jump(hours(1));
  // In the slow lane no device signs, so the words and the PIN are enough, at the price of a
  // longer wait.
  const body = move(owner, fresh, clock.now(), { lane: "slow" });
  expect((await owner.call("POST /api/rotation", body)).status).toBe(202);
  // The owner's request has cancelled the first reset, so the thief has to start over, and its
  // wait begins after that of the move.
  await thief.signIn({ reset: "start" });
  await clock.jump(days(7) - minutes(30));
  // Seven days and half an hour have passed since the first reset began. Had it not been
  // cancelled, it would have had that long to run.
  expect((await thief.signIn({ reset: "complete", pin: otherPin })).body.error).toBe("reset_not_due");
  // Five wrong tries lock the PIN, so that even the right one is refused. The sign-in at the end
  // shows that this lock doesn't outlast the move.
  for (let tries = 0; tries < 5; tries++) await thief.signIn({ pin: otherPin });
  expect((await thief.signIn({ pin })).body.error).toBe("pin_locked");

  await clock.jump(minutes(31));
  expect((await thief.signIn({ reset: "complete", pin: otherPin })).status).toBe(410);
  const moved = Object.assign(owner.sibling(), { account: fresh });
  expect((await moved.signIn({ pin: newPin })).status).toBe(200);
});

test("words that somebody tries too early, or that two accounts move to, hold up nobody's move", async () => {
  const { clock, device, owner } = await settled();
  const rival = await device().signUp();
  const last = await device().signUp();
  // A move is refused for an account without a PIN, so the two other accounts need one as well.
  for (const one of [rival, last]) await one.call("PUT /api/pin", { pin });
  const fresh = wordsFor(owner);
  // The keys are the owner's new ones, but under the rival's account id, so both moves lead to the
  // same words.
  const same = Object.assign(new PlainAccount(), fresh, { id: rival.account.id });
  const moves: [PlainDevice, PlainAccount][] = [
    [owner, fresh],
    [rival, same],
    [last, wordsFor(last)],
  ];
  for (const [one, to] of moves) {
    expect((await one.call("POST /api/rotation", move(one, to, clock.now()))).status).toBe(202);
    // A minute between requests fixes the order in which they fall due: the owner's, then the
    // rival's, then the last.
    await clock.skip(minutes(1));
  }
  expect(
    (await device().call("POST /api/register", Object.assign(device(), { account: fresh }).bundle())).status,
  ).toBe(422);

  // All three are due by now. The rival's fails because the owner has the keys, and the last one,
  // which comes after it, must be completed all the same.
  await clock.skip(hours(24));
  for (const [one, account] of [moves[0], moves[2]] as typeof moves) {
    const moved = Object.assign(one.sibling(), { account });
    expect((await moved.signIn({ pin: newPin })).body.account_id).toBe(account.id);
  }
  // The rival's move was dropped and not completed, so its old token still works and the notice
  // tells it why.
  const { notices } = (await rival.call("GET /api/security/notices")).body;
  expect(notices.at(-1)).toMatchObject({ kind: "rotation_voided", detail: { why: "key_taken" } });
});
