/*
 * Tests accounts from outside, with devices that call a relay over its HTTP interface and its
 * socket. Each test starts a relay of its own, so limits, accounts and counts of calls don't carry
 * over. Devices made by the same helper are strangers to each other, while a sibling shares the
 * identity of the device it comes from. Where a state would take too long to reach or has to
 * change midway, the test writes to the relay's store or limits directly.
 */
import { expect, test } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import { pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { findNonce } from "#crypto/primitives/proof-of-work.ts";
import { relayAlone } from "#test/relay.ts";

test("an identity registers once, and signs in after that", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const again = await a.call("POST /api/register", a.bundle());
  expect([again.status, JSON.stringify(again.body)]).toEqual([
    422,
    expect.stringContaining("has already been taken"),
  ]);

  // A sibling has the same identity but hasn't registered it, so signing in has to lead to the
  // account that is already there.
  const other = a.sibling();
  expect((await other.signIn()).body.account_id).toBe(a.account.id);
  expect((await other.call("GET /api/me")).body).toMatchObject({ account_id: a.account.id });
  // An identity that was never registered has no account to sign in to.
  expect((await device().signIn()).status).toBe(404);

  // A challenge is worth one answer, whoever gives it.
  const asked = (await a.call("POST /api/login/challenge", { identity_key: a.account.identityKey })).body;
  const answer = (signed: string) =>
    a.call("POST /api/login/verify", { challenge: asked.challenge, signature: a.account.sign(signed) });
  // The order matters: the wrong signature uses the challenge up, so the right one after it fails
  // for the challenge and not for the signature.
  expect((await answer("something else")).body.error).toBe("bad_signature");
  expect((await answer(`velmura.login.v2|${asked.challenge}|${asked.nonce}`)).body.error).toBe(
    "bad_challenge",
  );
});

test("a relay that takes no new accounts lets in whoever is there, with new devices too", async () => {
  const { device } = await relayAlone({ accounts: 2 });
  // Two accounts fill the relay. Only the first is needed again below.
  const [a] = [await device().signUp(), await device().signUp()];
  const late = device();
  const signUp = () => late.call("POST /api/register", late.bundle());
  expect(await signUp()).toMatchObject({ status: 403, body: { error: "beta_full", cap: 2 } });
  // An identity that is already there is told so even when the relay is full, because registering
  // looks for a taken identity before it counts accounts.
  const again = await a.call("POST /api/register", a.bundle());
  expect(again.status).toBe(422);
  const other = a.sibling();
  await other.signIn();
  // The limit counts accounts and not devices, so a second device of an old account still gets in.
  expect((await other.register()).status).toBe(200);
});

test("what an application publishes is accepted, and nothing that its keys didn't sign", async () => {
  const { device } = await relayAlone();
  const identity = VelmuraIdentity.generate();
  const proof = await pqAuth.payload(identity, identity.signedPreKeyPub());
  const prekey = await pqPrekey.publishPayload(identity);
  // Going through JSON leaves plain data, as a request would carry it, which can be changed and
  // compared below.
  const bundle = JSON.parse(JSON.stringify(identity.buildRegistrationBundle(proof, prekey)));
  const a = device();
  bundle.device_pub = toBase64(a.keys.pub);
  // Each entry replaces one thing in an otherwise valid bundle with random bytes, so that a
  // refusal can only come from that change.
  const forged = {
    "a prekey": { signed_prekey: { ...bundle.signed_prekey, public_key: toBase64(randomBytes(32)) } },
    "its post-quantum signature": {
      signed_prekey: { ...bundle.signed_prekey, pq_signature: toBase64(randomBytes(3309)) },
    },
    "a post-quantum prekey": { pq_signed_prekey: { ...prekey, public_key: toBase64(randomBytes(1568)) } },
    "the signing key": { signing_key: toBase64(randomBytes(32)) },
  };
  for (const [what, change] of Object.entries(forged)) {
    expect((await a.call("POST /api/register", { ...bundle, ...change })).body.error, what).toBe(
      "bad_signature",
    );
  }
  // The untouched bundle is accepted after all those refusals, so none of them has left an account
  // behind, or the identity would be taken.
  const { status, body } = await a.call("POST /api/register", bundle);
  expect(status).toBe(201);
  a.token = body.token;

  // A new device without an account asks, so this is what any stranger gets to see.
  const seen = async () => (await device().call(`GET /api/keys/${body.account_id}`)).body;
  const before = await seen();
  expect(before).toMatchObject({
    pq_signed_prekey: prekey,
    signed_prekey: bundle.signed_prekey,
    devices: [],
  });
  await a.call("POST /api/keys/caps", { caps: ["sealed"] });
  await a.call("DELETE /api/keys/pq");
  const after = await seen();
  expect(after.caps).toEqual(["sealed"]);
  expect(after).not.toHaveProperty("pq_signed_prekey");
  // A change to the published keys raises the version.
  expect(after.keymap_v).toBeGreaterThan(before.keymap_v);
  // The prekey that was deleted is put back before the version is read again below. Otherwise
  // publishing it would be a real change and not a repetition.
  expect((await a.call("POST /api/keys/pq", prekey as never)).status).toBe(200);
  expect((await a.call("POST /api/keys/pqauth", proof as never)).status).toBe(200);

  // Programs publish both with each start, signed anew, and nobody may see when that is.
  const { keymap_v } = await seen();
  await a.call(
    "POST /api/keys/pqauth",
    (await pqAuth.payload(identity, identity.signedPreKeyPub())) as never,
  );
  await a.call("POST /api/keys/pq", (await pqPrekey.publishPayload(identity)) as never);
  // Fresh signatures over the same keys leave the version where it was.
  expect((await seen()).keymap_v).toBe(keymap_v);
});

test("each one-time prekey is handed out once", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const taken = [];
  // Four strangers ask for the keys of an account that has three one-time prekeys. The fourth
  // still gets an answer, only without such a key.
  for (let count = 0; count < 4; count++) {
    const { body } = await device().call(`GET /api/keys/${a.account.id}`);
    taken.push(body.one_time_prekey?.key_id);
  }
  expect(taken).toEqual([1, 2, 3, undefined]);
});

test("where work is asked for, it counts once", async () => {
  const { device, relay } = await relayAlone({ workBits: 8 });
  const a = device();
  const b = device();
  // Without any work the relay answers 428, and the device has to fetch a challenge first.
  expect((await a.call("POST /api/register", a.bundle())).status).toBe(428);
  const { challenge, sig, bits } = (await a.call("GET /api/pow")).body;
  const pow = { challenge, sig, nonce: String(findNonce(challenge, bits, 0, 100_000)) };
  expect((await a.call("POST /api/register", { ...a.bundle(), pow })).status).toBe(201);
  // The same solution, sent with another identity, is refused, so work can't be done once and
  // shared.
  expect((await b.call("POST /api/register", { ...b.bundle(), pow })).status).toBe(428);

  const lane = await a.lane();
  expect(lane.joining).toEqual({ status: "error", response: { reason: "pow_required" } });
  // Only the lane's own topic lets anybody in.
  await lane.push("phx_join", {}, "phoenix");
  expect((await lane.push("sealed:send", {})).response.reason).toBe("not_joined");
  // The limit is read anew with each attempt, so the same lane can join without work from here on.
  relay.test.limits.workBits = 0;
  expect((await lane.push("phx_join", {})).status).toBe("ok");
});

test("nobody can ask without end, whatever they show", async () => {
  const { device } = await relayAlone({ callsPerMinute: 3 });
  const ask = async (token: string, address: string) => {
    const asking = device();
    asking.token = token;
    // Whoever calls can write anything into this header. Only the last entry counts, which a proxy
    // in front of the relay would add.
    const headers = { "x-forwarded-for": `made up, ${address}` };
    return (await asking.call("GET /api/health", undefined, headers)).status;
  };
  const statuses = [];
  // Four calls come from one address, each with another token. The fourth is over the limit of 3,
  // so changing tokens doesn't help.
  for (const token of ["", "x", "y", "z"]) statuses.push(await ask(token, "192.0.2.1"));
  expect(statuses).toEqual([200, 200, 200, 429]);
  // Another address still has all its calls, although the made-up first entry is the same.
  expect(await ask("", "192.0.2.2")).toBe(200);
});

test("whoever has a stolen device can't use up the calls of its owner", async () => {
  const { device, relay } = await relayAlone();
  const owner = await device("192.0.2.1").signUp();
  const stolen = owner.sibling();
  // Owner and thief call from different addresses but for the same account, so a count by account
  // alone would shut out both.
  stolen.address = "192.0.2.2";
  await stolen.signIn();
  await stolen.register();
  expect((await owner.call("POST /api/lost/report", { proof: "proof" })).status).toBe(200);
  // The limit drops only now, so that signing up, signing in and reporting aren't refused
  // themselves.
  relay.test.limits.callsPerMinute = 20;
  const statuses = [];
  for (let count = 0; count < 20; count++) statuses.push((await stolen.call("GET /api/devices")).status);
  expect(statuses).toContain(429);
  expect((await owner.call("GET /api/devices")).status).toBe(200);
});

test("an account on which very much has happened is told of the last", async () => {
  const { device, relay } = await relayAlone();
  const owner = await device().signUp();
  for (let count = 1; count <= 1500; count++)
    relay.store.run(
      "INSERT INTO notices (account, kind, at, detail) VALUES (?, 'pin_wrong', ?, '{}')",
      owner.account.id,
      count,
    );
  // The notices were made at 1 to 1500 milliseconds. Asking from 0 would give all of them, but an
  // answer holds 1000.
  const { notices } = (await owner.call("GET /api/security/notices?after=0")).body;
  expect(notices).toHaveLength(1000);
  // The newest has to be among them, so it is the oldest that are left out.
  expect(notices.at(-1).at).toBe(new Date(1500).toISOString());
});

test("a deleted account tells its other devices, and a token that never was doesn't", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const b = await device().signUp();
  const other = a.sibling();
  await other.signIn();
  await other.register();
  // An open connection shows that the deletion reaches a device at once, and not only with its
  // next call.
  const line = await other.connect();
  const proof = "a".repeat(64);
  const old = "b".repeat(64);
  // It is kept for good. A device without the proof of former keys sends an empty one.
  const flood = Array.from({ length: 98 }, () => "\u0001".repeat(200));
  // Of these 100 former proofs only one has the form of a proof. The answer further down has just
  // that one, so the empty one and the flood are dropped.
  expect((await a.call("DELETE /api/account", { proof, former: ["", old, ...flood] })).status).toBe(204);
  await line.closed;
  await expect(other.connect()).rejects.toThrow("401");
  // The token of the other device is still recognised after the deletion, which is why it gets the
  // proof and not just a refusal.
  expect((await other.call("GET /api/me")).body).toEqual({ error: "account_gone", proof, former: [old] });
  // Somebody else's account learns only that there is no such account, and gets no proof.
  expect((await b.call(`GET /api/keys/${a.account.id}`)).body.error).toBe("account_not_found");
  const stranger = device();
  stranger.token = "x";
  expect((await stranger.call("GET /api/me")).body.error).toBe("unauthorized");
});
