/*
 * Puts devices out of an account in each way the relay has, by removal, a lost report or a denial,
 * and checks what their tokens, keys and PIN still open afterwards. The tests share no state but
 * three PINs: each starts a relay of its own on a clock that it moves by hand, signs up a first
 * device, and makes further ones with sibling(), which belong to the same account but have their
 * own device key. Order matters throughout, since a sibling has to sign in before it registers,
 * and many checks come in pairs that differ only in what happened between them.
 */
import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { hours } from "#test/clock.ts";
import type { PlainDevice } from "#test/plain/plain-device.ts";
import { Line } from "#test/plain/plain-line.ts";
import { relayAlone } from "#test/relay.ts";

/**
 * The numbers only set how many are made. Each PIN is 32 random bytes in base64, so the three
 * differ from each other, and the cast gives the destructured names the type string.
 */
const [pin, other, third] = [1, 2, 3].map(() => toBase64(randomBytes(32))) as [string, string, string];

/** An account with a PIN, and a second device of it on which the PIN was typed again after it had registered. */
async function withSecond() {
  // The PIN is set before the sibling exists, so the sibling has to show it at both sign-ins.
  const { clock, device, relay } = await relayAlone();
  const owner = await device().signUp();
  await owner.call("PUT /api/pin", { pin });
  const second = owner.sibling();
  await second.signIn({ pin });
  await second.register();
  await second.signIn({ pin });
  return { clock, device, owner, relay, second };
}

test("a removed device's token opens nothing, wherever it comes from", async () => {
  const { owner, second } = await withSecond();
  // It doesn't say which device it is.
  const line = await Line.open(
    `${second.relay}/socket/websocket?token=${second.token}`,
    `queue:${owner.account.id}`,
  );
  // This comes before the removal on purpose: the token is still in force here, so the refusal
  // can't be put down to the device being gone.
  expect((await line.push("phx_join", {})).status).toBe("error");
  await owner.call(`DELETE /api/devices/${second.id}`);
  expect((await second.call("GET /api/security/notices")).status).toBe(401);
  // Registering again with the old token must fail too, or a removed device could put itself back.
  expect((await second.register({ again: true })).status).toBe(401);
});

test("a stolen device hears that it is to erase itself, however often the PIN has changed since", async () => {
  const { clock, owner, second } = await withSecond();
  await owner.call("POST /api/lost/report", { proof: "proof" });
  // The round ends on the PIN it began with, because the siblings below sign in with that one.
  for (const next of [other, third, pin]) await owner.call("PUT /api/pin", { pin: next });
  // Its place among the devices goes after a month, and it may be switched on only then.
  await clock.jump(hours(40 * 24));
  // Whoever has the words can have any number of devices sign in.
  for (let count = 0; count < 60; count++) {
    await owner.sibling().signIn({ pin });
    // Sets the PIN that is in force already, so the 29 sign-ins that follow can go on using it.
    if (count === 30) await owner.call("PUT /api/pin", { pin });
  }
  await owner.call("PUT /api/pin", { pin: other });
  // The second device hasn't signed in since before the report. Five PIN requests, sixty sign-ins
  // and forty days later, its old token must still be enough to fetch the flag.
  expect((await second.call(`GET /api/lost/check/${second.id}`)).body.flag).toBeDefined();
});

test("a held device can do nothing to the account but cancel the report", async () => {
  // The roles are crossed here: the device that signed up is the stolen one, and the one that
  // joined later reports it.
  const { owner: stolen, second: owner } = await withSecond();
  await stolen.signIn({ pin });
  // A report in the slow lane holds the other device for a time before it puts it out. The lane is
  // checked first because all the refusals below depend on that state.
  expect((await owner.call("POST /api/lost/report", { proof: "proof" })).body.lane).toBe("slow");
  const answers = [
    await stolen.call("PUT /api/account/data_region", { region: "in" }),
    await stolen.call("DELETE /api/discovery/beacon"),
    await stolen.call("POST /api/in/verify/sim_changed"),
  ];
  // The expected list is built from the answers, so it has their length, and a failure shows which
  // of the three calls got through.
  expect(answers.map(({ body }) => body.error)).toEqual(answers.map(() => "lost_pending"));
  expect((await stolen.call("DELETE /api/lost/report", { pin })).status).toBe(200);
  // The same call was refused above. That it passes now shows that the report alone stood in its
  // way.
  expect((await stolen.call("PUT /api/account/data_region", { region: "in" })).status).toBe(200);
});

test("a device that was turned away stays out when an earlier report of it is cancelled, and still hears of that report", async () => {
  const { owner, second: thief } = await withSecond();
  await owner.call("POST /api/lost/report", { proof: "proof" });
  // Turning a device away also replaces the PIN and hands the caller new tokens, so what the owner
  // held before is out of date after this call.
  const { body } = await owner.call("POST /api/security/not-me", {
    device_id: thief.id,
    pin,
    new_pin: other,
  });
  // Nothing else in the test puts the new tokens in place, and the cancellation below has to be
  // sent with them and with the new PIN.
  owner.token = body.token;
  owner.deviceToken = body.device_token;
  expect((await owner.call("DELETE /api/lost/report", { pin: other })).status).toBe(200);
  // Two things kept this device out, the report and the turning away. Only the first has been
  // cancelled, so it must still be blocked.
  expect((await thief.call("GET /api/devices")).body.error).toBe("device_blocked");
  expect((await thief.call(`GET /api/lost/check/${thief.id}`)).body.flag).toBeDefined();
});

test("a newcomer who was turned away learns nothing of the account, and silences none of its devices", async () => {
  const { device } = await relayAlone();
  const owner = await device().signUp();
  // With approval on, registering only files a request, which the owner can then deny. Without it
  // there would be nothing to turn away.
  await owner.call("PUT /api/devices/approval", { on: true });
  const newcomer: PlainDevice = owner.sibling();
  await newcomer.signIn();
  const { request } = (await newcomer.register()).body.request;
  await owner.call(`POST /api/devices/requests/${request}/deny`);
  // One route reads and the other deletes, for the two halves of the test's name. The route is
  // passed as the message, so a failure says which one it was.
  for (const route of ["GET /api/security/notices", "DELETE /api/push_token/android"])
    expect((await newcomer.call(route)).body.error, route).toBe("device_blocked");
});

test("nobody comes in as a device whose key they don't have", async () => {
  const { device } = await relayAlone();
  const owner = await device().signUp();
  const thief = owner.sibling();
  // The sibling has the account's words, so only the device key is borrowed. The refusal shows
  // that naming a key isn't enough without its secret.
  const posing = await thief.signIn({ device_pub: toBase64(owner.keys.pub) });
  expect(posing).toMatchObject({ status: 401, body: { error: "bad_signature" } });
  // With its own key the same device gets in, so the refusal above was due to the borrowed key and
  // not to the words.
  expect((await thief.signIn()).status).toBe(200);
  expect((await owner.call("GET /api/me")).status).toBe(200);
  // Nor does its own token let it take another's place.
  const { device_id, device_pub, device_proof, signature, spk, spk_sig, cert, device_ts } = owner.presented();
  // These are the owner's genuine values with their valid signatures, sent under the thief's own
  // token. Copying them must not be enough to register as that device.
  const record = { device_id, device_pub, device_proof, signature, spk, spk_sig, cert, device_ts };
  expect((await thief.register(record)).body.error).toBe("device_auth_required");
});

test("the backups' share is renewed once a device with the words is out, and with the next new PIN", async () => {
  const { clock, owner, second } = await withSecond();
  const shareNow = async (now: string): Promise<string> =>
    (await owner.call("POST /api/pin/check", { pin: now })).body.share;
  // Holds each share seen so far, newest first, so shares[0] is the one in force. The last check
  // compares the relay's own list with it, order included.
  const shares = [await shareNow(pin)];
  // Compares with all earlier shares and not just the latest, so that going back to an old one
  // fails too.
  const expectNew = async (now: string, how: string) => {
    const next = await shareNow(now);
    expect(shares, how).not.toContain(next);
    shares.unshift(next);
  };
  const joined = async () => {
    const one = owner.sibling();
    await one.signIn({ pin });
    await one.register();
    return one;
  };
  await owner.call(`DELETE /api/devices/${second.id}`);
  await expectNew(pin, "removed");
  await owner.call("PUT /api/pin", { pin: other });
  // One removal renews the share twice: at once, and again with the next new PIN. The PIN change
  // after that one must leave it alone.
  await expectNew(other, "with the PIN after that");
  await owner.call("PUT /api/pin", { pin });
  expect(await shareNow(pin), "with any other PIN").toBe(shares[0]);

  const leaver = await joined();
  await leaver.call(`DELETE /api/devices/${leaver.id}`);
  const linked = owner.sibling();
  // The linked device is added by the owner and never has the words, so removing it gives no
  // reason for a new share.
  expect((await owner.call("POST /api/devices/link", linked.record({ role: "linked" }))).status).toBe(200);
  expect((await owner.call(`DELETE /api/devices/${linked.id}`)).status).toBe(200);
  expect(await shareNow(pin), "left by itself, or had no words").toBe(shares[0]);

  await joined();
  await joined();
  await owner.call("POST /api/lost/report", { proof: "proof" });
  await expectNew(pin, "lost");
  // A newcomer's report holds first.
  const late = await joined();
  // The hour sets the two apart by age: the one that reports is the newer, so its report is held
  // at first and the share stays as it was.
  await clock.jump(hours(1));
  const later = await joined();
  await later.call("POST /api/lost/report", { proof: "proof" });
  expect((await later.call("POST /api/pin/check", { pin })).body.share, "held").toBe(shares[0]);
  // The hold lasts two days, and 49 hours are just past it. Only now is the other device blocked
  // and the share renewed.
  await clock.jump(hours(49));
  expect((await late.call("GET /api/devices")).body.error).toBe("device_blocked");
  const { former, share } = (await later.call("POST /api/pin/check", { pin })).body;
  // Four shares were collected by now: the first, the two after the removal, and the one after the
  // owner's report. The relay must list just these as former ones, and the current one must not be
  // among them.
  expect([shares.includes(share), former]).toEqual([false, shares]);
});

test("whoever is put out with an altered program can't keep the share from being renewed", async () => {
  const { clock, owner, second: thief } = await withSecond();
  const shareNow = async (by: PlainDevice, now: string) =>
    (await by.call("POST /api/pin/check", { pin: now })).body.share;
  // It says that it has given up the words.
  expect((await thief.register({ cert: thief.certificate("linked") })).status).toBe(200);
  // Read after the certificate was swapped, so the change below can only come from the removal.
  const first = await shareNow(owner, pin);
  await owner.call(`DELETE /api/devices/${thief.id}`);
  const next = await shareNow(owner, pin);
  expect(next).not.toBe(first);

  // Here the thief has the first device, and what the owner reports from a new one holds for two days.
  const newcomer = owner.sibling();
  await newcomer.signIn({ pin });
  await newcomer.register();
  await newcomer.call("POST /api/lost/report", { proof: "proof" });
  // A device under report can't end the matter by claiming that it has erased itself.
  expect((await owner.call("POST /api/lost/erased", { device: owner.id })).body.error).toBe("lost_pending");
  // It may remove itself, though. In the test above a device that left by itself caused no new
  // share, so this would be a way to keep the old one, were it not under report.
  expect((await owner.call(`DELETE /api/devices/${owner.id}`)).status).toBe(200);
  await clock.jump(hours(49));
  expect((await owner.call(`GET /api/lost/check/${owner.id}`)).body.flag).toBeDefined();
  expect(await shareNow(newcomer, pin)).not.toBe(next);
});

test("who came with the words before there was a PIN neither joins past it nor gets a share without it", async () => {
  const { device } = await relayAlone();
  const owner = await device().signUp();
  const joined = owner.sibling();
  const removed = owner.sibling();
  const madeUp = owner.sibling();
  // No PIN exists yet, so all three get in with the words alone. One of them stops there and holds
  // a token without having registered.
  for (const one of [joined, removed, madeUp]) await one.signIn();
  for (const one of [joined, removed]) await one.register();
  await owner.call("PUT /api/pin", { pin });
  // Removing a device that had the words renews the share in the tests above, so this sets up the
  // case in which there could be a former one to ask for.
  await owner.call(`DELETE /api/devices/${removed.id}`);
  expect((await madeUp.register()).status).toBe(401);
  // This device is still a member, but it has never shown the PIN, and so it is told that there is
  // nothing.
  expect((await joined.call("GET /api/pin/previous-share")).status).toBe(404);
});

test("the key by which a removed or lost device makes digits for the website ends with it", async () => {
  const { owner, relay, second } = await withSecond();
  // Each key needs a fresh ticket, which is given out for the PIN. It runs twice because the
  // removal ends the first key, and the lost report needs another one to end.
  const turnOn = async () => {
    const { ticket } = (await owner.call("POST /api/code/enrol-ticket", { pin })).body;
    const key = toBase64(randomBytes(20));
    expect((await owner.call("PUT /api/board/code/web-key", { key, ticket })).status).toBe(200);
  };
  await turnOn();
  await owner.call(`DELETE /api/devices/${second.id}`);
  expect(relay.website.keyOf(owner.account.id)).toBeUndefined();
  await turnOn();
  // Within this test the name stands for a device and hides the PIN of the same name above.
  const other = owner.sibling();
  await other.signIn({ pin });
  await other.register();
  await owner.call("POST /api/lost/report", { proof: "proof" });
  expect(relay.website.keyOf(owner.account.id)).toBeUndefined();
});
