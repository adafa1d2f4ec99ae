/*
 * Plays out what somebody can try in a friend's name, with the relay's help or without, and checks
 * that the friend's keys, devices, prekeys and sessions hold. `friendsAndImpostor` sets up two who
 * know each other and a third whose app goes by the friend's account; a test then posts forged
 * envelopes with `forge`, or makes the relay lie with `lie`. What `a` ends up with is read from
 * its chats, its key and device records and its log. Time is the test clock's, so nothing arrives
 * or is tried again until a test skips ahead.
 */
import { expect, test } from "vitest";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { fromBase64, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { Envelope } from "#crypto/sessions/envelope.ts";
import type { Conversation } from "#records/conversation.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { idOf, post, write } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

/** Two who have talked until they know each other's devices, and a third whose envelopes to `a` name `b` as sender. */
async function friendsAndImpostor() {
  const { a, b, atA, atB } = await friends();
  // Both directions are used, and twice, so that neither side is still at its first envelope when
  // a test begins.
  for (const text of ["one", "two"]) {
    await say(a, atA, text);
    await say(b, atB, text);
  }
  const impostor = await a.beside();
  await impostor.register();
  const impostorId = idOf(impostor);
  // The impostor's own id is kept in `impostorId` first, since from here on its app goes by the
  // account of `b`.
  impostor.app.relayAccountId = idOf(b);
  // The default turns a missing envelope into an empty one, so results of `write` and
  // `firstEnvelope` can be passed on as they are.
  const forge = (envelope = "") => post(impostor, a, envelope);
  return { a, b, atA, atB, impostor, impostorId, forge };
}

/**
 * Sends one text and lets 30 seconds pass, so that it has been delivered and answered before the
 * next step.
 */
async function say({ app, clock }: Phone, chat: Conversation, text: string): Promise<void> {
  await app.outgoing.sendMessage(chat, text);
  await clock.skip(seconds(30));
}

/** From now on the relay gives this answer. */
function lie({ relay }: Phone, path: string, answer: object): void {
  // The round trip through JSON drops fields that are undefined, as sending would, and cuts the
  // answer off from objects that a test changes later.
  relay.test.answer(path, 200, JSON.parse(JSON.stringify(answer)));
}

/**
 * Leaves out the two texts of the set-up, so an expected list names only what came after. Notices
 * count as messages and do show up here.
 */
function textsIn({ messages }: Conversation): string[] {
  return messages.map(({ text }) => text).filter((text) => text !== "one" && text !== "two");
}

/**
 * The devices of `peer` as the second phone has them on record, in their stored order. Undefined
 * means that there is no record, which is not the same as an empty list.
 */
function devicesOf(peer: Phone, { app }: Phone): string[] | undefined {
  return app.peerDevices.peerDevices.get(idOf(peer))?.map(({ id }) => id);
}

/** The first envelope of a new session with the one device of `to`, which names the device that wrote it. */
async function firstEnvelope({ app }: Phone, to: Phone): Promise<string | undefined> {
  const peer = idOf(to);
  const device = to.app.devices.deviceId ?? "";
  await app.peerDevices.ensurePeerDeviceBundles(peer);
  // Without this the envelope would go on in the session that stands, and wouldn't be a first one.
  await app.sessions.forget(`${peer}|${device}`);
  const ik = fromBase64(app.peerKeys.peerIdKeys.get(peer) ?? "");
  const spk = fromBase64(app.peerDevices.peerDeviceSpk.get(peer)?.get(device) ?? "");
  return app.sessions.ratchetEncryptToDevice(peer, device, ik, spk, utf8("{}"));
}

test("a relay that names another identity key doesn't take over a running chat", async () => {
  const { a, b, atA, atB, impostor } = await friendsAndImpostor();
  const genuineKey = a.app.peerKeys.peerIdKeys.get(idOf(b));
  const chat = impostor.app.incoming.connectedConversationFor(idOf(a));
  await say(impostor, chat, "it's me");
  // Anybody can write that, so it is worth no word while the relay doesn't go along.
  expect(textsIn(atA)).toEqual([]);

  const identity_key = toBase64(impostor.app.identity?.identityPub ?? new Uint8Array());
  // Only the identity key and the devices are forged; the signing key stays the friend's.
  // `learnBundle` has to turn the whole bundle away for the identity key alone.
  const forged = { ...(await a.app.relay.fetchBundle(idOf(b))), identity_key, devices: [] };
  lie(a, `/api/keys/${idOf(b)}`, forged);
  // Both sides forget their session, here and below, so that the next envelope must start from
  // keys, and `a` has to ask the relay that lies.
  await impostor.app.sessions.forget(idOf(a));
  await say(impostor, chat, "new phone");
  await impostor.app.devices.broadcastDeviceList();
  await a.app.sessions.forget(idOf(b));
  expect(await write(a, b, "to whom the relay names")).toBe("");
  await say(a, atA, "a secret");

  expect(a.app.peerKeys.peerIdKeys.get(idOf(b))).toBe(genuineKey);
  expect(devicesOf(b, a)).toEqual([b.app.devices.deviceId]);
  // Sorting makes the order of arrival irrelevant: the capital of the notice comes before the
  // small "a".
  expect(textsIn(atA).sort()).toEqual([
    expect.stringMatching(/^Velmura refused a changed signing key/),
    "a secret",
  ]);
  // The refusal costs the friends nothing: the text still reaches the real `b`.
  expect(textsIn(atB)).toEqual(["a secret"]);
});

test("neither the relay nor one of a friend's devices can take away another that the friend has signed for", async () => {
  const { a, b, atA } = await friends();
  const tablet = await b.another();
  await say(a, atA, "one");
  await say(a, atA, "two");
  const both = devicesOf(b, a);
  // The rest proves something only if `a` knows both devices by now.
  expect(both).toHaveLength(2);

  const bundle = await a.app.relay.fetchBundle(idOf(b));
  const devices = bundle.devices.filter(({ device_id }) => device_id === tablet.app.devices.deviceId);
  // The relay now shows the tablet alone. `reconcileDevices` by itself would drop a device that
  // isn't listed, so what keeps it must be the list that the friend has signed.
  lie(a, `/api/keys/${idOf(b)}`, { ...bundle, devices });
  await a.app.peerDevices.ensurePeerDeviceBundles(idOf(b));
  expect(devicesOf(b, a)).toEqual(both);

  const rest = tablet.app.devices.ownDevices.filter(({ device_id }) => device_id !== b.app.devices.deviceId);
  // Now the tablet is misled about its own account, so that the list it sends round lacks the
  // other device.
  lie(tablet, "/api/devices", { devices: rest });
  await tablet.app.devices.refreshDevices();
  await a.clock.skip(seconds(30));
  // Shows that a device list did arrive; otherwise the next line would hold just because nothing
  // had happened.
  expect(a.log.filter((line) => line.includes("devlist_recv")).length).toBeGreaterThan(0);
  expect(devicesOf(b, a)?.toSorted()).toEqual(both?.toSorted());
});

test.each(["another key", "an unknown certificate", "a copied certificate"])(
  "first envelopes with %s in a friend's name don't use up the friend's prekeys, and raise no alarm",
  async (kind) => {
    const { a, b, atA, impostor, impostorId, forge } = await friendsAndImpostor();
    // So that nothing but the forgeries is sent.
    impostor.app.rows.sealAnnounced.set(idOf(a), impostor.app.program.build.number);
    const forgeries: (string | undefined)[] = [];
    if (kind !== "another key") {
      impostor.app.rows.x3v2Devs.set(idOf(a), new Set([a.app.devices.deviceId ?? ""]));
      // It names the friend's own device, and shows a certificate that the impostor signed for the friend's account.
      await impostor.app.peerDevices.ensurePeerDeviceBundles(idOf(a));
      const { devices } = impostor.app;
      const cert = await devices.myV2Cert();
      // The text of the certificate is rewritten to name the friend's account and device, while
      // its other fields stay as they were. This needs the impostor's real ids, so it comes before
      // `deviceId` is replaced below.
      const msg = String(cert?.msg)
        .replace(impostorId, idOf(b))
        .replace(devices.deviceId ?? "", b.app.devices.deviceId ?? "");
      Object.assign(devices, { deviceId: b.app.devices.deviceId, myV2Cert: async () => ({ ...cert, msg }) });
    }
    for (let made = 0; made < 8; made++) {
      // Forgetting each time makes all eight of them first envelopes, not one first envelope and
      // seven that follow it.
      await impostor.app.sessions.forget(idOf(a));
      forgeries.push(await (kind === "another key" ? write(impostor, a, "hi") : firstEnvelope(impostor, a)));
    }
    // Here the certificate is the friend's real one with the identity key it names; only `sig_ed`
    // is replaced, by 64 zero bytes. The envelopes are written again with these fields over their
    // own.
    if (kind === "a copied certificate") {
      const cert = await b.app.devices.myV2Cert();
      const ik = deviceCertMsg.parseCert(String(cert?.msg))?.identityKey;
      const copied = { dc: { ...cert, sig_ed: toBase64(new Uint8Array(64)) }, ik };
      for (const [at, envelope = ""] of forgeries.entries())
        forgeries[at] = Envelope.write({ ...Envelope.read(envelope).fields.fields, ...copied });
    }
    // Counts the friend's one-time prekeys that the relay still has. A lookup that takes one for
    // each forgery would make the number fall.
    const left = () => a.relay.store.all("SELECT 1 FROM one_time_prekeys WHERE account = ?", idOf(b)).length;
    const before = left();
    for (const envelope of forgeries) forge(envelope);
    await a.clock.skip(minutes(10));
    // One refusal for each of the eight forgeries, under either of the two names, so none was
    // dropped without a look.
    expect(a.log.filter((line) => /(sender_key|x3v2)_refused/.test(line))).toHaveLength(8);
    expect(left()).toBe(before);
    expect(textsIn(atA)).toEqual([]);
  },
);

test("however many keys somebody invents for an account, each is turned away when it is looked at again", async () => {
  const [{ app, clock }] = await phones(1, { registered: true });
  const judge = async () => {
    const verdicts = new Set<string>();
    // The same 1500 keys are asked about in both rounds. The set keeps each verdict once, in the
    // order of first appearance, so ["no", "later"] means that the first keys were refused at once
    // and some later ones put off.
    for (let key = 0; key < 1500; key++)
      verdicts.add(await app.peerDevices.senderChecks.checkIdKey("nobody", `key ${key}`));
    return [...verdicts];
  };
  expect(await judge()).toEqual(["no", "later"]);
  await clock.skip(minutes(5));
  expect(await judge()).toEqual(["no"]);
});

test("unreadable envelopes in a friend's name don't turn the certified session into an older kind", async () => {
  const { a, b, atA, atB, impostor, forge } = await friendsAndImpostor();
  impostor.app.devices.deviceId = b.app.devices.deviceId;
  const peer = idOf(a);
  const device = a.app.devices.deviceId ?? "";
  // The envelope itself isn't needed: the call leaves the impostor with a session to this device,
  // in which `forgeUnreadable` goes on.
  await firstEnvelope(impostor, a);
  // Looks only at sessions with a single device, whose address is `account|device`. Those of `a`
  // come first, so [2, 2] is one session on either side.
  const versions = () =>
    [a, b].flatMap(({ app }) =>
      [...app.sessions.liveSessions].flatMap(([address, session]) =>
        address.includes("|") ? session.x3dhVersion : [],
      ),
    );
  const forgeUnreadable = async (times: number) => {
    for (let round = 0; round < times; round++) {
      const none = new Uint8Array();
      forge(await impostor.app.sessions.ratchetEncryptToDevice(peer, device, none, none, utf8("{}")));
      // Each round waits 21 seconds, and four rounds are expected to bring four new sessions, one
      // for each.
      await a.clock.skip(seconds(21));
    }
  };
  await forgeUnreadable(4);
  expect(a.log.filter((line) => line.includes("rekey_sent"))).toHaveLength(4);
  expect(versions()).toEqual([2, 2]);
  await say(a, atA, "three");
  expect([textsIn(atB), versions()]).toEqual([["three"], [2, 2]]);

  // Only when the new session stays unanswered too may it be the kind of session that the device can't take, and never with
  // somebody who was promised certificates.
  b.wire.swallow();
  a.app.rows.certifiedTold.delete(idOf(b));
  // Two rounds without an answer aren't enough, the third is: then the session of `a`, first in
  // the list, has version 1.
  await forgeUnreadable(2);
  expect(a.log.filter((line) => line.includes("x3v2_fallback"))).toHaveLength(0);
  await forgeUnreadable(1);
  expect(versions()[0]).toBe(1);
});
