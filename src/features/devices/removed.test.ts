/*
 * Plays through the ways in which a device loses its place on the account, and how it gets back:
 * removed by another device, pushed out by the limit on devices, unknown to a relay that lost its
 * data, or running twice from the same files. Older copies of the relay's files are put back as
 * well, to see that a removal outlasts them and that a return does too. A device is judged by its
 * connection state and by the chats that it still has. Time moves only when a test skips or jumps
 * the clock, so the skips between steps are what lets news arrive.
 */
import { cp } from "node:fs/promises";
import { expect, test } from "vitest";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { linkedTo, scan } from "#test/linked.ts";
import { copyOfRelay } from "#test/older-copies.ts";
import { Phone, phones } from "#test/phone.ts";
import { startRelay } from "#test/relay.ts";
import { readOwnCert } from "./certificates/own-cert.ts";
import { signStatement } from "./certificates/signed-statement.ts";

const pin = "314159";
const textsOf = async (...at: Parameters<typeof storedAt>) => (await storedAt(...at)).map(({ text }) => text);
/**
 * `[true, undefined]` is a device that is in; one that is out has false and the reason, as in
 * `removed`.
 */
const stateOf = ({ app: { connection } }: Phone) => [connection.channelJoined, connection.turnedAway];
const removed = [false, "device_removed"];
const idOf = ({ app }: Phone) => app.devices.deviceId ?? "";
/** How often a phone has asked the relay for anything, but for whether it was reported lost. */
const asked = ({ log }: Phone) =>
  log.filter((line) => /\[http\]|\[relay\] channel_/.test(line) && !line.includes("/api/lost/check")).length;

async function remove(by: Phone, device: string): Promise<void> {
  // Success gives nothing and a refusal gives its text. The minute after it lets the removed
  // device hear of it.
  expect(await by.app.devices.revokeDevice(device)).toBeUndefined();
  await by.clock.skip(minutes(1));
}

test("a device also joins again when somebody on the account has dated its list as late as can be", async () => {
  const [a] = await phones(1, { registered: true });
  const old = await a.another();
  // One hour more than the 72 that are named when a device that has just come back tries to remove
  // another.
  await a.clock.jump(hours(73));
  await a.app.accountPin.setVelmuraPin(pin);
  const { devices, identity, relay } = old.app;
  const { msg, ark_kem } = devices.ownDeviceList ?? {};
  const fields = String(msg).split("|");
  // Replaces the third to fifth fields and leaves the rest: "a|b|c|d|e|f" would become
  // "a|b|100|0|9007199254740991|f". The last of the three is the largest safe integer, so a later
  // list can't simply be dated one higher.
  fields.splice(2, 3, "100", "0", String(Number.MAX_SAFE_INTEGER));
  // The text has changed, so it needs a new signature. `ark_kem` stands outside that text and is
  // passed on as it was.
  const late = identity && (await signStatement(identity, fields.join("|"), deviceTrust.ctxList));
  await relay.putDeviceList({ ...late, ark_kem });
  await remove(a, idOf(old));
  old.app.accountPin.pinAsker = async () => ({ pin });
  expect(await old.app.devices.joinAgain()).toBeUndefined();
  await old.clock.skip(minutes(5));
  expect(stateOf(old)).toEqual([true, undefined]);
  // The id is read after the return, so an entry left over from before it would show up here.
  expect(a.app.devices.siblingDevices().map(({ device_id }) => device_id)).toEqual([idOf(old)]);
});

test("a removed device with the words is out, and joins again with the PIN as a new one", async () => {
  const { a, b } = await friends();
  const old = await a.another();
  await a.clock.jump(hours(73));
  await a.app.accountPin.setVelmuraPin(pin);
  await old.app.accountPin.confirmVelmuraPin(pin);
  await say(b, a, "before");
  // The removal is dated by a clock that is ahead.
  a.clockLead = hours(3);
  await remove(a, idOf(old));
  a.clockLead = 0;
  expect(stateOf(old)).toEqual(removed);
  await say(b, a, "while it was out");
  // Stays on the old phone for now. b doesn't have it in the check below, and gets it once the
  // device is back.
  await say(old, b, "from a removed device");

  await old.restart();
  await old.clock.skip(minutes(1));
  expect(stateOf(old)).toEqual(removed);
  // A device that was turned away must fall silent: in two hours not one more request, apart from
  // the check for a loss, which `asked` leaves out.
  const before = asked(old);
  await old.clock.skip(hours(2));
  expect(asked(old)).toBe(before);
  expect(await textsOf(old, b)).toEqual(["before", "from a removed device"]);
  expect(await textsOf(b, a)).toEqual(["before", "while it was out"]);

  // The first time the user gives no PIN, which is no error but leaves the device out. The second
  // time it is given, and the empty list at the end shows that both answers were used.
  const replies = [undefined, { pin }];
  old.app.accountPin.pinAsker = async () => replies.shift();
  expect(await old.app.devices.joinAgain()).toBeUndefined();
  expect(stateOf(old)).toEqual(removed);
  expect(await old.app.devices.joinAgain()).toBeUndefined();
  await old.clock.skip(minutes(5));
  expect([stateOf(old), replies]).toEqual([[true, undefined], []]);
  // Coming back starts the 72 hours anew, however long the device had been on the account before.
  expect(await old.app.devices.revokeDevice(idOf(a))).toContain("less than 72 hours ago");
  await say(b, a, "after");
  await a.clock.skip(seconds(1));
  await say(old, b, "back");
  await old.clock.skip(minutes(1));
  // "while it was out" is missing for good: joining again doesn't bring what was written in
  // between.
  expect(await textsOf(old, b)).toEqual(["before", "from a removed device", "after", "back"]);
  // What was written meanwhile has waited.
  const all = ["before", "while it was out", "from a removed device", "after", "back"];
  expect(await textsOf(b, a)).toEqual(all);
  await old.restart();
  await old.clock.skip(minutes(1));
  expect(stateOf(old)).toEqual([true, undefined]);
});

test("a removed device without the words is linked again, and has kept its chats", async () => {
  const { a, b } = await friends();
  const device = await linkedTo(a);
  await a.clock.jump(hours(73));
  await say(b, a, "before");
  const id = idOf(device);
  // Off while it is removed, so it finds out only when it starts.
  await device.stop();
  await remove(a, id);
  await device.start();
  await device.clock.skip(minutes(1));
  expect([stateOf(device), await textsOf(device, b)]).toEqual([removed, ["before"]]);

  const { newDevice } = device.app.linking;
  // The device still has the chats of its account, so a phone of another account can't link it.
  // The second attempt begins a fresh link instead of going on with the one that failed.
  await scan(b, await newDevice.beginDeviceLink());
  await expect(newDevice.pollDeviceLink()).rejects.toThrow("another account");
  expect(await scan(a, await newDevice.beginDeviceLink({ fresh: true }))).toBeUndefined();
  expect([await newDevice.pollDeviceLink(), newDevice.isDone()]).toEqual([true, true]);
  await device.clock.skip(minutes(1));
  await say(b, a, "after");
  await a.clock.skip(seconds(1));
  await say(device, b, "back");
  await device.restart();
  await device.clock.skip(minutes(1));
  expect([stateOf(device), await textsOf(device, b)]).toEqual([
    [true, undefined],
    ["before", "after", "back"],
  ]);
  expect(await textsOf(b, a)).toEqual(["before", "after", "back"]);
});

/** Its data is lost, and it begins anew at its address. */
async function emptyRelay({ clock, relay }: Phone): Promise<void> {
  // The same port is used again, so that the phones find the empty relay where they knew the old
  // one. That one has to stop first, or the port would still be taken.
  const port = Number(new URL(relay.url).port);
  await relay.stop();
  await startRelay({ port, folder: await emptyFolder(), clock });
}

test.each(["linked", "given the words"])(
  "a device without the words that an empty relay doesn't know is %s, and keeps what only it has",
  async (how) => {
    const { a, b } = await friends();
    const device = await linkedTo(a);
    const words = a.app.onboarding.recoveryPhrase.join(" ");
    // Stopped before b writes, so that none of the account's other devices has this message.
    await a.stop();
    await say(b, device, "only there");
    // Noted while the old relay still runs, because the chat is looked up at the end under the id
    // that b had when it wrote.
    const chat = b.app.relayAccountId ?? "";
    await emptyRelay(a);
    await device.restart();
    await device.clock.skip(minutes(5));
    expect(stateOf(device)).toEqual([false, "device_unknown"]);

    if (how === "linked") {
      // Here the phone with the words must be on, since it has to scan. In the other case the
      // device takes the words while that phone is still off.
      await Promise.all([a.start(), b.restart()]);
      const { newDevice } = device.app.linking;
      await scan(b, await newDevice.beginDeviceLink());
      await expect(newDevice.pollDeviceLink()).rejects.toThrow("another account");
      expect(await scan(a, await newDevice.beginDeviceLink({ fresh: true }))).toBeUndefined();
      expect(await newDevice.pollDeviceLink()).toBe(true);
    } else {
      expect(await device.app.devices.takeWords(words)).toBeUndefined();
      await device.clock.skip(minutes(1));
      await a.start();
    }
    await device.clock.skip(minutes(1));
    // Being in must also hold after a restart, from what was stored.
    await device.restart();
    await device.clock.skip(minutes(1));
    expect([stateOf(device), device.app.relayAccountId]).toEqual([[true, undefined], a.app.relayAccountId]);
    expect(device.app.conversations.byAccount(chat)?.messages.map(({ text }) => text)).toEqual([
      "only there",
    ]);
  },
);

test("a removed device without the words joins again once they and the PIN are typed there", async () => {
  const { a, b } = await friends();
  const device = await linkedTo(a);
  await a.clock.jump(hours(73));
  await a.app.accountPin.setVelmuraPin(pin);
  await say(b, a, "before");
  await remove(a, idOf(device));
  // Set before the words are typed, since the PIN is asked for on the way.
  device.app.accountPin.pinAsker = async () => ({ pin });
  expect(await device.app.devices.takeWords(a.app.onboarding.recoveryPhrase.join(" "))).toBeUndefined();
  await device.clock.skip(minutes(5));
  expect(stateOf(device)).toEqual([true, undefined]);
  await say(b, a, "after");
  expect(await textsOf(device, b)).toEqual(["before", "after"]);
});

test("a device that only had to make room joins again by itself, with a certificate of after that", async () => {
  // With room for two, a and b fill the account, and c can only come in if b, which is off, makes
  // way.
  const [a] = await phones(1, { registered: true, relay: { limits: { devices: 2 } } });
  const b = await a.another();
  await a.clock.jump(hours(73));
  await b.stop();
  const c = await a.another();
  await a.clock.skip(minutes(1));
  const list = () => deviceCertMsg.parseList(String(a.app.devices.ownDeviceList?.msg));
  // The first removal in a's list, as an id and a time. The defaults stand in when there is none,
  // and then the comparison with b's id fails.
  const [device = "", leftAt = 0] = [...(list()?.revoked ?? [])][0] ?? [];
  await c.stop();
  // By its own clock b comes back about an hour before it was removed. A certificate dated by that
  // clock would be older than `leftAt`, and the check below would fail.
  b.clockLead = -hours(1);
  await b.start();
  await a.clock.skip(minutes(5));
  // b's id is read after its return and is still the one in the list: a device that only made room
  // comes back under the id it had.
  expect([device, stateOf(b)]).toEqual([idOf(b), [true, undefined]]);
  const cert = await readOwnCert(b.app);
  expect(deviceCertMsg.parseCert(cert?.msg ?? "")?.issuedAt).toBeGreaterThan(leftAt);
  expect(await b.app.devices.myV2Cert()).toBeDefined();
});

test("a linked device that had to make room takes nobody else's place", async () => {
  const [a] = await phones(1, { registered: true, relay: { limits: { devices: 2 } } });
  const device = await linkedTo(a);
  await a.clock.jump(hours(73));
  await device.stop();
  const newer = await a.another();
  await newer.stop();
  await device.start();
  await device.clock.skip(minutes(5));
  // In the same five minutes the device with the words came back by itself. This one stays out,
  // although the newer device is off and could have been pushed out in turn.
  expect(stateOf(device)).toEqual(removed);
  await newer.start();
  await newer.clock.skip(minutes(1));
  expect(stateOf(newer)).toEqual([true, undefined]);
});

test("of two computers with one device's data only the one that is used is connected, and the other says so", async () => {
  const [a] = await phones(1, { registered: true });
  await a.stop();
  const folder = await emptyFolder();
  // Copied while the phone is off, so that its files don't change underway. Both phones then start
  // as the very same device.
  await cp(a.folder, folder, { recursive: true });
  await a.start();
  const copy = new Phone(folder, a.relay, a.clock, {});
  await copy.start();
  await a.clock.skip(hours(1));
  const elsewhere = [false, "in_use_elsewhere"];
  // The one that started last has the connection, and an hour later they still haven't begun to
  // take it from each other.
  expect([stateOf(a), stateOf(copy)]).toEqual([elsewhere, [true, undefined]]);
  await a.app.connection.comeBack();
  await a.clock.skip(minutes(1));
  expect([stateOf(a), stateOf(copy)]).toEqual([[true, undefined], elsewhere]);
  await copy.stop();
});

test("a removed device is out again after the relay has gone back to an older copy of its files, until it joins again", async () => {
  const [a] = await phones(1, { registered: true });
  const old = await a.another();
  await a.clock.jump(hours(73));
  // Taken before the removal, so that putting it back makes the relay forget that there was one.
  const putBack = await copyOfRelay(a);
  await remove(a, idOf(old));
  await putBack();
  await old.restart();
  await old.clock.skip(minutes(1));
  expect([stateOf(a), stateOf(old)]).toEqual([[true, undefined], removed]);
  expect(await old.app.devices.joinAgain()).toBeUndefined();
  await old.clock.skip(minutes(5));
  const bothAreIn = [
    [true, undefined],
    [true, undefined],
  ];
  await a.restart();
  expect([stateOf(a), stateOf(old)]).toEqual(bothAreIn);

  // That copy is also from before it came back.
  await putBack();
  await a.restart();
  await a.clock.skip(minutes(5));
  // The removal is missing from the relay's files again, but so is the return. What a and the old
  // device know must win, without the earlier removal being applied once more.
  expect([stateOf(a), stateOf(old)]).toEqual(bothAreIn);
});

test("with an older copy of the relay's files, what a removed device had registered in place of the PIN is ended again", async () => {
  const [a] = await phones(1, { registered: true });
  const old = await a.another();
  await a.app.accountPin.setVelmuraPin(pin);
  await a.clock.jump(hours(73));
  // Registered before the copy is made, so the copy contains it and brings it back after the
  // removal had ended it.
  await old.app.relay.putPinRecovery("key");
  const putBack = await copyOfRelay(a);
  await remove(a, idOf(old));
  expect(await a.app.accountPin.setVelmuraPin("271828")).toBeUndefined();
  await a.clock.skip(minutes(1));
  await putBack();
  // Asked straight after the files are put back, with no time skipped: the PIN is still set, the
  // removed device's recovery is not.
  expect(await a.app.relay.securityNotices()).toMatchObject({ pinSet: true, recoverySet: false });
});
