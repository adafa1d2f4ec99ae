/*
 * Drives the relay's calls from the apps of test phones and compares what they return or throw.
 * Each test is one sequence on phones of its own: later steps need the tokens, the PIN and the
 * device list that earlier ones left, so steps can't be reordered freely. Where a certain refusal
 * is wanted, `relay.test.answer` puts a fixed answer in place of the relay's for a limited number
 * of requests. Expected times come from the phone's test clock.
 */
import { expect, test } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import { pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Fields } from "#relay/server/requests/calls.ts";
import { hours, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { loginMessageV2 } from "./account-calls.ts";

/**
 * Two different random values of 32 bytes in base64, the form in which the relay takes a PIN here.
 * Plain digits are refused below with "pin_invalid".
 */
const [pin, otherPin] = [1, 2].map(() => toBase64(randomBytes(32))) as [string, string];

/** What went wrong, as a caller sees it. */
async function errorOf(call: Promise<unknown>): Promise<unknown> {
  // Success and failure both become a value. A call that succeeds by mistake gives "none", which
  // then fails the comparison in the test.
  const outcome = await call.then(
    () => undefined,
    (error: Error) => error,
  );
  return outcome ?? "none";
}

/** A device of a new account, or a further one, whose tokens the phone has. */
async function deviceOn({ app, clock, relay }: Phone, first?: PlainDevice): Promise<PlainDevice> {
  // With `first`, the device is a sibling on the same account and signs in; without it, a new
  // account is made. Saving the tokens in the app's store lets the app's next calls go out as this
  // device.
  const device = first?.sibling() ?? new PlainDevice(relay.url, undefined, () => clock.now());
  await (first ? device.signIn() : device.signUp());
  await app.secureStore.token.save(device.token);
  await app.secureStore.deviceToken.save(device.deviceToken);
  return device;
}

/**
 * Gives the first three arguments of `loginVerify`, in its order. The identity signs the challenge
 * together with the nonce, while the app's own device signs for the account and the nonce. Each
 * call fetches a challenge of its own.
 */
async function challenge({ app }: Phone, identityKey: string, sign: (message: Uint8Array) => string) {
  const { accountId, challenge, nonce } = await app.relay.loginChallenge(identityKey);
  const device = await app.devices.signedLogin(accountId, nonce);
  return [challenge, sign(loginMessageV2(challenge, nonce)), device] as const;
}

test("an identity registers after the work that is asked for, and from then on it signs in", async () => {
  const [phone] = await phones(1);
  const { app, relay } = phone;
  const identity = VelmuraIdentity.generate();
  const device_pub = toBase64((await app.devices.signing()).pub);
  const bundle = { ...identity.buildRegistrationBundle(), device_pub };
  relay.test.limits.workBits = 4;
  // Only the first request for work fails. The app then registers without it, is answered 428,
  // gets the work and registers again, which makes the four log entries expected below.
  relay.test.answer("/api/pow", 503, {}, { times: 1 });
  const { accountId, token } = await app.relay.register(bundle);
  // The group captures nothing, so each matching line adds a single string, and other lines add
  // none. `/api/pow","s":503` loses its first five characters and becomes "pow 503".
  const asked = phone.log.flatMap((line) => /\/api\/(?:pow|register)","s":\d+/.exec(line) ?? []);
  expect(asked.map((line) => line.slice(5).replace('","s":', " "))).toEqual([
    "pow 503",
    "register 428",
    "pow 200",
    "register 201",
  ]);

  expect(await errorOf(app.relay.register(bundle))).toMatchObject({ message: "identity already registered" });
  const sign = (message: Uint8Array) => toBase64(identity.sign(message));
  const answer = await challenge(phone, bundle.identity_key, sign);
  expect(await app.relay.loginVerify(...answer)).toMatchObject({ accountId, share: undefined });

  // Neither `register` nor `loginVerify` stores a token, so `me` stays unauthorized until the test
  // saves one. The token from the registration still works after the later sign-in.
  expect(await errorOf(app.relay.me())).toMatchObject({ message: "unauthorized" });
  await app.secureStore.token.save(token);
  expect(await app.relay.me()).toBe(accountId);

  const prekey = await pqPrekey.publishPayload(identity);
  const proof = await pqAuth.payload(identity, identity.signedPreKeyPub());
  if (!prekey || !proof) throw new Error("no post-quantum keys");
  // The relay doesn't know yet who signed it.
  expect(await app.relay.putPqPrekey(prekey)).toBe(false);
  // The order matters: the relay takes the prekey only once it has this proof. A refusal arrives
  // as false and not as an error, so the same prekey can simply be sent again.
  expect(await app.relay.putPqAuth(proof)).toBe(true);
  expect(await app.relay.putPqPrekey(prekey)).toBe(true);
  expect(await app.relay.putCaps()).toBe(true);
  const { identity_key, signing_key, one_time_prekeys, signed_prekey } = bundle;
  const published = await app.relay.fetchBundle(accountId);
  expect(published).toMatchObject({
    identity_key,
    signing_key,
    pq_signed_prekey: prekey,
    caps: ["sealed", "x3v2"],
  });
  const [first] = one_time_prekeys;
  // The relay hands out the first of the prekeys that were registered. The identity key has to
  // match the one in the answer, or `readOneTimePrekey` gives nothing.
  expect(await app.relay.takeOneTimePrekey(accountId, identity_key)).toEqual({
    id: first?.key_id,
    pub: fromBase64(first?.public_key ?? ""),
  });
  // The two fields come from different calls: the public key from the registration, the
  // post-quantum signature from `putPqAuth`.
  expect(published.signed_prekey).toMatchObject({
    public_key: signed_prekey.public_key,
    pq_signature: proof.spk_pq_signature,
  });
  expect(await app.relay.deletePqPrekey()).toBe(true);
  expect((await app.relay.fetchBundle(accountId)).pq_signed_prekey).toBeUndefined();
  expect(await app.relay.rotationChain(accountId)).toEqual([]);
});

test("a refused registration says what stands in its way", async () => {
  const [{ app, relay }] = await phones(1);
  const bundle = { ...VelmuraIdentity.generate().buildRegistrationBundle(), device_pub: "" };
  // Shows how each answer is read. A cap of 250.7 is cut to 250, and a missing one counts as 0.
  // Status 410 is enough without an error code. The endpoint is trimmed, and a blank one doesn't
  // count as a move, so that answer falls through to the general text.
  const refusals: [status: number, body: Fields, error: object][] = [
    [403, { error: "beta_full", cap: 250.7 }, { message: "beta_full", cap: 250 }],
    [403, { error: "beta_full" }, { cap: 0 }],
    [403, { error: "desktop_signup_closed" }, { message: "desktop_signup_closed" }],
    [451, { error: "region_unavailable" }, { message: "region_unavailable" }],
    [410, {}, { message: "identity_rotated" }],
    [
      421,
      { error: "account_moved", endpoint: " cell " },
      { message: "account_moved:cell", endpoint: "cell" },
    ],
    [
      421,
      { error: "account_moved", endpoint: " " },
      { message: expect.stringMatching(/^register failed \(421\): \{/) },
    ],
    [422, { error: "taken" }, { message: 'register failed (422): {"error":"taken"}' }],
    [428, {}, { message: "register failed (428): {}" }],
  ];
  for (const [status, body, error] of refusals) {
    // One answer per round, used up by the call below, so that no entry meets the answer of the
    // one before.
    relay.test.answer("/api/register", status, body, { times: 1 });
    expect(await errorOf(app.relay.register(bundle))).toMatchObject(error);
  }
});

test("devices let each other in, and are turned away", async () => {
  const [phoneA, phoneB] = await phones(2);
  const a = phoneA.app.relay;
  const b = phoneB.app.relay;
  const first = await deviceOn(phoneA);
  const second = await deviceOn(phoneB, first);
  // From now on a further device has to be let in. Its registration first gives a request and no
  // device token; after the first device has agreed, the same registration gives the token and no
  // request.
  expect(await a.setDeviceApproval(true)).toBe(true);
  const { request, deviceToken } = await b.registerDevice(second.presented());
  expect([request, deviceToken]).toEqual([expect.objectContaining({ device_id: second.id }), undefined]);
  const listed = await a.listDevices();
  expect(listed).toMatchObject({ approval: true, requests: [request], device_list: null, link_v3: true });
  expect(listed.devices).toMatchObject([
    { device_id: first.id, is_primary: true, cert: first.certificate() },
  ]);
  const id = String(request?.request);
  await a.answerDeviceRequest(id, true);
  // An answered request is gone, so the decision can't be turned round afterwards.
  expect(await errorOf(a.answerDeviceRequest(id, false))).toMatchObject({ message: "no_request" });
  const admitted = await b.registerDevice(second.presented());
  expect(admitted).toEqual({ request: undefined, deviceToken: expect.any(String), replaced: [] });
  await phoneB.app.secureStore.deviceToken.save(admitted.deviceToken);
  // The device has only just been admitted and the clock hasn't been moved, so the whole 72 hours
  // remain, which are 259,200 seconds.
  expect(await errorOf(b.revokeDevice(first.id))).toMatchObject({
    message: "device_too_new",
    settlesIn: 72 * 3600,
  });

  // The label is covered by the signature, so changing it alone is enough to be refused.
  const forged = b.registerDevice({ ...second.presented(), label: "Mac" });
  expect(await errorOf(forged)).toMatchObject({ name: "RelayException", code: "bad_signature" });
  const list = first.deviceList(1, [first, second]);
  expect(await a.putDeviceList(list)).toBe(1);
  // A list whose number the relay already holds is refused, even when nothing in it has changed.
  expect(await errorOf(a.putDeviceList(list))).toMatchObject({ message: "dl_seq" });
  expect((await b.fetchBundle(first.account.id)).device_list).toMatchObject(list);
  await a.revokeDevice(second.id);
  expect((await a.fetchBundle(first.account.id)).devices.map((device) => device.device_id)).toEqual([
    first.id,
  ]);
  // This 404 has no error code, so `notByRelay`, which comes first in `askKeys`, takes it for an
  // answer from something on the way. The account must not be thought gone because of it.
  phoneA.relay.test.answer("/api/keys", 404, {}, { times: 1 });
  expect(await errorOf(a.fetchBundle(first.account.id))).toMatchObject({ code: "answered" });
  const gone = a.fetchBundle("nobody/../me");
  expect(await errorOf(gone)).toMatchObject({
    message: 'fetchBundle failed (404): {"error":"account_not_found"}',
  });
});

test("a device is linked through what both leave at the relay, and signs in with its own key", async () => {
  const [phoneA, phoneB] = await phones(2);
  const a = phoneA.app.relay;
  const b = phoneB.app.relay;
  const holder = await deviceOn(phoneA);
  const linked = holder.sibling();
  // Nothing left yet is an ordinary result, not an error. `putProvision` sends the id in the body
  // and `takeProvision` in the path, so the blob below is found only if "../rid" comes through the
  // path unchanged.
  expect([await a.takeLinkOffer("../rid"), await b.takeProvision("../rid")]).toEqual([undefined, undefined]);
  await b.putLinkOffer("../rid", "offer");
  expect(await errorOf(b.putLinkOffer("../rid", "another"))).toMatchObject({ name: "ProvisionTaken" });
  expect(await a.takeLinkOffer("../rid")).toBe("offer");
  await a.linkDevice(linked.record({ role: "linked" }));
  expect(await errorOf(a.linkDevice({ ...linked.record(), cert: undefined }))).toMatchObject({
    message: "cert_required",
  });

  // Two refusals are as many as `putProvision` waits out. Without a retry-after header it sleeps 5
  // seconds after each, so skipping 10 seconds is just enough. The call can't be awaited before
  // the skip, since its sleeps depend on this clock.
  phoneA.relay.test.answer("/api/provision", 429, {}, { times: 2 });
  const leaving = a.putProvision("../rid", "sealed");
  await phoneA.clock.skip(seconds(10));
  await leaving;
  expect(await b.takeProvision("../rid")).toBe("sealed");
  expect(await errorOf(a.putProvision("../rid", "another"))).toMatchObject({ name: "ProvisionTaken" });

  const { challenge, nonce } = await b.loginDeviceChallenge(holder.account.id, linked.id);
  const signature = linked.signedLogin(nonce);
  expect(await b.loginDeviceVerify(challenge, signature)).toEqual({
    accountId: holder.account.id,
    token: expect.any(String),
    deviceToken: expect.any(String),
  });
  expect(await errorOf(b.loginDeviceVerify(challenge, signature))).toMatchObject({
    message: "device_unlisted",
  });
});

test("the PIN guards the account, and its people hear of it", async () => {
  const [phoneA, phoneB] = await phones(2);
  const { app, clock } = phoneA;
  const { relay } = app;
  const first = await deviceOn(phoneA);
  const second = await deviceOn(phoneB, first);
  await second.register();
  const shares = await relay.putPin(pin, "");
  expect(await relay.checkPin(pin)).toEqual(shares);
  expect(await errorOf(relay.putPin("1234", ""))).toMatchObject({ message: "pin_invalid" });
  expect(await errorOf(relay.checkPin(otherPin))).toMatchObject({ message: "pin_wrong", triesLeft: 4 });
  await relay.putPinRecovery("key");

  const { identityKey } = first.account;
  // Takes a new challenge for every attempt, so that none of the refusals below can come from one
  // that was used before.
  const verify = async (answer = {}) =>
    relay.loginVerify(
      ...(await challenge(phoneA, identityKey, (message) => first.account.sign(message))),
      answer,
    );
  // The reset takes seven days from its start. The exact comparisons hold as long as nothing moves
  // the clock in between.
  const dueAt = clock.now() + hours(7 * 24);
  expect(await errorOf(verify())).toMatchObject({ message: "pin_required" });
  // The start of a reset is thrown as an error too: `pinError` makes one of a 202 that carries a
  // due time.
  expect(await errorOf(verify({ reset: "start" }))).toMatchObject({
    message: "reset_started",
    resetDueAt: dueAt,
  });
  expect(await errorOf(verify({ pin, reset: "complete" }))).toMatchObject({ resetDueAt: dueAt });
  const [asked, signature] = await challenge(phoneA, identityKey, (message) => first.account.sign(message));
  expect(await relay.pinStatus(asked, signature)).toEqual({
    recoverySet: true,
    resetDone: false,
    resetDueAt: dueAt,
  });
  await relay.cancelPinReset();
  // The recovery key stands in for the PIN and sets a new one. From here on `otherPin` is in
  // force, while the shares stay the same, which is why there is no previous share to fetch below.
  expect(await verify({ recovery: "key", newPin: otherPin })).toMatchObject(shares);
  await relay.deletePinRecovery();
  expect(await relay.previousShare()).toBeUndefined();

  const blocked = { deviceId: second.id, pin: otherPin, newPin: pin, proofs: { proof: "proof" } };
  const renewed = await relay.notMe(blocked);
  expect(renewed.blockedUntil).toBe(clock.now() + hours(30 * 24));
  // `notMe` has replaced this device's token but only returns the new ones, so calls fail until
  // the test stores them.
  expect(await errorOf(relay.me())).toMatchObject({
    message: expect.stringMatching(/^me failed \(401\): \{/),
  });
  await app.secureStore.token.save(renewed.token);
  await app.secureStore.deviceToken.save(renewed.deviceToken);
  // Unlike the recovery above, `notMe` brings a new share, and the one until now moves to the
  // former ones, so that earlier backups can still be opened.
  expect(renewed.shares.former).toEqual([shares.share]);
  // The device that was turned away can still ask about itself, and finds the proof that was
  // handed to `notMe`.
  expect(await phoneB.app.relay.lostCheck(second.id)).toEqual({
    pending: undefined,
    flag: { targets: [second.id], proof: "proof" },
  });

  const { notices, ...facts } = await relay.securityNotices();
  expect(notices.at(-1)).toEqual({
    id: expect.any(Number),
    kind: "device_blocked",
    at: clock.now(),
    detail: expect.objectContaining({ device_id: second.id }),
  });
  expect(facts).toMatchObject({ pinSet: true, recoverySet: false, resetDueAt: undefined });
  await relay.cancelPreviousShare();

  // The refused attempt leaves the account as it was. The PIN that counts is `pin` again, since
  // `notMe` set it as the new one.
  expect(await errorOf(relay.deleteAccount())).toMatchObject({ message: "pin_required" });
  await relay.deleteAccount(pin);
  expect(await errorOf(relay.me())).toMatchObject({ message: "account_gone" });
});
