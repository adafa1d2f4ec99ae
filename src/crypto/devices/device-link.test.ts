/*
 * Checks how a new device is let into an account, and when a device may give up its twelve words.
 * One holder, one offer and one signed hand-over are built at the top and shared, and the refusal
 * cases change one part at a time so that the error can be put down to it. `sent` takes the
 * hand-over through JSON before `linkV3.accept` reads it, which drops undefined members. The
 * second half builds a device list around one certificate and asks `wordShed` whether another
 * holder can be counted on.
 */
import { describe, expect, test } from "vitest";
import { VelmuraIdentity } from "../identity/identity.ts";
import { toBase64, utf8 } from "../primitives/encoding.ts";
import { shaHex } from "../primitives/primitives.ts";
import { deviceCertMsg } from "./device-cert.ts";
import { type LinkHandOver, linkV3 } from "./device-link.ts";
import { deviceSpk } from "./device-spk.ts";
import { wordShed } from "./word-shed.ts";

const holder = VelmuraIdentity.fromMnemonic(`${"abandon ".repeat(11)}about`);
const offer = linkV3.offerFor(new Uint8Array(32).fill(5), "Linux PC");
const sign = (message: Uint8Array) => toBase64(holder.sign(message));
const record = {
  label: linkV3.recordLabel(offer),
  signature: sign(linkV3.recordMessage(offer)),
  spk_sig: sign(deviceSpk.message(offer.did, offer.dspk)),
};
/**
 * Issued at 1,000 seconds, so it ends at 1,000 + 5,184,000 = 5,185,000. The account is lower-cased
 * in the text, which is why `ACCOUNT` matches it further down.
 */
const msg = linkV3.certMessage("Account", offer, 1_000, 2);
const handOver: LinkHandOver = {
  account: "Account",
  identity: holder,
  record,
  cert: { msg, sig_ed: sign(utf8(msg)) },
  settings: { theme: "dark", v: 1 },
};
const sent = (change: Partial<LinkHandOver> = {}) =>
  JSON.parse(JSON.stringify(linkV3.payload({ ...handOver, ...change })));

describe("a new device", () => {
  test("is let in, and can start again from what it keeps", () => {
    const linked = linkV3.accept(sent({ pqSigPub: "cHE=", ark: { epoch: 1 } }), offer);
    expect(linked.identity.isHolder).toBe(false);
    expect(linked.identity.fingerprint).toBe(holder.fingerprint);
    expect(linked.ark).toEqual({ epoch: 1 });
    expect(linked.cert).toEqual({ ...handOver.cert, dkem: toBase64(offer.dkem) });
    expect(linkV3.identityOf(linked.store).echoKey()).toEqual(holder.echoKey());
    // Compared as text, so both ways of writing the store must keep the same members in the same
    // order.
    expect(linked.store).toBe(wordShed.linkedStore("Account", holder, record, "cHE="));
    expect(Object.keys(JSON.parse(linked.store)).join()).toBe(
      "v,account,identity_key,signing_key,registration_id,secrets,pq_sig_pub,record",
    );
  });

  test("shows an offer that only the scanned code vouches for", () => {
    const text = linkV3.encodeOffer(offer);
    expect(Object.keys(JSON.parse(text)).join()).toBe("v,did,dsk,dik,dspk,dkem,label");
    expect(linkV3.parseOffer(text, shaHex(text).toUpperCase())).toEqual(offer);
    const changed = (change: object) => JSON.stringify({ ...JSON.parse(text), ...change });
    // Hashes each altered text anew, so the hash check passes and the checks of the fields have to
    // refuse it.
    const read = (other: string) => linkV3.parseOffer(other, shaHex(other));
    expect(read(changed({ label: "Toaster" }))?.label).toBe("Device");
    for (const change of [{ v: 2 }, { dik: toBase64(new Uint8Array(31)) }, { dkem: "" }, { did: "other" }]) {
      expect(read(changed(change)), JSON.stringify(change)).toBeUndefined();
    }
    // `JSON.parse` would accept the leading space, but the hash covers the exact text.
    expect(linkV3.parseOffer(` ${text}`, shaHex(text))).toBeUndefined();
  });

  // Signs the altered text properly, so only the comparison with the offer can refuse it.
  const otherCert = (text: string) => ({ cert: { msg: text, sig_ed: sign(utf8(text)) } });
  // The two label cases fail for different reasons: `Mac (linked)` is neither the offered label
  // nor the generic one, while `Device (linked)` is allowed but the signature covers `Linux PC
  // (linked)`.
  test.each<[string, Partial<LinkHandOver> | object]>([
    ["certificate does not name this device", otherCert(msg.replace("linked", "holder"))],
    ["certificate does not name this device", otherCert(msg.replace(offer.dik, offer.dspk))],
    ["certificate signature", { cert: { msg, sig_ed: record.signature } }],
    ["record signature", { record: { ...record, label: "Mac (linked)" } }],
    ["record signature", { record: { ...record, label: "Device (linked)" } }],
    ["prekey signature", { record: { ...record, spk_sig: record.signature } }],
  ])("is refused: %s", (why, change) => {
    expect(() => linkV3.accept(sent(change), offer)).toThrow(why);
  });

  test("is refused what is no hand-over at all", () => {
    expect(() => linkV3.accept({ ...sent(), v: 2 }, offer)).toThrow("not a v3 link");
    expect(() => linkV3.accept({ v: 3 }, offer)).toThrow("malformed: ");
    // Secrets are read before the certificate is checked, so this fails there although the rest of
    // the hand-over is in order.
    const secrets = { ...sent().secrets, "velmura/signing/v1": "" };
    expect(() => linkV3.accept({ ...sent(), secrets }, offer)).toThrow(
      "secrets: a linked device never holds",
    );
  });

  test("takes a renewed certificate only while it lasts", () => {
    const check = (cert: object, now = 2_000) =>
      linkV3.ownCert({ ...handOver.cert, ...cert }, "ACCOUNT", offer, holder.signingPub, now);
    expect(check({ sig_pq: null })).toEqual({ ...handOver.cert, dkem: toBase64(offer.dkem) });
    // The end itself is already too late: `now` is 5,185,000 here, and a certificate has to end
    // after it.
    expect(() => check({}, 1_000 + 5_184_000)).toThrow("certificate expired");
    expect(() => check({ sig_ed: "?" })).toThrow("malformed");
    expect(() => check({ sig_ed: record.signature })).toThrow("certificate signature");
    expect(() => check({ msg: "other" })).toThrow("certificate does not name this device");
  });
});

describe("a device gives up its words", () => {
  const now = Date.UTC(2026, 0, 15);
  // The last field is the end, set to one second after `now`.
  const cert = msg.replace("|linked|", "|holder|").replace(/\d+$/, `${now / 1000 + 1}`);
  const listed = (revoked = new Map<string, number>()) =>
    deviceCertMsg.list({
      account: "account",
      seq: 1,
      identityEpoch: 0,
      issuedAt: 1,
      arkEpoch: 1,
      arkX: "",
      arkKem: new Uint8Array(),
      certs: new Map([[offer.did, cert]]),
      revoked,
    });
  // Seen exactly 14 days before `now`. The +0530 case below is the same instant, and 23:59:59 is
  // one second too early.
  const row = {
    device_id: offer.did,
    is_primary: true,
    cert: { msg: cert },
    last_seen_at: "2026-01-01T00:00:00",
  };

  // The added `0` in one case only moves the certificate's end further off, but the list holds the
  // hash of the text without it.
  test.each<[boolean, string, object]>([
    [true, "seen just recently enough, in UTC", {}],
    [true, "seen in another zone", { last_seen_at: "2026-01-01T05:30:00+0530" }],
    [false, "seen too long ago", { last_seen_at: "2025-12-31 23:59:59" }],
    [false, "never seen", { last_seen_at: null }],
    [false, "not a holder", { is_primary: false }],
    [false, "with another certificate", { cert: { msg: `${cert}0` } }],
    [false, "that was turned away", { blocked: true }],
  ])("%s for another holder %s", (expected, _, change) => {
    expect(wordShed.otherHolder(listed(), "own", [{ ...row, ...change }], now, 2)).toBe(expected);
  });

  test("not for a holder whose certificate has run out, whenever the relay has seen it", () => {
    // Seen on the very day, so only the certificate, which ends at `now + 1000` milliseconds, can
    // be the reason.
    const seen = { ...row, last_seen_at: "2026-01-15T00:00:00" };
    expect(wordShed.otherHolder(listed(), "own", [seen], now + 1000, 2)).toBe(false);
  });

  test("only when the others know it as it will be", () => {
    expect(wordShed.otherHolder(listed(), offer.did, [row], now, 2)).toBe(false);
    // The list still carries the certificate here, yet the removal outweighs it.
    expect(wordShed.otherHolder(listed(new Map([[offer.did, 1]])), "own", [row], now, 2)).toBe(false);
    expect(wordShed.listNames(listed(), offer.did, cert)).toBe(true);
    expect(wordShed.listNames(listed(), offer.did, msg)).toBe(false);
    expect(wordShed.listNames(undefined, offer.did, cert)).toBe(false);
    const linked = linkV3.accept(sent(), offer).identity;
    expect(() => wordShed.linkedStore("account", linked, record)).toThrow("only a holder");
  });
});
