/*
 * Checks how a phone decides which devices of another account it writes to and reads from, as the
 * relay's answers and the account's signed lists change. In most tests a single phone faces a
 * `Peer`, which signs real certificates and lists and takes the place of the relay's
 * `fetchBundle`, so a test sets the next answer and counts the requests. Steps within a test build
 * on each other: the highest list number seen, the pause between requests and the notes on gone or
 * signed devices carry over. The last test uses whole phones of two friends instead.
 */
import { expect, test, vi } from "vitest";
import { readJsonObject } from "#core/json.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { fromBase64, fromUtf8, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import type { KeyBundle } from "#net/api/key-calls.ts";
import { AccountGoneException } from "#net/api/relay-errors.ts";
import { newConversation } from "#records/conversation.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

/**
 * One date for every certificate: `list()` and `bundle()` each build them anew, and the texts have
 * to come out the same for the same device.
 */
const issuedAt = Math.floor(Date.now() / 1000) - 60;

/** A peer's account, as the relay tells of it. */
class Peer {
  readonly identity = VelmuraIdentity.generate();
  readonly id = "peer-1";
  asked = 0;
  answer = (): KeyBundle => this.bundle([]);

  constructor({ app }: Phone) {
    // `answer` is looked up at each call, so a test can swap it midway. The count goes up first,
    // so a request that ends in an error counts too.
    const fetchBundle = async () => {
      this.asked++;
      return this.answer();
    };
    Object.assign(app.relay, { fetchBundle });
  }

  cert(deviceId: string) {
    const names = {
      account: this.id,
      deviceId,
      dsk: `${deviceId}-key`,
      dik: "aWs=",
      dspk: `${deviceId}-spk`,
    };
    const role = "holder" as const;
    const msg = deviceCertMsg.cert({
      ...names,
      role,
      dkem: new Uint8Array(8),
      identityEpoch: 0,
      issuedAt,
    });
    return { ...this.#sign(msg), dkem: toBase64(new Uint8Array(8)) };
  }

  list(seq: number, devices: string[]) {
    const certs = new Map(devices.map((id) => [id, this.cert(id).msg]));
    const ark = { arkEpoch: 1, arkX: "eA==", arkKem: new Uint8Array() };
    const times = { identityEpoch: 0, issuedAt: 0, revoked: new Map() };
    // The number stands in the signed text and again beside it. A list without devices is still a
    // signed one, which is how an account says that it has none.
    return { seq, ...this.#sign(deviceCertMsg.list({ account: this.id, seq, ...ark, ...times, certs })) };
  }

  /**
   * Every device gets a good certificate and a signed prekey, also one that `list` doesn't name.
   * What keeps "spy" out is therefore the list alone. Without `list` the relay withholds it.
   */
  bundle(devices: string[], list?: object): KeyBundle {
    return {
      identity_key: toBase64(this.identity.identityPub),
      signing_key: toBase64(this.identity.signingPub),
      pq_signing_key: undefined,
      signed_prekey: undefined,
      pq_signed_prekey: undefined,
      caps: [],
      keymap_v: 1,
      devices: devices.map((id) => ({
        device_id: id,
        spk: `${id}-spk`,
        spk_sig: toBase64(this.identity.sign(deviceSpk.message(id, `${id}-spk`))),
        cert: this.cert(id),
      })),
      device_list: list as KeyBundle["device_list"],
    };
  }

  #sign(msg: string) {
    return { msg, sig_ed: toBase64(this.identity.sign(deviceCertMsg.bytes(msg))) };
  }
}

async function phoneWithPeer() {
  const [phone] = await phones(1);
  const peer = new Peer(phone);
  const { peerDevices } = phone.app;
  const ids = () => peerDevices.peerDevices.get(peer.id)?.map(({ id }) => id);
  // The answer stays in place for later requests. The jump of 15 seconds gets past the pause in
  // which the relay isn't asked again; without it a second call would tell nothing of the new
  // answer.
  const renew = async (devices: string[], list?: object) => {
    peer.answer = () => peer.bundle(devices, list);
    await phone.clock.jump(seconds(15));
    return peerDevices.ensurePeerDeviceBundles(peer.id);
  };
  return { phone, peer, peerDevices, ids, renew };
}

test("a peer's devices follow its signed list, also after a restart", async () => {
  const { phone, peer, ids, renew } = await phoneWithPeer();
  // Kept for use twice over: as list 1 at first, and as an outdated one once list 2 is in force.
  const both = peer.list(1, ["phone", "laptop"]);
  // Each step has its name, whether the devices count as changed, the ids known afterwards, and
  // what is done. The order matters, as each starts from what the one before has left. The last
  // takes all devices away and still gives false.
  const steps: [string, boolean, string[] | undefined, () => Promise<boolean>][] = [
    ["first seen", true, ["phone", "laptop"], () => renew(["phone", "laptop"], both)],
    ["the same in another order", false, ["phone", "laptop"], () => renew(["laptop", "phone"], both)],
    [
      "one that the list doesn't have",
      false,
      ["phone", "laptop"],
      () => renew(["phone", "spy", "laptop"], both),
    ],
    [
      "the same while the list is withheld",
      false,
      ["phone", "laptop"],
      () => renew(["spy", "phone", "laptop"]),
    ],
    [
      "one gone, one new",
      true,
      ["laptop", "pad"],
      () => renew(["pad", "laptop"], peer.list(2, ["laptop", "pad"])),
    ],
    ["an older list", false, ["laptop", "pad"], () => renew(["pad", "laptop", "phone"], both)],
    ["none that the list has", false, ["laptop", "pad"], () => renew(["spy"])],
    ["a newer list without any", false, undefined, () => renew([], peer.list(3, []))],
  ];
  for (const [name, changed, devices, step] of steps) {
    expect([await step(), ids()], name).toEqual([changed, devices]);
  }
  // Number 4, since list 3 is in force by now and a lower number would not be taken.
  await renew(["pad", "laptop"], peer.list(4, ["laptop", "pad"]));
  // Goes through `phone.app` at each call, so that after the restart it reads what was loaded
  // then.
  const known = () => {
    const { peerDeviceSpk, peerDevSeen } = phone.app.peerDevices;
    return [peerDeviceSpk.get(peer.id), phone.app.peerDevices.devicesOf(peer.id), peerDevSeen.get(peer.id)];
  };
  const before = known();
  await phone.restart();
  expect(known()).toEqual(before);
  expect(phone.app.peerDevices.peerDevices.get(peer.id)).toMatchObject([
    { id: "pad", spk: "pad-spk" },
    { id: "laptop" },
  ]);
});

test("the relay is asked once for all who want to know, and left alone for a while", async () => {
  const { phone, peer, peerDevices } = await phoneWithPeer();
  const ask = () => peerDevices.ensurePeerDeviceBundles(peer.id);
  peer.answer = () => peer.bundle(["phone"]);
  // Both ask before the relay has answered and share one request, which the count of 1 below
  // confirms.
  expect(await Promise.all([ask(), ask()])).toEqual([true, true]);
  await phone.clock.skip(seconds(14));
  expect([await ask(), peer.asked]).toEqual([false, 1]);

  // The bundle came with `keymap_v` 1, so hearing of version 1 is no news, while 2 is above it and
  // leads to a request.
  peerDevices.onPeerKeymapVersion(peer.id, 1);
  await phone.clock.settle();
  expect(peer.asked).toBe(1);
  peerDevices.onPeerKeymapVersion(peer.id, 2);
  await phone.clock.settle();
  expect(peer.asked).toBe(2);

  peer.answer = () => {
    throw new AccountGoneException();
  };
  // A minute is well past the usual pause. That the count stays at 3 after the second wait is thus
  // due to the account being noted as gone, which lasts until the next join.
  await phone.clock.skip(minutes(1));
  await ask();
  await phone.clock.skip(minutes(1));
  expect([await ask(), peer.asked]).toEqual([false, 3]);
  await phone.app.announce("joined");
  await ask();
  expect(peer.asked).toBe(4);
});

test("a device that once signed its prekey can't go back to an unsigned one", async () => {
  const { phone, peer, peerDevices } = await phoneWithPeer();
  const { peerSigningKeys } = phone.app.rows;
  const signature = toBase64(peer.identity.sign(deviceSpk.message("phone", "spk")));
  const adopts = (proof?: string) => peerDevices.adoptPeerDeviceSpk(peer.id, "phone", "spk", proof);
  // No list of the peer is known, so `dlAdmits` lets the prekey through to the signature check.
  // While the signing key is unknown too, a missing signature is refused, but one that can't be
  // checked is let pass.
  expect([adopts(), adopts("bm8=")]).toEqual([false, true]);
  peerSigningKeys.set(peer.id, toBase64(peer.identity.signingPub));
  // With the key known the bad signature fails. The good one gives "signed", which notes the
  // device in `peerSignedDevices`.
  expect([adopts("bm8="), adopts(signature)]).toEqual([false, true]);
  peerSigningKeys.delete(peer.id);
  // Now a checked signature is required of this device, so even the good one is refused when there
  // is no key to check it by.
  expect(adopts(signature)).toBe(false);
});

test("bodies carry the own device list, whole until a message has arrived", async () => {
  const { phone, peer, peerDevices } = await phoneWithPeer();
  const { devices } = phone.app;
  const hinted = (body: object, skip = false) =>
    readJsonObject(fromUtf8(peerDevices.withDlHint(peer.id, utf8(JSON.stringify(body)), skip)));
  expect(hinted({ text: "a" })).toEqual({ text: "a" });
  const list = { seq: 3, msg: "list", sig_ed: "ed", ark_kem: "kem" };
  vi.spyOn(devices, "ownDeviceList", "get").mockReturnValue(list);
  expect(hinted({ text: "a" }, true)).toEqual({ text: "a" });
  expect(hinted({ v: 2 })).toEqual({ v: 2 });
  const whole = { text: "a", dls: 3, dl: { msg: "list", sig_ed: "ed" } };
  // Sending alone doesn't shorten the hint: the second body is as whole as the first. Only
  // `noteRead` leaves just the number.
  expect([hinted({ text: "a" }), hinted({ text: "a" })]).toEqual([whole, whole]);
  peerDevices.noteRead(peer.id);
  expect(hinted({ text: "a" })).toEqual({ text: "a", dls: 3 });
});

test("a device that left is turned away with one word to the user, and the relay isn't asked again at once", async () => {
  const { phone, peer, peerDevices, ids, renew } = await phoneWithPeer();
  const contact = { id: "c1", nickname: "Ann", handle: "ann", online: false, accountId: peer.id };
  const chat = newConversation(contact, 0, []);
  phone.app.conversations.list(chat);
  await renew(["phone", "laptop"], peer.list(1, ["phone", "laptop"]));
  const refuses = (device: string) => peerDevices.dlRefusesSender(peer.id, device);
  expect([await refuses("laptop"), peer.asked]).toEqual([false, 1]);

  const list = peer.list(2, ["phone"]);
  peer.answer = () => peer.bundle(["phone"], list);
  // The list comes with a message here, so the laptop is dropped without a request and the count
  // stays at 1.
  peerDevices.onPeerDlHint(peer.id, 2, list);
  await phone.clock.settle();
  expect(phone.log.join("\n")).toContain('dl_inband  {"from":"peer-1","seq":2,"dropped":1}');
  expect([peer.asked, ids()]).toEqual([1, ["phone"]]);
  // The laptop was on list 1 and is gone from list 2, so it is refused outright. No list has named
  // "spy", so its envelope is to come again. The three calls cost one request between them.
  expect([await refuses("laptop"), await refuses("laptop"), await refuses("spy")]).toEqual([
    true,
    true,
    "later",
  ]);
  expect(peer.asked).toBe(2);
  // One notice, though the laptop was refused twice, and none for "spy". The two escapes are
  // Unicode isolates, which keep the direction of a nickname's script from upsetting the sentence
  // around it.
  expect(chat.messages.map(({ text }) => text)).toEqual([
    "A device \u2068Ann\u2069 removed from their account tried to write to you. Nothing it sent was shown.",
  ]);

  peer.answer = () => peer.bundle(["phone", "pad"], peer.list(3, ["phone", "pad"]));
  await phone.clock.skip(seconds(16));
  expect([await refuses("pad"), peer.asked]).toEqual([false, 3]);
  const told = chat.messages.length;
  expect([await refuses("spy"), chat.messages.length]).toEqual([true, told]);
});

test("an envelope has to come again while the relay doesn't say whose device wrote it", async () => {
  const { phone, peer, peerDevices, renew } = await phoneWithPeer();
  await renew(["phone"], peer.list(1, ["phone"]));
  const refuses = () => peerDevices.dlRefusesSender(peer.id, "pad");
  // Kept to be put back once the relay has failed. An ordinary error, unlike
  // `AccountGoneException`, says nothing about the peer, so the verdict has to wait.
  const { answer } = peer;
  peer.answer = () => {
    throw new Error("no way");
  };
  expect(await refuses()).toBe("later");
  await phone.clock.skip(seconds(15));
  peer.answer = answer;
  expect(await refuses()).toBe(true);
});

test("what a removed device writes is read by nobody, and friends write to it no more", async () => {
  const { a, b, atA, atB } = await friends();
  await b.app.handles.setHandle("Lighthouse");
  const tablet = await b.another();
  await b.app.outgoing.sendMessage(atB, "from both of us");
  await a.clock.skip(minutes(1));
  const devices = () => a.app.peerDevices.peerDevices.get(atA.contact.accountId ?? "");
  expect(devices()).toHaveLength(2);
  await a.app.outgoing.sendMessage(atA, "hello");
  await a.clock.skip(minutes(1));

  await b.app.devices.revokeDevice(tablet.app.devices.deviceId ?? "");
  await a.clock.skip(minutes(1));
  await b.app.outgoing.sendMessage(atB, "it was stolen");
  await a.clock.skip(minutes(1));
  expect(devices()).toMatchObject([{ id: b.app.devices.deviceId }]);
  // Its own relay doesn't take anything from it any more.
  const ann = idOf(a);
  const device = a.app.devices.deviceId ?? "";
  // The removed tablet still has its sessions and keys. It encrypts with them, and the result is
  // handed straight to `handleIncoming`, past the relay.
  const { peerDevices, peerKeys, sessions } = tablet.app;
  const identity = fromBase64(peerKeys.peerIdKeys.get(ann) ?? "");
  const signed = fromBase64(peerDevices.peerDeviceSpk.get(ann)?.get(device) ?? "");
  // A day before the device left, so by date alone `counts` could take it for something written
  // earlier. It doesn't, because `leftAt` gives nothing once all that had waited is read. An
  // envelope without a date is turned down there in any case.
  const yesterday = a.clock.now() - hours(24);
  for (const [text, at] of [
    ["dated back", yesterday],
    ["give me", undefined],
    ["your money", undefined],
  ] as const) {
    const body = utf8(JSON.stringify({ mid: text, text }));
    const ciphertext = await sessions.ratchetEncryptToDevice(ann, device, identity, signed, body);
    await a.app.incoming.handleIncoming({ id: text, from: idOf(b), ciphertext, at });
  }
  await a.clock.skip(minutes(1));
  // The whole chat is compared, so none of the three texts may show up, and the three attempts
  // together bring one notice.
  expect(atA.messages.map(({ text }) => text)).toEqual([
    "from both of us",
    "hello",
    "it was stolen",
    expect.stringMatching(/^A device .Lighthouse. removed from their account/),
  ]);
});
