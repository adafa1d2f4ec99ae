/*
 * Checks the exact text of device certificates and device lists, and that parsing gives the same
 * fields back. One certificate and a list builder serve all the tests; the refused texts are made
 * by altering these good ones in a single place, so each shows one rule.
 */
import { expect, test } from "vitest";
import { utf8 } from "../primitives/encoding.ts";
import { type DeviceListFields, deviceCertMsg } from "./device-cert.ts";

/**
 * The hash of no bytes, expected wherever a key or certificate below is empty.
 */
const emptyHash = "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";
const cert = deviceCertMsg.cert({
  account: "AbC",
  deviceId: "dev-1_345678",
  dsk: "RFNL",
  dik: "RElL",
  dspk: "RFNQSw==",
  dkem: new Uint8Array(),
  role: "holder",
  identityEpoch: 3,
  issuedAt: 1_700_000_000,
});
/**
 * Fields in `more` replace the defaults. The devices are given as b, a on purpose, so that sorting
 * shows.
 */
const list = (more: Partial<DeviceListFields> = {}) =>
  deviceCertMsg.list({
    account: "AbC",
    seq: 7,
    identityEpoch: 3,
    issuedAt: 1_700_000_000,
    arkEpoch: 1,
    arkX: "QVJL",
    arkKem: new Uint8Array(),
    certs: new Map([
      ["b", ""],
      ["a", cert],
    ]),
    revoked: new Map(),
    ...more,
  });

test("a certificate has its fields in their order and is read back", () => {
  // The account is put in small letters, and the expiry is the issue time plus 5,184,000, which is
  // 60 days in seconds.
  expect(cert).toBe(
    `velmura.devcert.v1|abc|dev-1_345678|RFNL|RElL|RFNQSw==|${emptyHash}|holder|3|1700000000|1705184000`,
  );
  expect(deviceCertMsg.parseCert(cert)).toEqual({
    account: "abc",
    deviceId: "dev-1_345678",
    signingKey: "RFNL",
    identityKey: "RElL",
    signedPrekey: "RFNQSw==",
    kemHash: emptyHash,
    role: "holder",
    identityEpoch: 3,
    issuedAt: 1_700_000_000,
    expiresAt: 1_705_184_000,
  });
});

test("a list is the same whatever order its devices came in, and is read back", () => {
  const hash = deviceCertMsg.hex(utf8(cert));
  expect(list()).toBe(`velmura.devlist.v1|abc|7|3|1700000000|1|QVJL|${emptyHash}|a:${hash},b:${emptyHash}|`);
  // A lost device is also a revoked one: d gets a second entry, `d!:5`, beside `d:5`, and parsing
  // parts them again into `revoked` and `lost`.
  const gone = { revoked: new Map(["c", "d"].map((id) => [id, 5])), lost: new Set(["d"]) };
  expect(list(gone)).toMatch(/\|c:5,d!:5,d:5$/);
  expect(deviceCertMsg.parseList(list(gone))).toEqual({
    account: "abc",
    seq: 7,
    identityEpoch: 3,
    issuedAt: 1700000000,
    arkEpoch: 1,
    arkX: "QVJL",
    arkKemHash: emptyHash,
    certs: new Map([
      ["a", hash],
      ["b", emptyHash],
    ]),
    ...gone,
  });
});

test("what isn't exactly such a text is refused, and nothing else is ever signed", () => {
  // In turn: a role in the wrong case, a field too many, an empty epoch, an expiry equal to the
  // issue time, and the prefix of a list.
  const broken = [
    cert.replace("holder", "Holder"),
    `${cert}|`,
    cert.replace("|3|", "||"),
    cert.replace("1705184000", "1700000000"),
    cert.replace("devcert", "devlist"),
  ];
  for (const text of broken) expect(deviceCertMsg.parseCert(text), text).toBeUndefined();

  // Swaps the last two fields, devices and revocations, of a good list.
  const withDevices = (certs: string, revoked = "") =>
    deviceCertMsg.parseList(list().replace(/[^|]*\|$/, `${certs}|${revoked}`));
  for (const certs of ["a", ":h", "a:", "a:h,"]) expect(withDevices(certs), certs).toBeUndefined();
  // Only the first colon parts the name from the hash.
  expect(withDevices("a:h:i")?.certs).toEqual(new Map([["a", "h:i"]]));
  // A time that is no number or too large becomes 0, and the device stays revoked; a bad issue
  // time, below, has the whole list refused.
  for (const time of ["soon", Number.MAX_SAFE_INTEGER])
    expect(withDevices("", `a:${time}`)?.revoked).toEqual(new Map([["a", 0]]));
  expect(deviceCertMsg.parseList(list().replace("|1700000000|", "|now|"))).toBeUndefined();

  expect(deviceCertMsg.bytes(cert)).toEqual(utf8(cert));
  // The right prefix alone isn't enough to get bytes for signing.
  expect(() => deviceCertMsg.bytes("velmura.devcert.v1")).toThrow("not a device certificate or list");
});
