/*
 * Checks which devices an account counts as its own, and how its signed device list lasts through
 * removals, returns and a relay that answers with old or altered data. The first tests hand plain
 * values to `leavers` and `vouchedDevices`. The later ones run whole phones on a simulated clock,
 * and change the relay's tables or its answers between steps. What they then look at is mostly the
 * list a phone or a friend holds, since that decides who is written to.
 */
import { expect, test } from "vitest";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceTrust } from "#crypto/devices/device-trust.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { hours, minutes } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { linkedTo } from "#test/linked.ts";
import { phones } from "#test/phone.ts";
import { PlainAccount, PlainDevice } from "#test/plain/plain-device.ts";
import { leavers } from "./own-list.ts";
import { signStatement } from "./signed-statement.ts";
import { namedKeys, vouchedDevices } from "./vouching.ts";

const day = 86_400;

// The limit is exact to the second. With `now` at 17,280,000, ninety days back is 9,504,000: a
// removal at that second is dropped, and one at 9,504,001 is kept. "back" loses its removal
// because it has a certificate again, and "leaves" gets `now` as its date because it was on the
// last list and has none any more.
test("a list tells of those who left for ninety days, unless they come back", () => {
  const now = 200 * day;
  const last = {
    certs: new Map([
      ["stays", ""],
      ["leaves", ""],
    ]),
    revoked: new Map([
      ["back", now - day],
      ["long gone", now - 90 * day],
      ["gone", now - 90 * day + 1],
    ]),
  };
  const certs = new Map([
    ["stays", ""],
    ["back", ""],
  ]);
  expect(leavers(last, certs, now)).toEqual({
    removed: ["leaves"],
    revoked: new Map([
      ["gone", now - 90 * day + 1],
      ["leaves", now],
    ]),
  });
});

test("only devices for which the account has vouched count as its own", () => {
  const account = new PlainAccount();
  account.id = "acc";
  const device = new PlainDevice("", account);
  const own = { ...device.record(), is_primary: false, blocked: false };
  const { msg } = own.cert;
  const { issuedAt = 0 } = deviceCertMsg.parseCert(String(msg)) ?? {};
  // The account is in capitals here and in small letters where it was set, so the first case also
  // shows that case doesn't matter for it. For keys it does, as the case with the lowercased `spk`
  // shows.
  const present = {
    account: "ACC",
    signingKey: toBase64(account.signing.pub),
    identityEpoch: 0,
    list: undefined,
    now: issuedAt + 1,
  };
  // The same after a move to new words, under which nothing is signed yet.
  const moved = { ...present, signingKey: toBase64(new PlainAccount().signing.pub), identityEpoch: 1 };
  const listOf = (certs: Map<string, string>, revoked = new Map()) => ({ list: { certs, revoked } });
  // Names the certificate by the hash of its text, which is what lets a row count below although
  // its signature or its age alone would rule it out.
  const listed = listOf(new Map([[device.id, shaHex(String(msg))]]));
  // A removal in the very second of issue still wins. Only a certificate dated at least one second
  // later lets the device back in, which is why the cases use `issuedAt` and `issuedAt - 1`.
  const removedAt = (at: number) => listOf(new Map(), new Map([[device.id, at]]));
  // The text stays as it was and only the signature comes from another account, so its hash still
  // fits the list.
  const forged = { ...own, cert: { ...own.cert, sig_ed: new PlainAccount().sign(String(msg)) } };

  // Each case gives a name, the device's row, the circumstances and whether the row should count.
  // The ones at 61 days lie one day beyond the 60 that a certificate lasts: unlisted it fails,
  // listed it still counts.
  const cases: [string, object, object, boolean][] = [
    ["its own", own, present, true],
    ["one that is turned away", { ...own, blocked: true }, present, false],
    ["one that signed for itself", forged, present, false],
    ["one whose signature the relay has garbled", forged, { ...present, ...listed }, true],
    ["one that was removed", own, { ...present, ...removedAt(issuedAt) }, false],
    ["one that was let in again since", own, { ...present, ...removedAt(issuedAt - 1) }, true],
    ["one that was away for too long", own, { ...present, now: issuedAt + 61 * day }, false],
    ["the same while it is listed", own, { ...present, ...listed, now: issuedAt + 61 * day }, true],
    ["another device with its certificate", { ...own, device_id: "other" }, present, false],
    ["other keys with its certificate", { ...own, spk: device.spk.toLowerCase() }, present, false],
    ["another account's", own, { ...present, account: "other" }, false],
    ["one from before the move", own, { ...moved, ...listed }, true],
    ["one from before the move that nobody knew", own, moved, false],
  ];
  for (const [name, row, vouching, expected] of cases) {
    // Each row is judged alone, so the length is either one or zero.
    const { vouched } = vouchedDevices([row as typeof own], vouching as typeof present);
    expect(vouched.length === 1, name).toBe(expected);
  }
});

test("a certificate from before a move to new words counts only with all the keys that its device still has", async () => {
  const [a] = await phones(1, { registered: true });
  const tablet = await a.another();
  await a.clock.settle();
  const row = a.app.devices.ownDevices.find(({ device_id }) => device_id === tablet.app.devices.deviceId);
  const moved = {
    account: idOf(a),
    signingKey: toBase64(new PlainAccount().signing.pub),
    identityEpoch: 1,
    list: undefined,
    named: await namedKeys(a.app, idOf(a)),
    now: 0,
  };
  // Replaces the key wherever it occurs in the row, so the certificate's text and the fields
  // beside it change together and only `named` still holds the old value.
  const counts = (key: string, other: string) =>
    vouchedDevices([JSON.parse(JSON.stringify(row).replaceAll(key, other))], moved).vouched.length === 1;
  const fields = String(row?.cert?.msg).split("|");
  // Replacing nothing with nothing leaves the row as it is. This shows that it counts to begin
  // with, so that the failures below come from the changed key.
  expect(counts("", "")).toBe(true);
  // Swaps one of the four key fields at a time, so that a check which skipped any of them would
  // show up under that key.
  for (const key of fields.slice(3, 7)) expect(counts(key, "another"), key).toBe(false);
});

test("no key is taken over from a list that the account hasn't signed", async () => {
  const [a] = await phones(1, { registered: true });
  const { relayAccountId = "", devices } = a.app;
  const stranger = new PlainAccount();
  stranger.id = relayAccountId;
  // Carries the right account id but the signature of a stranger's key, so only checking the
  // signature can tell it apart.
  const forged = new PlainDevice("", stranger).deviceList(1, []);
  const parts = () => deviceCertMsg.parseList(String(devices.ownDeviceList?.msg));
  expect(parts()).toMatchObject({ seq: 1, arkEpoch: 1 });
  a.relay.store.run("UPDATE device_lists SET list = ?", JSON.stringify(forged));
  await devices.refreshDevices();
  // The phone goes on from its own number 1 to 2 and makes new shared keys, instead of taking
  // those that the forged list names.
  expect(parts()).toMatchObject({ seq: 2, arkEpoch: 2, revoked: new Map() });
  expect(parts()?.arkX).not.toBe(deviceCertMsg.parseList(String(forged.msg))?.arkX);
  expect([...(parts()?.certs.keys() ?? [])]).toEqual([devices.deviceId]);
});

test("a list follows on the last one that the account has signed, whatever the relay still has", async () => {
  const [a] = await phones(1, { registered: true });
  const { devices } = a.app;
  const seq = () => deviceCertMsg.parseList(String(devices.ownDeviceList?.msg))?.seq;
  // Keeps the list with number 1, to be put back at the relay once the phone has moved on to 2.
  const [first] = a.relay.store.all<{ list: string }>("SELECT list FROM device_lists");
  const tablet = await a.another();
  await a.clock.settle();
  expect(seq()).toBe(2);
  // Counting on from the relay's number would give 2 again. The phone counts from its own last
  // list, so the removal gets 3, and after the table is emptied the next one gets 4 and not 1.
  a.relay.store.run("UPDATE device_lists SET seq = 1, list = ?", first?.list ?? "");
  await devices.revokeDevice(tablet.app.devices.deviceId ?? "");
  expect(seq()).toBe(3);
  a.relay.store.run("DELETE FROM device_lists");
  await devices.refreshDevices();
  expect(seq()).toBe(4);
});

test("nobody who was on the account brings its other devices to numbers that the relay doesn't take", async () => {
  const [a] = await phones(1, { registered: true });
  const other = await a.another();
  await a.clock.skip(minutes(1));
  const { devices, identity, sealing, selfSync } = other.app;
  if (!identity) throw new Error("no identity");
  // Without the `g` flag only the first field made up of digits is replaced, which raises the
  // list's number far beyond the real one.
  const text = String(devices.ownDeviceList?.msg).replace(/\|\d+\|/, "|1000002|");
  const dl = await signStatement(identity, text, deviceTrust.ctxList);
  // The list is properly signed and comes from one of the account's own devices, so the signature
  // gives no reason to turn it down.
  await selfSync.selfCtlSent({ ...(await sealing.announcement(idOf(a))), dl });
  await a.clock.settle();
  expect(await a.app.devices.revokeDevice(devices.deviceId ?? "")).toBeUndefined();
  await a.clock.settle();
  // Read from the relay's table and not from the phone, because the point is that the relay has
  // accepted the list without the removed device.
  const { list = "{}" } = a.relay.store.get<{ list: string }>("SELECT list FROM device_lists") ?? {};
  const certs = deviceCertMsg.parseList(JSON.parse(list).msg)?.certs ?? new Map();
  expect([...certs.keys()]).toEqual([a.app.devices.deviceId]);
});

test("a new device gets its place on a list that somebody has filled with removals", async () => {
  const [a] = await phones(1, { registered: true });
  const { devices, identity, relay } = a.app;
  // The fields used here are the number at 2 and the removals at 9, written as `id:date` and
  // parted by commas. The text of field 4 serves as the date of every made-up removal.
  const fields = String(devices.ownDeviceList?.msg).split("|");
  fields[2] = "2";
  const gone = (_: unknown, i: number) => `${String(i).padStart(12, "x")}:${fields[4]}`;
  // Fills what is left of 65,536 characters. If the date has ten digits, an entry with its comma
  // takes 12 + 1 + 10 + 1 = 24 of them, and `Math.floor` keeps the last one from running over.
  const room = 65_536 - fields.join("|").length;
  fields[9] = Array.from({ length: Math.floor(room / `${gone(0, 0)},`.length) }, gone).join();
  const list = identity && (await signStatement(identity, fields.join("|"), deviceTrust.ctxList));
  await relay.putDeviceList({ ...list, ark_kem: devices.ownDeviceList?.ark_kem });
  await devices.refreshDevices();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  const { certs, revoked } = a.app.peerDevices.signedListOf(idOf(a)) ?? {};
  expect(certs?.has(tablet.app.devices.deviceId ?? "")).toBe(true);
  // The list that the phone signs for the tablet keeps only 1000 of the removals, which is what
  // makes room for the new certificate.
  expect(revoked?.size).toBe(1000);
});

test("the list waits for a device without a certificate, and not for what is no device", async () => {
  const [a] = await phones(1, { registered: true });
  const { ownDevices, ownDeviceList } = a.app.devices;
  const waits = async (row: Record<string, string>) => {
    const reply = JSON.stringify({ devices: [...ownDevices, row], device_list: ownDeviceList });
    a.relay.test.answer("/api/devices", 200, JSON.parse(reply));
    // Empties the log, so that a line from the call before can't count for this one.
    a.log.length = 0;
    await a.app.devices.refreshDevices();
    return a.log.some((line) => line.includes('dl_wait  {"uncertified":1}'));
  };
  // A row without a `device_id` is no device and holds nothing up. One with an id but no
  // certificate does.
  expect([await waits({ label: "nameless" }), await waits({ device_id: "new" })]).toEqual([false, true]);
});

test.each(["with the list from before", "without a list", "and says that lists don't count"])(
  "a removed device doesn't come back when the relay names it again %s",
  async (how) => {
    const { a, b } = await friends();
    const laptop = await linkedTo(a);
    const { deviceId = "" } = laptop.app.devices;
    await say(a, b, "to all");
    // Rows, key bundle and list are all taken before the removal, so that together they give a
    // consistent picture of the past.
    const rows = (await a.app.relay.listDevices()).devices;
    const bundle = await b.app.relay.fetchBundle(idOf(a));
    const old = a.app.devices.ownDeviceList;
    await a.app.devices.revokeDevice(deviceId);
    await a.clock.skip(minutes(1));

    const device_list = how === "without a list" ? undefined : old;
    const device_lists = how !== "and says that lists don't count";
    // Going through JSON drops keys that are `undefined`, so "without a list" leaves `device_list`
    // out altogether.
    const answer = (path: string, body: object) =>
      a.relay.test.answer(path, 200, JSON.parse(JSON.stringify(body)));
    answer("/api/devices", { devices: rows, device_list, device_lists });
    answer(`/api/keys/${idOf(a)}`, { ...bundle, device_list });
    // After a restart the phones have only what they stored, so the removal has to have been saved
    // and not just held in memory.
    for (const phone of [a, b]) await phone.restart();
    await a.app.devices.refreshDevices();
    await b.app.peerDevices.lookUpAnew(idOf(a));
    await say(a, b, "a secret");
    await say(b, a, "another");

    expect(a.app.devices.siblingDevices()).toEqual([]);
    expect(a.app.peerDevices.signedListOf(idOf(a))?.certs.has(deviceId)).toBe(false);
    // The friend has been given the old bundle as well, and still has to end up with the phone as
    // the only device to write to.
    expect(b.app.peerDevices.peerDevices.get(idOf(a))?.map(({ id }) => id)).toEqual([a.app.devices.deviceId]);
  },
);

test.each([
  ["", 0],
  [" also beside a list whose number the relay has made up", 1000],
])(
  "a device from which the relay keeps a removal hears of it from the others, and never signs for the removed one%s",
  async (_, ahead) => {
    const { a, b } = await friends();
    const laptop = await linkedTo(a);
    const tablet = await a.another();
    const { deviceId = "" } = laptop.app.devices;
    const account = idOf(a);
    await a.clock.jump(hours(73));
    await say(a, b, "before");
    const past = JSON.parse(JSON.stringify(await a.app.relay.listDevices()));
    const parts = past.device_list.msg.split("|");
    // Changing the number changes the signed text, so with 1000 added the old signature no longer
    // fits. With 0 the list stays valid and is merely out of date.
    parts[2] = String(Number(parts[2]) + ahead);
    past.device_list = { ...past.device_list, seq: Number(parts[2]), msg: parts.join("|") };
    // The tablet is off during the removal and the phone is off afterwards, so the tablet can't
    // simply ask the phone when it starts.
    await tablet.stop();
    expect(await a.app.devices.revokeDevice(deviceId)).toBeUndefined();
    await a.clock.skip(minutes(1));
    await a.stop();

    a.relay.test.answer("GET /api/devices", 200, past);
    const release = a.relay.test.hold(account);
    await tablet.start();
    await a.clock.skip(minutes(1));
    await release();
    await a.clock.skip(minutes(1));
    // Certificates are renewed by then.
    await a.clock.jump(hours(24 * 29));
    await a.clock.skip(minutes(1));
    // The clock has gone on by 73 hours and 29 days, a little over 32 days. Certificates from the
    // start then have less than 28 of their 60 days left, which is below the 30 at which they are
    // renewed, so the tablet has had reason to sign for the laptop again.
    expect(tablet.app.devices.siblingDevices().map(({ device_id }) => device_id)).not.toContain(deviceId);
    expect(tablet.app.peerDevices.signedListOf(idOf(tablet))?.revoked.has(deviceId)).toBe(true);
  },
);

test("friends don't write to a removed device again when one that has missed its removal signs for it", async () => {
  const { a, b } = await friends();
  const account = idOf(a);
  const laptop = await linkedTo(a);
  const tablet = await a.another();
  const { deviceId = "" } = laptop.app.devices;
  await a.clock.jump(hours(73));
  await say(a, b, "one");
  await say(b, a, "two");
  await a.clock.skip(minutes(3));
  await tablet.stop();
  const { store } = a.relay;
  // The device's row and the list are copied before the removal, so that the relay can be put back
  // exactly to that state.
  const row = store.get<Record<string, string>>("SELECT * FROM devices WHERE id = ?", deviceId) ?? {};
  const { seq = 0, list = "" } =
    store.get<{ seq: number; list: string }>("SELECT * FROM device_lists WHERE account = ?", account) ?? {};
  expect(await a.app.devices.revokeDevice(deviceId)).toBeUndefined();
  await a.clock.skip(minutes(1));
  // Sent after the removal, so that the friend has dealings with the phone under the newer list
  // before it goes off.
  await say(a, b, "three");
  await a.stop();

  // The relay shows the tablet how it was before, and withholds what the phone has told it.
  store.run("DELETE FROM removed_devices");
  store.run("DELETE FROM notices");
  const places = Object.keys(row).map(() => "?");
  store.run(`INSERT INTO devices VALUES (${places})`, ...Object.values(row));
  store.run("UPDATE device_lists SET seq = ?, list = ? WHERE account = ?", seq, list, account);
  // Takes away the messages waiting for the account as well, since they could tell the tablet of
  // the removal.
  store.run("DELETE FROM envelopes WHERE account = ?", account);
  await tablet.start();
  await a.clock.skip(minutes(1));
  // Letting in another device makes the tablet sign a new list, built on the old state that still
  // has the laptop.
  await tablet.another();
  await a.clock.skip(minutes(1));
  // Confirms that the tablet really does vouch for the laptop. Without this the last check could
  // pass for the wrong reason.
  expect(tablet.app.peerDevices.signedListOf(account)?.certs.has(deviceId)).toBe(true);
  await b.app.peerDevices.lookUpAnew(account);
  expect(b.app.peerDevices.devicesOf(account)?.has(deviceId)).toBe(false);
});

test("a linked device that was off doesn't put its old certificate in the place of the renewed one", async () => {
  const { a, b } = await friends();
  const laptop = await linkedTo(a);
  await a.clock.jump(hours(73));
  await say(a, b, "one");
  await say(b, a, "two");
  await a.clock.skip(minutes(3));
  await laptop.stop();
  await a.clock.jump(hours(24 * 29));
  await a.clock.skip(minutes(1));
  // With the phone off, the laptop can get its renewed certificate only from what was left at the
  // relay.
  await a.stop();
  await laptop.start();
  await a.clock.skip(minutes(1));
  await b.restart();
  await say(laptop, b, "back");
  await a.clock.skip(minutes(1));
  // The friend was restarted and then written to by the laptop alone, so the text arrives only if
  // the friend accepts the laptop as it now presents itself.
  expect((await storedAt(b, laptop)).map(({ text }) => text)).toContain("back");
  expect(await laptop.app.devices.myV2Cert()).toBeDefined();
});
