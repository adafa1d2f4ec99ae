/*
 * Takes phones through the life of their certificates and of the signed device list: joining,
 * removal, renewal, running out and a wrong clock. `link` performs both sides of letting in a
 * device that doesn't get the words, and `listOf` reads the list that a phone now holds. The
 * numbers in that list carry much of the proof: `seq` rises with each new list, `arkEpoch` only
 * when its keys are made anew. Certificates last 60 days here, so the tests jump 31 days to make
 * renewal due and 61 to go past the end.
 */
import { expect, test } from "vitest";
import { type DeviceListParts, deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { linkV3 } from "#crypto/devices/device-link.ts";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import { ed25519Sign } from "#crypto/primitives/ed25519.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { signLinkedCert } from "./certificates/linked-certs.ts";
import { ownOffer } from "./certificates/own-cert.ts";

const days = (count: number) => hours(24 * count);

/** Without the words. */
async function link({ app }: Phone, { app: holder }: Phone): Promise<void> {
  const offer = await ownOffer(app);
  const { identity, relayAccountId: account } = holder;
  if (!offer || !identity || !account) throw new Error("nothing to link");
  const sign = (message: Uint8Array) => toBase64(identity.sign(message));
  const label = linkV3.recordLabel(offer);
  // Two signatures with different aims: the first is for the link itself, the second ties the
  // prekey to this device id, so that peers can check it.
  const record = {
    label,
    signature: sign(linkV3.recordMessage(offer)),
    spk_sig: sign(deviceSpk.message(offer.did, offer.dspk)),
  };
  const issuedAt = Math.floor(app.clock.now() / 1000);
  const cert = await signLinkedCert(holder, identity, account, offer, issuedAt);
  // The relay has to know the device before that can log in further down.
  await holder.relay.linkDevice({
    device_id: offer.did,
    device_pub: offer.dsk,
    spk: offer.dspk,
    ...record,
    cert,
  });
  const sent = linkV3.payload({ account, identity, record, cert, settings: {} });
  // The detour through JSON gives the new device only what survives being sent as text.
  const taken = linkV3.accept(JSON.parse(JSON.stringify(sent)), offer);
  app.identity = taken.identity;
  await app.secureStore.linkedSecrets.save(taken.store);
  await app.secureStore.devCert.save(JSON.stringify(taken.cert));
  await app.secureStore.linkedDevice.save(true);
  // The new device has no session yet. It gets one by signing the relay's nonce with its own seed,
  // and the token has to be saved before the device record is asked for.
  const { challenge, nonce } = await app.relay.loginDeviceChallenge(account, offer.did);
  const signature = ed25519Sign(
    linkV3.loginMessage(account, offer.did, nonce),
    await app.devices.deviceSeed(),
  );
  const { accountId, token } = await app.relay.loginDeviceVerify(challenge, toBase64(signature));
  app.relayAccountId = accountId;
  await app.secureStore.saveAccount(accountId, token);
  await app.devices.ensureDeviceRecord();
}

function listOf({ app }: Phone): DeviceListParts | undefined {
  return deviceCertMsg.parseList(String(app.devices.ownDeviceList?.msg));
}

test("a device gets one seed and one place at the relay, whoever asks first", async () => {
  const [a] = await phones(1);
  const { devices } = a.app;
  // Both calls start before either has finished, so two different ids would show if each made its
  // own.
  const ids = await Promise.all([devices.ensureDeviceId(), devices.ensureDeviceId()]);
  await a.register();
  await Promise.all([devices.ensureDeviceRecord(), devices.ensureDeviceRecord()]);
  expect(new Set(ids)).toEqual(new Set([devices.deviceId]));
  expect(a.log.filter((line) => line.includes("[device] registered"))).toHaveLength(1);
  expect(devices.ownDevices).toMatchObject([{ device_id: devices.deviceId, role: "holder" }]);
  expect(listOf(a)).toMatchObject({ seq: 1, arkEpoch: 1, revoked: new Map() });
  await a.restart();
  expect(a.app.devices.deviceId).toBe(ids[0]);
});

test("the signed list follows the devices that come and go", async () => {
  const [a, c] = await phones(2);
  await a.register();
  const b = await a.another();
  await link(c, a);
  // Both of those with the words want to sign the next list.
  await a.clock.settle();
  await a.app.devices.refreshDevices();
  const all = [a, b, c].map(({ app }) => app.devices.deviceId);
  expect(new Set(listOf(a)?.certs.keys())).toEqual(new Set(all));
  // Registering made list 1, and the two devices that joined bring it to 3. Nobody has left, so
  // the keys of the first list are kept.
  expect(listOf(a)).toMatchObject({ seq: 3, arkEpoch: 1, revoked: new Map() });
  await a.app.devices.refreshDevices();
  expect(listOf(a)?.seq).toBe(3);

  // The holder that has just joined can't put out the first device, while the first may remove it
  // at once.
  expect(await b.app.devices.revokeDevice(all[0] ?? "")).toContain("less than 72 hours ago");
  expect(await a.app.devices.revokeDevice(all[1] ?? "")).toBeUndefined();
  const now = Math.floor(a.clock.now() / 1000);
  // A removal makes new keys, one epoch after the highest known: 1 + 1 = 2. The time of leaving is
  // in seconds, like the list's other dates.
  expect(listOf(a)).toMatchObject({ seq: 4, arkEpoch: 2, revoked: new Map([[all[1], now]]) });
  expect(a.app.devices.siblingDevices().map(({ device_id }) => device_id)).toEqual([all[2]]);
  await c.app.devices.refreshDevices();
  expect(await c.app.devices.myV2Cert()).toBeDefined();
  expect(c.app.devices).toMatchObject({ removalUnfinished: false, certDaysLeft: 60 });
});

test("a holder renews the certificates of devices that it let in, and of no others", async () => {
  const [a, b] = await phones(2);
  await a.register();
  await link(b, a);
  const before = await b.app.secureStore.devCert.read();
  // The relay makes up a device that seems to have been let in long ago.
  const spy = new PlainDevice(a.relay.url, undefined, () => a.clock.now() - days(40));
  // The spy's record names this account, though the account has signed nothing for it.
  spy.account.id = a.app.relayAccountId ?? "";
  const { device_id, device_pub, label, signature, spk, spk_sig, cert } = spy.record({ role: "linked" });
  a.relay.store.run(
    `INSERT INTO devices (account, id, pub, signature, label, is_primary, role, has_had_words, spk, spk_sig, cert,
        added_at, settles_at, seen_at)
        VALUES (@account, @id, @pub, @signature, @label, 0, 'linked', 0, @spk, @spk_sig, @cert, 0, 0, 0)`,
    {
      account: spy.account.id,
      id: device_id,
      pub: device_pub,
      signature,
      label,
      spk,
      spk_sig,
      cert: JSON.stringify(cert),
    },
  );
  await a.app.devices.refreshDevices();
  // Its row does have a certificate, so the list needn't wait for one; the device is merely left
  // out.
  expect(listOf(a)?.certs.has(device_id)).toBe(false);

  await a.clock.jump(days(31));
  await a.app.devices.refreshDevices();
  // After a renewal the next refresh is due one second later, and this lets it run.
  await a.clock.skip(seconds(1));
  // One line stands for the linked device. Renewing the spy's certificate, or failing to, would
  // add another.
  expect(a.log.filter((line) => /cert_renewed|renew_fail/.test(line))).toHaveLength(1);
  const rows = a.app.devices.ownDevices;
  expect(rows.find((row) => row.device_id === device_id)?.cert).toEqual(cert);

  await b.app.devices.refreshDevices();
  const after = await b.app.secureStore.devCert.read();
  expect(after).not.toBe(before);
  expect(rows.map((row) => row.cert?.msg)).toContain(JSON.parse(after ?? "").msg);

  // A device that has lost its stored certificate takes it again from its row at the relay.
  await b.app.secureStore.devCert.remove();
  await b.app.devices.refreshDevices();
  expect(JSON.parse((await b.app.secureStore.devCert.read()) ?? "")).toEqual(JSON.parse(after ?? ""));
});

test("a window that stays open for months renews its certificate, and friends go on reading it", async () => {
  const { a, b, atA, atB } = await friends();
  for (let month = 1; month <= 3; month++) {
    // Three jumps make 93 days, more than one certificate lasts, so the last message is readable
    // only if renewals have happened on the way.
    await a.clock.jump(days(31));
    await a.clock.skip(minutes(1));
    await a.app.peerDevices.ensurePeerDeviceBundles(idOf(b));
    await b.app.outgoing.sendMessage(atB, `month ${month}`);
    await a.clock.skip(minutes(1));
  }
  expect(atA.messages.map(({ text }) => text)).toEqual(["month 1", "month 2", "month 3"]);
  // The first list and one for each of the three renewals give 4, since a list names certificates
  // by their hashes and a renewed one no longer matches.
  expect([listOf(b)?.seq, await b.app.devices.myV2Cert()]).toEqual([4, expect.anything()]);
});

test("a device whose certificate has run out isn't called a removed one, and is read again once it has a new one", async () => {
  const { a, b, atA, atB } = await friends();
  const say = async (text: string) => {
    await b.app.outgoing.sendMessage(atB, text);
    await a.clock.skip(minutes(2));
  };
  await say("one");
  await say("two");
  // While these requests fail, the device can't renew, and the jump of 61 days leaves it with a
  // certificate that has run out.
  b.relay.test.answer("/api/devices", 502, {}, { times: 1000 });
  await a.clock.jump(days(61));
  await a.clock.skip(minutes(1));
  await a.app.peerDevices.ensurePeerDeviceBundles(idOf(b));
  await say("three");
  // The third message is held back, not lost: it shows up at the end together with the fourth.
  expect(atA.messages.map(({ text }) => text)).toEqual(["one", "two"]);

  b.relay.test.answer("/api/devices", 502, {}, { times: 1 });
  await a.app.devices.refreshDevices();
  // Six hours is the pause between two rounds of upkeep, so the device renews by itself, with no
  // refresh called for it here.
  await a.clock.jump(hours(6));
  await say("four");
  await a.clock.skip(minutes(5));
  expect(atA.messages.map(({ text }) => text)).toEqual(["one", "two", "three", "four"]);
});

test("on a clock that is two months ahead, what friends write waits until it is right", async () => {
  const { a, b, atB } = await friends();
  for (const text of ["one", "two"]) {
    await say(b, a, text);
    await a.clock.skip(minutes(2));
  }
  const textsAtA = async () => (await storedAt(a, b)).map(({ text }) => text);
  // By this clock the friend's 60-day certificate seems to have run out, though it is still good.
  a.clockLead = days(61);
  await a.restart();
  await a.app.peerDevices.ensurePeerDeviceBundles(idOf(b));
  const last = atB.messages.at(-1);
  if (last) await b.app.messages.editMessage(atB, last, "changed");
  await a.clock.skip(minutes(10));
  // The edit has not been applied yet. Once the clock is right it is, without the friend sending
  // it again.
  expect(await textsAtA()).toEqual(["one", "two"]);
  a.clockLead = 0;
  await a.clock.skip(minutes(10));
  expect(await textsAtA()).toEqual(["one", "changed"]);
});
