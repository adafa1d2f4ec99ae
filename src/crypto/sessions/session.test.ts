/*
 * Plays both ends of a session: `Device` holds one side's keys and current session, and the tests
 * pass envelopes between two of them. A start gives a session to one side only; the other gets its
 * own from `answer`, which returns it without storing it, so that a test decides whether to take
 * it over. Refusals are provoked by changing a genuine first envelope. The last test reads
 * envelopes from a fixture instead, which shows a change of format that two sides running the same
 * code would agree on.
 */
import { expect, test } from "vitest";
import fixture from "#test/other-device/envelopes.json";
import { deviceCertMsg } from "../devices/device-cert.ts";
import { VelmuraIdentity } from "../identity/identity.ts";
import { pqPrekey } from "../identity/pq-prekeys.ts";
import { fromBase64, fromUtf8, toBase64, utf8 } from "../primitives/encoding.ts";
import { mlKem768, mlKem1024 } from "../primitives/post-quantum.ts";
import { randomBytes } from "../primitives/primitives.ts";
import { type Crossing, sessionCrossing } from "./crossed-session.ts";
import { Envelope } from "./envelope.ts";
import { sealedSender } from "./sealed-sender.ts";
import { RatchetSession } from "./session.ts";
import { initiate, respond } from "./session-start.ts";
import { initiateV2, type OwnDevice, respondV2 } from "./session-start-v2.ts";

type Start = "classic" | "ML-KEM-768" | "ML-KEM-1024" | "version 2";
const starts: Start[] = ["classic", "ML-KEM-768", "ML-KEM-1024", "version 2"];
const now = 1_700_000_000_000;

/**
 * One id serves as account, device and address. `session` is unset until `start` runs or a test
 * assigns an answered one, so `write` and `read` can't come before that.
 */
class Device {
  readonly identity = VelmuraIdentity.generate();
  readonly kem = mlKem1024.keygenFromSeed(randomBytes(64));
  readonly cert: { msg: string };
  readonly own: OwnDevice;
  session!: RatchetSession;

  constructor(readonly id: string) {
    this.identity.deviceSeed = randomBytes(32);
    const identity = this.identity.deviceIdentityKeyPair();
    const signed = this.identity.deviceSignedPreKeyPair();
    const msg = deviceCertMsg.cert({
      account: id,
      deviceId: id,
      dsk: "",
      dik: toBase64(identity.pub),
      dspk: toBase64(signed.pub),
      dkem: this.kem.ek,
      role: "holder",
      identityEpoch: 0,
      issuedAt: 0,
    });
    this.cert = { msg };
    const certHashes = new Set([deviceCertMsg.hex(utf8(msg))]);
    this.own = { certHashes, identity, signed, kemSecret: this.kem.dk };
  }

  async start(to: Device, how: Start, at = now): Promise<void> {
    this.session =
      how === "version 2"
        ? initiateV2(this.cert, this.own.identity, to.asPeer(), at)
        : await initiate(this.identity, await to.prekeys(how), at);
  }

  asPeer() {
    const [certHash = ""] = this.own.certHashes;
    return { certHash, identity: this.own.identity.pub, signed: this.own.signed.pub, kem: this.kem.ek };
  }

  /**
   * `ofDevice` has to go with the device's signed prekey: it travels as `dspk`, by which `respond`
   * picks the matching pair. A one-time prekey is offered only for the classic start.
   */
  async prekeys(how: Start) {
    const kem = how === "ML-KEM-768" ? mlKem768 : mlKem1024;
    // By these numbers `respond` finds the prekey again, from the size of the ciphertext: 1,088
    // bytes lead to 1, and 1,568 to 2.
    const pair = await pqPrekey.keyPair(this.identity, kem === mlKem768 ? 1 : 2);
    const oneTime = { id: 3, pub: this.identity.oneTimePreKeyPair(3).pub };
    return {
      identity: this.identity.identityPub,
      signed: this.identity.deviceSignedPreKeyPub(),
      ofDevice: true,
      ...(how === "classic" ? { oneTime } : { pq: pair && { ek: pair.ek, kem } }),
    };
  }

  write(text: string): Envelope {
    return Envelope.read(this.session.encrypt(utf8(text), { sdev: this.id }));
  }

  read(envelope: Envelope): string {
    return fromUtf8(this.session.decrypt(envelope));
  }

  /**
   * Takes every certificate as trusted, so that only the other checks can refuse.
   */
  answer(envelope: Envelope) {
    if (envelope.prekeyVersion === 2) return respondV2(this.own, envelope, () => true);
    return respond(this.identity, envelope);
  }
}

test.each(starts)("two devices talk, started as %s", async (how) => {
  const a = new Device("a");
  const b = new Device("b");
  await a.start(b, how);
  const first = a.write("hello");
  const second = a.write("are you there?");
  // Writing the first drops `pending`, so the second is a plain `msg` although no answer has come
  // yet.
  expect([first.type, first.sdev, second.type]).toEqual(["pkm", "a", "msg"]);

  const answer = await b.answer(first);
  b.session = answer.session;
  expect(fromUtf8(answer.plaintext)).toBe("hello");
  expect(b.session.originEk).toBe(first.prekeyEk);
  expect(a.session.unanswered).toBe(true);
  expect(a.read(b.write("yes"))).toBe("yes");
  expect([a.session.unanswered, b.session.unanswered]).toEqual([false, false]);
  // Written before the answer arrived but read after it: b must still be able to follow a's
  // earlier chain.
  expect(b.read(second)).toBe("are you there?");
  for (const side of [a, b]) {
    // Goes through text, where undefined fields vanish: `fromJson` has to read a missing `x3dh` as
    // version 1.
    side.session = RatchetSession.fromJson(JSON.parse(JSON.stringify(side.session.toJson())));
    expect(side.session.x3dhVersion).toBe(how === "version 2" ? 2 : 1);
    // ML-KEM-768 goes into the first key but doesn't make the ratchet post-quantum: `initiate`
    // asks for that only with ML-KEM-1024.
    expect(side.session.postQuantum).toBe(how === "version 2" || how === "ML-KEM-1024");
  }
  expect(b.read(a.write("still me"))).toBe("still me");
});

test("what starts no session is refused, and says why", async () => {
  const a = new Device("a");
  const b = new Device("b");
  await a.start(b, "ML-KEM-1024");
  const { fields } = a.write("hello").fields;
  // 1,000 bytes fit neither size of ciphertext. The `tag` cases get past the checks but lead to
  // another shared key, one for want of the ML-KEM secret, the other through a wrong identity key,
  // so decrypting fails.
  const cases: [string, object][] = [
    ["not a prekey message", { t: "msg" }],
    ["pq_ct_size: 1000", { pqct: toBase64(new Uint8Array(1_000)) }],
    ["tag", { pqct: undefined }],
    ["tag", { ik: toBase64(b.identity.identityPub) }],
  ];
  for (const [why, change] of cases) {
    const envelope = Envelope.read(Envelope.write({ ...fields, ...change }));
    await expect(b.answer(envelope), why).rejects.toThrow(why);
  }
});

// Between like starts a's session stays. Otherwise ML-KEM-1024 beats classic and version 2 beats
// version 1, which here favours b both times.
test.each<[Start, Start, "a" | "b"]>([
  ["classic", "classic", "a"],
  ["classic", "ML-KEM-1024", "b"],
  ["ML-KEM-1024", "version 2", "b"],
  ["version 2", "version 2", "a"],
])("two that start at once, as %s and as %s, both keep the session of %s", async (mine, theirs, winner) => {
  const a = new Device("a");
  const b = new Device("b");
  await a.start(b, mine);
  await b.start(a, theirs);
  const fromA = a.write("from a");
  const fromB = b.write("from b");
  for (const [me, peer, envelope] of [
    [a, b, fromB],
    [b, a, fromA],
  ] as const) {
    // Reads the peer's message with a new session and leaves `me.session` alone, so the text isn't
    // lost when mine is kept.
    const { plaintext, session } = await me.answer(envelope);
    expect(fromUtf8(plaintext)).toBe(`from ${peer.id}`);
    const keeps = sessionCrossing.keepsMine({
      mine: me.session,
      myAddress: me.id,
      theirAddress: peer.id,
      version: envelope.prekeyVersion,
      pq: envelope.prekeyHasPq,
      now,
    });
    expect(keeps).toBe(me.id === winner);
    if (!keeps) me.session = session;
  }
  // Works only if both hold the same session now: the winner its own, the other the one that it
  // made by answering.
  for (const text of ["1", "2"]) {
    expect(b.read(a.write(text))).toBe(text);
    expect(a.read(b.write(text))).toBe(text);
  }
});

test("a session that was heard, is old or is being replaced gives way to the peer's", async () => {
  const a = new Device("a");
  const b = new Device("b");
  await a.start(b, "classic");
  const ek = a.session.made?.ek;
  const keeps = (more: Partial<Crossing> = {}) =>
    sessionCrossing.keepsMine({
      mine: a.session,
      myAddress: "a",
      theirAddress: "b",
      version: 1,
      pq: false,
      now,
      ...more,
    });
  const rekey = (ctl: object) => sessionCrossing.rekeyOf(utf8(JSON.stringify({ ctl })));
  const fiveDays = 432_000_000;
  const own = { op: "rekey", rk: 1 };

  // Five days are 5 × 86,400,000 ms. A session of exactly that age is kept; one millisecond more
  // is too old, and a start that lies in the future doesn't count either.
  expect([keeps(), keeps({ now: now + fiveDays })]).toEqual([true, true]);
  expect([keeps({ now: now + fiveDays + 1 }), keeps({ now: now - 1 })]).toEqual([false, false]);
  expect([keeps({ myAddress: "" }), keeps({ theirAddress: "a" })]).toEqual([false, false]);
  // The peer is replacing a broken session and mine wasn't started for that, so mine gives way.
  // Once mine is marked too, it's kept again, unless `nope` names the key that it was started
  // with.
  expect(keeps({ rekey: rekey(own) })).toBe(false);
  a.session.markRekey();
  expect(keeps({ rekey: rekey({ ...own, nope: "" }) })).toBe(true);
  expect(keeps({ rekey: rekey({ ...own, nope: ek }) })).toBe(false);
  expect(keeps({ rekey: rekey({ op: "rekey_ping" }) })).toBe(false);
  expect([rekey({ op: "edit" }), sessionCrossing.rekeyOf(new Uint8Array([0xff]))]).toEqual([
    undefined,
    undefined,
  ]);

  b.session = (await b.answer(a.write("hello"))).session;
  a.read(b.write("yes"));
  expect(keeps()).toBe(false);
});

test("a certified start is refused for whatever doesn't fit its certificates", async () => {
  const a = new Device("a");
  const b = new Device("b");
  await a.start(b, "version 2");
  const { fields } = a.write("hello").fields;
  const msg = fields.msg as { h: object };
  // Listed in the order of the checks in `respondV2`, so each case gets past the ones before it.
  // Changing `holder` to `linked` leaves the key and the device id as they were, but the
  // certificate's hash goes into the shared key, so decrypting fails.
  const cases: [string, object][] = [
    ["v2_not", { t: "msg" }],
    ["v2_rch", { rch: a.asPeer().certHash }],
    ["v2_cert", { dc: {} }],
    ["v2_cert_dik", { dc: { msg: `${a.cert.msg}|` } }],
    ["v2_cert_dik", { dc: b.cert }],
    ["v2_sdev", { sdev: undefined }],
    ["v2_no_pq", { pqct: undefined }],
    ["pq_ct_size: 3", { pqct: "AAAA" }],
    ["v2_no_pq_ratchet", { msg: { ...msg, h: { ...msg.h, pqk: undefined } } }],
    ["v2_keys", { ek: "AAAA" }],
    ["tag", { dc: { msg: a.cert.msg.replace("holder", "linked") } }],
  ];
  const envelopeOf = (change: object) => Envelope.read(Envelope.write({ ...fields, ...change }));
  for (const [why, change] of cases) await expect(b.answer(envelopeOf(change)), why).rejects.toThrow(why);
  await expect(respondV2(b.own, envelopeOf({}), () => false)).rejects.toThrow("v2_untrusted");
  // The unchanged envelope still opens after all the refusals, so they left nothing behind on b.
  expect(fromUtf8((await b.answer(envelopeOf({}))).plaintext)).toBe("hello");

  const start = (change: object) => () =>
    initiateV2(a.cert, a.own.identity, { ...b.asPeer(), ...change }, now);
  expect(start({ kem: mlKem768.keygenFromSeed(randomBytes(64)).ek })).toThrow("v2_dkem");
  expect(start({ certHash: b.asPeer().certHash.toUpperCase() })).toThrow("v2_rch");
  expect(() => initiateV2(b.cert, a.own.identity, b.asPeer(), now)).toThrow("v2_cert_dik");
});

test("what another device wrote is understood to the byte", async () => {
  const { account, deviceId, running } = fixture;
  const identity = VelmuraIdentity.fromMnemonic(fixture.words);
  identity.deviceSeed = fromBase64(fixture.deviceSeed);
  const keys = {
    identity: identity.identityKeyPair(),
    kemSecret: mlKem1024.keygenFromSeed(identity.pqPreKeySeed(2)).dk,
  };
  for (const [sealed, text] of [
    [fixture.classic, "hello from version 1"],
    [fixture.postQuantum, "hello with ML-KEM"],
  ] as const) {
    const opened = sealedSender.open(`${sealed}~preview`, keys, account);
    expect(opened?.from).toBe("Writer");
    const found = await respond(identity, Envelope.read(opened?.inner ?? ""));
    expect([found.ik, fromUtf8(found.plaintext)]).toEqual([fixture.ik, text]);
  }

  // `openDevice` takes off the sealing with `identity` and `kemSecret`, and `respondV2` then
  // answers with the same two and `signed`.
  const own = {
    certHashes: new Set([fixture.rch]),
    identity: identity.deviceIdentityKeyPair(),
    signed: identity.deviceSignedPreKeyPair(),
    kemSecret: mlKem1024.keygenFromSeed(identity.deviceKemSeed()).dk,
  };
  const opened = sealedSender.openDevice(fixture.certified, own, account, deviceId);
  const found = await respondV2(own, Envelope.read(opened?.inner ?? ""), () => true);
  expect(fromUtf8(found.plaintext)).toBe("hello from version 2");

  // Goes on from a stored state, without a start: sessions that were saved earlier must stay
  // readable.
  const session = RatchetSession.fromJson(running.session);
  expect(fromUtf8(session.decrypt(Envelope.read(running.envelope)))).toBe("hello again");
});
