/*
 * Runs through the life of an account's devices against a relay of its own for each test, with a
 * clock that the tests move forward. Plain devices sign up, register, connect, link and remove
 * each other, and the tests check the answers, the reasons for refusal and the notices. The order
 * of calls matters throughout, since many rules depend on who joined first, who is connected and
 * how much time has gone by.
 */
import { expect, test } from "vitest";
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { mlDsa65 } from "#crypto/primitives/post-quantum.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { hours } from "#test/clock.ts";
import type { PlainDevice } from "#test/plain/plain-device.ts";
import { Line } from "#test/plain/plain-line.ts";
import { relayAlone } from "#test/relay.ts";
import type { Fields } from "../server/requests/calls.ts";

/**
 * Asks for the notices after 0, so that the tests can compare the whole history in order.
 */
async function kinds(device: PlainDevice): Promise<string[]> {
  const { body } = await device.call("GET /api/security/notices?after=0");
  return body.notices.map(({ kind }: { kind: string }) => kind);
}

test("a device joins with records that the account has signed, as often as it likes", async () => {
  const { device, clock } = await relayAlone();
  const a = await device().signUp();
  const { sig_ed, ...unsigned } = a.certificate();
  // Each key is the error that its change must lead to. Every change spoils one thing, so the
  // order of the checks shows: the certificate with a random KEM key keeps its true signature and
  // fails at the hash. A proof that is 48 hours old is beyond the tolerance of one day.
  const forged = {
    bad_signature: { label: "Mac" },
    bad_device_id: { device_id: "aaaaaaaaaaaa" },
    cert_sig: { cert: { ...unsigned, sig_ed: a.account.sign("another text") } },
    cert_device: { cert: a.sibling().certificate() },
    cert_dkem: { cert: { ...unsigned, sig_ed: sig_ed as string, dkem: toBase64(randomBytes(1568)) } },
    device_auth_required: { device_ts: Math.floor((clock.now() - hours(48)) / 1000) },
  };
  for (const [error, change] of Object.entries(forged)) {
    expect((await a.register(change)).body.error).toBe(error);
  }
  const version = async () => (await a.call(`GET /api/keys/${a.account.id}`)).body.keymap_v;
  const before = await version();
  expect((await a.register()).status).toBe(200);
  // Registering again with the same prekey and certificate doesn't count as a change of the
  // account's keys.
  expect(await version()).toBe(before);
  // Only the sign-up has left a notice. The refused attempts and the repeated registration wrote
  // none.
  expect(await kinds(a)).toEqual(["device_added"]);
  await clock.jump(hours(61 * 24));
  // This is the account's only holder. As a linked device it would leave nobody who has that role.
  expect((await a.register({ cert: a.certificate("linked") })).body.error).toBe("cert_last_holder");
});

test("whoever comes back after more than a year learns who has joined meanwhile", async () => {
  const { device, clock } = await relayAlone();
  const a = await device().signUp();
  const thief = a.sibling();
  await thief.signIn();
  await thief.register();
  await clock.jump(hours(400 * 24));
  // The first notice is the device's own joining, the second the thief's, still there after 400
  // days.
  expect(await kinds(a)).toEqual(["device_added", "device_added"]);
});

test("a device list is signed, and follows on the one before", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const put = async (dl: Fields) => (await a.call("PUT /api/devices/list", { dl })).body;
  expect(await put(a.deviceList(1, [a]))).toEqual({ seq: 1 });
  // The list leaves out the only device, yet it gets as far as the number: an account's first
  // device is settled at once, so leaving others out isn't refused as too new.
  expect(await put(a.deviceList(1, []))).toEqual({ error: "dl_seq" });
  // After that one, there could never be another.
  expect(await put(a.deviceList(Number.MAX_SAFE_INTEGER, [a]))).toEqual({ error: "dl_parse" });
  const list = a.deviceList(2, [a]);
  expect(await put({ ...list, sig_ed: a.account.sign("another text") })).toEqual({ error: "dl_sig" });
  // The list that has just failed with a wrong signature passes with the right one, so the failed
  // attempt hasn't used up number 2.
  expect(await put(list)).toEqual({ seq: 2 });
  expect((await a.call("GET /api/devices")).body.device_list).toMatchObject({ ...list, seq: 2 });
});

test("a newcomer can't throw out the others, and a removed device is out", async () => {
  const { device, clock } = await relayAlone();
  const a = await device().signUp();
  const b = a.sibling();
  await b.signIn();
  await b.register();
  const early = await b.call(`DELETE /api/devices/${a.id}`);
  // Nothing of the 72 hours has passed, so all 259200 seconds are left.
  expect(early.body).toEqual({ error: "device_too_new", settles_in: 72 * 3600 });
  // Nor can it leave them out of what contacts are told, or give them other keys there.
  const list = (devices: PlainDevice[]) => b.call("PUT /api/devices/list", { dl: b.deviceList(1, devices) });
  const link = (device: PlainDevice) => b.call("POST /api/devices/link", device.record());
  expect((await list([b])).body.error).toBe("device_too_new");
  // The same newcomer may store a list that names everybody with their present certificates.
  expect((await list([a, b])).status).toBe(200);
  // This sibling takes the id and keys of the first device but brings a certificate that differs
  // in more than its renewal, so it counts as a change to a known device.
  expect((await link(Object.assign(a.sibling(), { id: a.id, keys: a.keys }))).body.error).toBe(
    "device_too_new",
  );
  // A mere renewal for a known device needs no settled caller.
  expect((await link(a)).status).toBe(200);
  // Exactly 72 hours are enough, since a device is refused only while time is left.
  await clock.jump(hours(72));

  const line = await a.connect();
  expect((await b.call(`DELETE /api/devices/${a.id}`)).status).toBe(200);
  await line.closed;
  expect((await a.call("GET /api/me")).body.error).toBe("device_removed");
  expect((await b.call(`GET /api/keys/${a.account.id}`)).body.devices).toHaveLength(1);
  // A device may take itself off at any time. That leaves dl_stale instead of device_removed and
  // no mark of removal, so it can register again without asking to be let back in.
  await b.call(`DELETE /api/devices/${b.id}`);
  await b.signIn();
  await b.register();
  expect(await kinds(b)).toEqual([
    "device_added",
    "device_added",
    "device_removed",
    "dl_stale",
    "device_added",
  ]);
});

test("a newcomer lets others in only when no older device with the words is left", async () => {
  const { clock, device } = await relayAlone();
  const a = await device().signUp();
  // Without a second argument, each call links a fresh sibling that has the linked role only.
  const link = async (by: PlainDevice, other = a.sibling()) =>
    (await by.call("POST /api/devices/link", other.record({ role: "linked" }))).body;
  // This one has no words to hand on.
  expect(await link(a)).toEqual({});
  // The older device and the one it has linked are both settled by now. Only the older one counts
  // as a holder.
  await clock.jump(hours(73));
  const b = a.sibling();
  await b.signIn();
  await b.register();
  expect((await link(b)).error).toBe("device_too_new");
  await b.call("POST /api/lost/report", { proof: "proof" });
  // The newcomer is at 49 of its 72 hours, so what follows doesn't come from its having settled.
  await clock.jump(hours(49));
  // The report has taken effect, but the reported device still counts as a settled holder until it
  // says that it has erased itself.
  expect((await a.call(`GET /api/lost/check/${a.id}`)).body).toMatchObject({ flag: { targets: [a.id] } });
  expect((await link(b)).error).toBe("device_too_new");
  await a.call("POST /api/lost/erased", { device: a.id });
  // The first may have failed half-way.
  for (const _ of [1, 2]) expect(await link(b)).toEqual({});
  // With no settled holder left, unknown devices may be linked by a newcomer. A known one still
  // may not be given other keys, which this third device is there to show.
  const c = a.sibling();
  await c.signIn();
  await c.register();
  expect((await link(b, Object.assign(a.sibling(), { id: c.id, keys: c.keys }))).error).toBe(
    "device_too_new",
  );
});

test("a removed device stays out until its user wants it back", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const b = a.sibling();
  await b.signIn();
  await b.register();
  const line = await b.connect();
  await a.call(`DELETE /api/devices/${b.id}`);
  await line.closed;
  // Another one may have been about to renew its certificate.
  const renewal = await a.call("POST /api/devices/link", { ...b.record(), renews: true });
  // Without the flag for a renewal, the removed device would be taken for an unknown one and added
  // anew.
  expect(renewal.body.error).toBe("no_device");
  // It has the words.
  await b.signIn();
  const refused = { status: 403, body: { error: "device_removed" } };
  // Signing in again isn't enough. The mark of the removal stays until the device registers with
  // "again".
  expect(await b.register()).toMatchObject(refused);
  expect((await b.connect()).joining.response.reason).toBe("device_removed");
  expect(await b.register({ again: true })).toMatchObject({ status: 200 });
  expect((await b.connect()).joining.status).toBe("ok");
});

test("a removed device has nothing to say, however it was connected", async () => {
  const { device, relay } = await relayAlone();
  const a = await device().signUp();
  const b = a.sibling();
  await b.signIn();
  // Opens a connection with nothing but the sign-in token, as a device does that has no device
  // token yet.
  const open = () => Line.open(`${b.relay}/socket/websocket?token=${b.token}`, `queue:${a.account.id}`);
  const first = await open();
  // This one is opened before the registration too, but joins only after the removal.
  const early = await open();
  await b.register();
  // It may register while it connects, and not know its device token yet.
  expect((await first.push("phx_join", { device_id: b.id })).status).toBe("ok");
  // Signs in again, as when its PIN is confirmed. Its device token tells whose the new token is.
  await b.signIn();
  const line = await b.connect();
  line.pause();
  await a.call(`DELETE /api/devices/${b.id}`);
  const letter = { to: a.account.id, ciphertext: "not from us" };
  // Sent without waiting for an answer, on a connection that was joined before the removal. The
  // last line of the test checks that nothing of it arrived.
  line.push("message:send", letter);
  expect((await early.push("phx_join", { device_id: b.id })).response.reason).toBe("unauthorized");
  expect((await early.push("message:send", letter)).response.reason).toBe("not_joined");
  expect((await b.call("GET /api/me")).status).toBe(401);
  expect(relay.test.received).toEqual([]);
});

test("where devices approve each other, a new one waits for an answer or for three days", async () => {
  const { device, clock } = await relayAlone();
  const a = await device().signUp();
  await a.call("PUT /api/devices/approval", { on: true });
  const asked = a.sibling();
  const denied = a.sibling();
  const patient = a.sibling();
  for (const one of [asked, denied, patient]) {
    await one.signIn();
    // It has neither a place nor a request yet. Registering makes the request, and the same
    // attempt to connect then gets awaiting_approval.
    expect((await one.connect()).joining.response.reason).toBe("device_auth_required");
    expect(await one.register()).toMatchObject({ status: 202, body: { pending: true } });
    expect((await one.connect()).joining.response.reason).toBe("awaiting_approval");
  }
  const { requests } = (await a.call("GET /api/devices")).body;
  const answer = (to: PlainDevice, how: string) => {
    const { request } = requests.find((one: Fields) => one.device_id === to.id);
    return a.call(`POST /api/devices/requests/${request}/${how}`);
  };
  await answer(asked, "approve");
  // The approval only marks the request. The device takes its place by registering again, which
  // deletes the request, so a late denial finds nothing.
  expect((await asked.register()).status).toBe(200);
  expect((await answer(asked, "deny")).status).toBe(404);
  await answer(denied, "deny");
  expect((await denied.register()).body.error).toBe("device_blocked");
  // A request counts only while its end lies ahead, so it has run out at exactly 72 hours.
  // Unanswered, it then lets the device in, while the denied one stays blocked.
  await clock.jump(hours(72));
  expect((await patient.register()).status).toBe(200);
  expect((await denied.connect()).joining.response.reason).toBe("device_blocked");
  await clock.jump(hours(30 * 24));
  await denied.signIn();
  // The block is over, but the denial has deleted the request, so the device has to ask anew.
  expect((await denied.register()).status).toBe(202);
});

test("a device without the words is linked by one that has them, and signs in with its own key", async () => {
  const { device } = await relayAlone();
  const a = await device().signUp();
  const b = a.sibling();
  await b.call("POST /api/provision/rid/offer", { offer: "keys" });
  // The first offer under an id stands, so nobody can put other keys in its place.
  expect((await b.call("POST /api/provision/rid/offer", { offer: "other keys" })).status).toBe(409);
  expect((await a.call("GET /api/provision/rid/offer")).body).toEqual({ offer: "keys" });
  expect((await b.call("GET /api/provision/rid")).status).toBe(404);
  const record = b.record({ label: "Mac (linked)", role: "linked" });
  expect((await a.call("POST /api/devices/link", { ...record, cert: null })).body.error).toBe(
    "cert_required",
  );
  expect((await a.call("POST /api/devices/link", record)).status).toBe(200);
  await a.call("POST /api/provision", { rid: "rid", blob: "sealed" });
  // Fetching doesn't use up the answer, so a device that lost it on the way can ask again.
  for (const _ of [1, 2]) expect((await b.call("GET /api/provision/rid")).body).toEqual({ blob: "sealed" });

  expect((await b.signInAsDevice()).status).toBe(200);
  expect((await a.signInAsDevice()).status).toBe(401);
  const more = { ...record, is_primary: false };
  // Without a certificate the record would count as that of a holder, so a linked device must
  // bring one each time.
  expect((await b.register({ ...more, cert: null })).body.error).toBe("cert_required");
  expect((await b.register(more)).status).toBe(200);
  expect((await b.connect()).joining.status).toBe("ok");

  // Friends who came by meanwhile would hold to a key of its own for good.
  const { signed_prekey } = (await a.call(`GET /api/keys/${a.account.id}`)).body;
  // Makes a new key pair with each call and signs the account's present prekey with it. The proofs
  // are alike in form, so the different answers come from who sends them.
  const proof = () => {
    const { pk, sk } = mlDsa65.keygenFromSeed(randomBytes(32));
    const signature = mlDsa65.sign(sk, fromBase64(signed_prekey.public_key), pqAuth.ctxSpk);
    return { pq_signing_key: toBase64(pk), spk_pq_signature: toBase64(signature) };
  };
  expect((await b.call("POST /api/keys/pqauth", proof())).body.error).toBe("bad_signature");
  expect((await a.call("POST /api/keys/pqauth", proof())).status).toBe(200);
  expect((await b.call("POST /api/keys/pqauth", proof())).body.error).toBe("bad_signature");

  await a.call(`DELETE /api/devices/${b.id}`);
  expect((await b.signInAsDevice()).status).toBe(401);
});

test("in a full account, the device that was used longest ago gives up its place, and may come back", async () => {
  const { device, clock } = await relayAlone({ devices: 2 });
  const a = await device().signUp();
  const b = a.sibling();
  const c = a.sibling();
  const d = a.sibling();
  for (const one of [b, c, d]) await one.signIn();
  await b.register();
  await clock.jump(hours(72));
  // Makes the second device the one used last, so the first is next to give up its place.
  await (await b.connect()).close();
  expect((await c.register()).body.replaced).toEqual([a.id]);

  // Newcomers can't push out who is there: one takes the other's place, or there is none.
  const line = await c.connect();
  // Nobody can leave: the newcomer is connected, and the settled device was in use within the last
  // 30 days.
  expect((await d.register()).status).toBe(409);
  await line.close();
  // The newcomer is offline now. It is still settling, so it is the one that may be replaced,
  // although the settled device was not used more recently.
  expect((await d.register()).body.replaced).toEqual([c.id]);

  expect((await a.connect()).joining.response.reason).toBe("device_auth_required");
  // A holder that was replaced gets no mark of removal, so it registers without signing in again.
  // It pushes out the device that is still settling.
  expect((await a.register()).body.replaced).toEqual([d.id]);
  expect((await a.connect()).joining.status).toBe("ok");
});

test("whoever was let in while the account was full needn't be let in again", async () => {
  const { device } = await relayAlone({ devices: 1 });
  const a = await device().signUp();
  await a.call("PUT /api/devices/approval", { on: true });
  // The only place is taken by a device that is connected, and such a device isn't replaced.
  const line = await a.connect();
  const b = a.sibling();
  await b.signIn();
  const { request } = (await b.register()).body.request;
  await a.call(`POST /api/devices/requests/${request}/approve`);
  // The refusal comes before the request is deleted, so the approval outlasts it and the next
  // attempt needs no new answer.
  expect((await b.register()).body.error).toBe("device_cap");
  await line.close();
  expect((await b.register()).status).toBe(200);
});
