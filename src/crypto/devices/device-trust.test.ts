/*
 * Pins down which devices of an account are accepted, which signed list may replace the pinned
 * one, and which reason is given for a refusal. Certificates and lists are made by `certOf` and
 * `listOf`, which both sign through `sign` with the account's two keys, and `base` holds the
 * arguments that the calls share. Cases then change one field, signature, time or key, so that the
 * expected word names that change. The last tests cover lists that come inside messages and the
 * signature on a device's prekey.
 */
import { expect, test } from "vitest";
import { ed25519Pair, ed25519Sign } from "../primitives/ed25519.ts";
import { toBase64, utf8 } from "../primitives/encoding.ts";
import { mlDsa65 } from "../primitives/post-quantum.ts";
import { type DeviceListFields, deviceCertMsg } from "./device-cert.ts";
import { deviceSpk } from "./device-spk.ts";
import { type AccountKeys, type DeviceRow, deviceTrust, type SignedText } from "./device-trust.ts";

const issuedAt = 1_700_000_000;
const expiresAt = issuedAt + 5_184_000;
const ed = ed25519Pair();
const pq = mlDsa65.keygenFromSeed(new Uint8Array(32));
const keys: AccountKeys = { ed: toBase64(ed.pub), pq: toBase64(pq.pk) };
/**
 * An account whose ML-DSA key hasn't been learned yet. A missing `sig_pq` is let through only with
 * these keys.
 */
const edOnly: AccountKeys = { ed: toBase64(ed.pub) };

/**
 * The context goes into the ML-DSA signature alone. A list signed with the certificate's context
 * therefore still has a good Ed25519 signature, and has to be refused for the other one.
 */
function sign(msg: string, context: string) {
  const bytes = deviceCertMsg.bytes(msg);
  return {
    msg,
    sig_ed: toBase64(ed25519Sign(bytes, ed.secret)),
    sig_pq: toBase64(mlDsa65.sign(pq.sk, bytes, context)),
  };
}

/**
 * The signed text holds only the hash of `dkem`, so the key itself goes beside it. That lets
 * `broken` spoil the key while both signatures stay good.
 */
function certOf(deviceId: string, account = "peer") {
  const dkem = new Uint8Array(8);
  const names = { account, deviceId, dsk: "c2s=", dik: "aWs=", dspk: "c3Br" };
  const text = deviceCertMsg.cert({ ...names, dkem, role: "holder", identityEpoch: 0, issuedAt });
  return { ...sign(text, deviceTrust.ctxCert), dkem: toBase64(dkem) };
}

const cert = certOf("phone");
/**
 * Same device id and same signing keys, but another account in the text, so its hash and
 * signatures differ from those of `cert`.
 */
const foreign = certOf("phone", "somebody");
/**
 * `more` comes last and so can replace any default, even the account. `Peer` is lower-cased in the
 * text and agrees with the `peer` of the certificates.
 */
const listText = (seq: number, more: Partial<DeviceListFields> = {}) =>
  deviceCertMsg.list({
    account: "Peer",
    seq,
    identityEpoch: 0,
    issuedAt,
    arkEpoch: 1,
    arkX: "eA==",
    arkKem: new Uint8Array(),
    certs: new Map([["phone", cert.msg]]),
    revoked: new Map(),
    ...more,
  });
const listOf = (...list: Parameters<typeof listText>) => sign(listText(...list), deviceTrust.ctxList);
const row: DeviceRow = { device_id: "phone", cert, spk: "c3Br" };
const base = { account: "Peer", devices: [row], keys, now: issuedAt };

test("a device that its account vouches for is accepted with the keys of its certificate", () => {
  const list = listOf(2);
  const found = deviceTrust.evaluate({ ...base, list });
  expect(found.spks).toEqual(new Map([["phone", "c3Br"]]));
  const ch = deviceCertMsg.hex(utf8(cert.msg));
  expect(found.keys).toEqual(new Map([["phone", { dik: "aWs=", dkem: cert.dkem, ch }]]));
  expect(found).toMatchObject({ listText: list.msg, list: { seq: 2 }, why: undefined });
  expect(deviceTrust.judgeCert(cert, { ...base, pinned: list.msg })).toBeUndefined();
  // Properly signed, but the pinned list has no entry for it: a good signature alone isn't enough.
  expect(deviceTrust.judgeCert(certOf("tablet"), { ...base, pinned: list.msg })).toBe("unlisted");
  expect(deviceTrust.judgeCert(cert, base)).toBe("no_list");
});

test("a list is replaced only by a signed one that isn't older", () => {
  // Has no certificates, so it differs from `good` although both have number 5. An equal number is
  // enough to replace it.
  const pinned = listText(5, { certs: new Map() });
  const good = listOf(5);
  const { sig_pq, ...withoutPq } = good;
  // The last number there is leaves no higher one for the next list, so it is refused as `ahead`,
  // while a jump to 2,000,007 is fine.
  const cases: [string, SignedText | undefined, AccountKeys, string | undefined][] = [
    ["same sequence", good, keys, undefined],
    ["older", listOf(4), keys, "rollback"],
    ["with the last number there is", listOf(Number.MAX_SAFE_INTEGER), keys, "ahead"],
    ["none", undefined, keys, "withheld"],
    ["no list", { ...good, msg: 5 }, keys, "parse"],
    ["of somebody else", listOf(6, { account: "else" }), keys, "account"],
    ["without the signature of a known key", withoutPq, keys, "sig"],
    ["while that key isn't known", withoutPq, edOnly, undefined],
    ["no key known", good, {}, "sig"],
    ["signed as something else", sign(good.msg, deviceTrust.ctxCert), keys, "sig"],
  ];
  // After a refusal the pinned text must come back unchanged, so a bad answer never costs the
  // device the list it had.
  for (const [name, list, known, why] of cases) {
    const found = deviceTrust.evaluate({ ...base, list, pinned, keys: known });
    expect([found.why, found.listText], name).toEqual([why, why ? pinned : good.msg]);
  }

  // Somebody on the account has signed two with numbers far ahead while this device was off.
  expect(deviceTrust.evaluate({ ...base, pinned, list: listOf(2_000_007) }).why).toBeUndefined();

  // Removed in the same second in which the certificate was issued. To count as a return, the
  // certificate must be later than the removal, so equal times are refused and a removal one
  // second earlier is accepted.
  const removed = listText(5, { certs: new Map(), revoked: new Map([["phone", issuedAt]]) });
  const dated = { ...base, list: listOf(6), pinned: removed, datesReturns: true };
  expect(deviceTrust.evaluate(dated).why, "a list that forgets a removal").toBe("removal");
  const before = removed.replace(`phone:${issuedAt}`, `phone:${issuedAt - 1}`);
  expect(deviceTrust.evaluate({ ...dated, pinned: before }).why, "one that has joined again").toBeUndefined();

  const nothing = { spks: new Map(), keys: new Map(), verdicts: new Map(), lapsed: new Map() };
  // `toEqual` passes over undefined members, so this holds whether `why` is left out or undefined.
  expect(deviceTrust.evaluate(base)).toEqual(nothing);
});

test("each device is refused for its own reason, and a broken one doesn't hide the others", () => {
  const broken = { ...cert, dkem: "not base64" };
  // The two `foreign` cases differ in the list: first it holds the hash of `cert`, so the text
  // isn't the listed one; then it holds the hash of `foreign`, and the other account gives it
  // away. `expired` is tried at the exact end, which no longer counts as valid.
  const cases: [string, DeviceRow, Partial<DeviceListFields>, number][] = [
    ["revoked", row, { revoked: new Map([["phone", 1]]) }, issuedAt],
    ["unlisted", row, { certs: new Map() }, issuedAt],
    ["no_cert", { ...row, cert: "text" }, {}, issuedAt],
    ["cert_not_listed", { ...row, cert: foreign }, {}, issuedAt],
    ["cert_parse", { ...row, cert: foreign }, { certs: new Map([["phone", foreign.msg]]) }, issuedAt],
    ["dkem", { ...row, cert: broken }, {}, issuedAt],
    ["expired", row, {}, expiresAt],
    ["cert_sig", { ...row, cert: { ...cert, sig_ed: foreign.sig_ed } }, {}, issuedAt],
    ["spk_mismatch", { ...row, spk: "b3RoZXI=" }, {}, issuedAt],
  ];
  for (const [why, device, list, now] of cases) {
    const found = deviceTrust.evaluate({ ...base, devices: [device], list: listOf(1, list), now });
    expect([found.verdicts, found.keys.size], why).toEqual([new Map([["phone", why]]), 0]);
  }

  // Both removed and past its end. With `leftAt` at the time of the removal the certificate is
  // accepted all the same, but only while its signature is good.
  const before = {
    ...base,
    pinned: listOf(1, { revoked: new Map([["phone", issuedAt + 1]]) }).msg,
    now: expiresAt,
  };
  expect(deviceTrust.judgeCert(cert, before)).toBe("revoked");
  expect(deviceTrust.judgeCert(cert, { ...before, leftAt: issuedAt + 1 })).toBeUndefined();
  expect(
    deviceTrust.judgeCert({ ...cert, sig_ed: foreign.sig_ed }, { ...before, leftAt: issuedAt + 1 }),
  ).toBe("revoked");

  const tablet = certOf("tablet");
  const both = new Map([
    ["phone", cert.msg],
    ["tablet", tablet.msg],
  ]);
  // A spoilt key and a row without any members stand around the good device, which must still be
  // found.
  const devices = [{ ...row, cert: broken }, { device_id: "tablet", cert: tablet, spk: "" }, {}];
  const found = deviceTrust.evaluate({ ...base, devices, list: listOf(1, { certs: both }) });
  expect([...found.spks.keys()]).toEqual(["tablet"]);
});

test("a list inside a message counts only when it is newer", () => {
  const list = listOf(3, { revoked: new Map([["old", 1]]) });
  const knownAs = (seq: number, fields = {}) => deviceCertMsg.parseList(listText(seq, fields));
  const removed = knownAs(2, { certs: new Map(), revoked: new Map([["phone", 1]]) });
  // Here an equal number isn't enough, unlike in `evaluate`: the known list has 3 and so has the
  // one in the message.
  expect(deviceTrust.inband("Peer", list, knownAs(3), keys)).toBeUndefined();
  expect(deviceTrust.inband("else", list, knownAs(2), keys)).toBeUndefined();
  // The list has the higher number, 3 against 2, but carries `phone` without its removal, so it is
  // refused.
  expect(deviceTrust.inband("Peer", list, removed, keys)).toBeUndefined();
  const parts = deviceTrust.inband("Peer", list, knownAs(2), keys);
  const known = new Map([
    ["old", 1],
    ["phone", 2],
    ["gone", 3],
  ]);
  // `old` falls out because the list revokes it, and `gone` because the list doesn't name it.
  // `phone` keeps its value.
  expect(parts && deviceTrust.narrow(parts, known)).toEqual(new Map([["phone", 2]]));
});

test("a device's signed prekey needs a signature, and one that had it can't go back", () => {
  const signature = toBase64(ed25519Sign(deviceSpk.message("phone", "c3Br"), ed.secret));
  const claim = { deviceId: "phone", spk: "c3Br", signature, signingKey: keys.ed };
  // Without a signing key the signature can't be checked, which gives `legacy`, or `refused` once
  // a signature is required. A changed prekey fails because the signed text contains it.
  const cases: [string, typeof claim | Omit<typeof claim, "signature">, boolean][] = [
    ["signed", claim, false],
    ["refused", { ...claim, spk: "b3RoZXI=" }, false],
    ["refused", { ...claim, signature: "" }, false],
    ["legacy", { ...claim, signingKey: undefined }, false],
    ["refused", { ...claim, signingKey: undefined }, true],
  ];
  for (const [verdict, given, required] of cases) expect(deviceSpk.judge(given, { required })).toBe(verdict);
});
