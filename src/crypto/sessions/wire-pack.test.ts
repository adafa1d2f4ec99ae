/*
 * Checks the packed form of envelope texts from both sides: which bytes a text becomes, and which
 * text comes back from given bytes. Packed bytes are written as spaced hex, which bytes() turns
 * into an array, and quotes() builds deeply nested input for the size limits. One test sends real
 * session envelopes through both directions to show that packing still saves space.
 */
import { expect, test } from "vitest";
import { VelmuraIdentity } from "../identity/identity.ts";
import { pqPrekey } from "../identity/pq-prekeys.ts";
import { fromHex, toBase64, utf8 } from "../primitives/encoding.ts";
import { mlKem1024 } from "../primitives/post-quantum.ts";
import { initiate } from "./session-start.ts";
import { wirePack } from "./wire-pack.ts";

test("a text is packed in its smallest exact form and comes back as it was", () => {
  // A case without hex only has to survive the round trip. In {"a":1} the bytes are version 01,
  // JSON 03, object 10, one member 01, key 01 61, integer 23 and 02, since zigzag doubles 1. One
  // added space makes JSON.stringify give another text, so that case stays plain text.
  const cases: [string, string?][] = [
    ["", "01 01 00"],
    ["{", "01 01 01 7b"],
    ["{}", "01 03 10 00"],
    ['{"a":1}', "01 03 10 01 01 61 23 02"],
    ['{"a": 1}', "01 01 08 7b 22 61 22 3a 20 31 7d"],
    ["AAAA", "01 01 04 41 41 41 41"],
    ["AAAAAAAA", "01 02 06 00 00 00 00 00 00"],
    [toBase64(utf8('{"x":null}')), "01 04 10 01 01 78 20"],
    // The last character has bits that no byte stands for.
    ["AAAAAAB=", "01 01 08 41 41 41 41 41 41 42 3d"],
    ['{"b":[true,false,-3,0.5,{"c":"AAAAAAAA"}],"é":"\\u0001\\""}'],
    ['{"b":1,"1":2,"__proto__":3}'],
    [`{"a":${2n ** 62n - 1n},"b":1152921504606847000,"c":1e+21,"d":1.50}`],
    [`${'{"a":'.repeat(40)}1${"}".repeat(40)}`],
  ];
  for (const [text, hex] of cases) {
    const packed = wirePack.pack(text);
    if (hex) expect(packed, text).toEqual(bytes(hex));
    expect(wirePack.unpack(packed)).toBe(text);
  }
});

test("what other devices pack is written as they write it", () => {
  // These go one way only, because pack would store the same texts as plain text: parsing them in
  // JavaScript reorders keys, rounds 2^62 - 1 or turns 2.0 into 2.
  const cases: [string, string][] = [
    // Keys in their order, the last value of a doubled one, and numbers that a double can't tell apart.
    ["01 03 10 03  01 62 20  01 31 20  01 62 21", '{"b":true,"1":null}'],
    ["01 03 10 01  01 61 23 fe ff ff ff ff ff ff ff 7f", `{"a":${2n ** 62n - 1n}}`],
    ["01 03 10 01  01 61 24 40 00 00 00 00 00 00 00", '{"a":2.0}'],
  ];
  for (const [packed, text] of cases) expect(wirePack.unpack(bytes(packed))).toBe(text);
});

test("damaged and hostile bytes are refused", () => {
  // Members are read one by one, so a count of 2^63 - 1 fails at the first absent member.
  // Seventeen nested levels pass the depth limit of 16.
  const cases: [string, string][] = [
    ["01 01 02 41", "truncated"],
    ["01 01 01 41 00", "trailing bytes"],
    ["01 20", "not a string"],
    ["02 01 00", "unknown version"],
    ["01 05", "tag 5"],
    ["01 03 11 00", "object expected"],
    [`01 01 ${"ff".repeat(9)} 01`, "varint"],
    ["01 03 10 ff ff ff ff ff ff ff ff 7f", "truncated"],
    [`01 03 ${"10 01 01 61 04".repeat(17)} 10 00`, "too deep"],
    // Each level is a text inside the next one, whose quotes double.
    [`01 03 ${"10 01 01 61 03".repeat(15)} 10 01 01 61 01 ff 01 ${"22".repeat(255)}`, "too long"],
    [`01 03 ${quotes(15)}`, "too long"],
    [`01 03 ${quotes(7)}`, "too long"],
    // Each value is short enough and replaces the one before: only the work is large.
    [`01 03 10 64 ${`01 61 03 ${quotes(9)}`.repeat(100)}`, "too long"],
  ];
  for (const [packed, why] of cases) {
    expect(() => wirePack.unpack(bytes(packed)), packed).toThrow(`wire pack: ${why}`);
  }
});

test("an envelope that starts a session still travels packed, whether its text is short or long", async () => {
  const alice = VelmuraIdentity.generate();
  const bob = VelmuraIdentity.generate();
  const pair = await pqPrekey.keyPair(bob);
  const keys = {
    identity: bob.identityPub,
    signed: bob.signedPreKeyPub(),
    pq: pair && { ek: pair.ek, kem: mlKem1024 },
  };
  for (const length of [1, 500_000]) {
    const envelope = (await initiate(alice, keys, 0)).encrypt(new Uint8Array(length));
    const packed = wirePack.pack(envelope);
    // Undoing one layer of base64 leaves 0.75 of a long text. Only undoing base64 within base64
    // gets below 0.6, as 0.75 × 0.75 is about 0.56.
    expect(packed.length).toBeLessThan(envelope.length * 0.6);
    expect(wirePack.unpack(packed)).toBe(envelope);
  }
});

/** Sixty quotes in so many nested texts of one-key objects. Each level doubles them. */
function quotes(levels: number): string {
  // For 7 levels this is 96 bytes, but the text needs over 60 × 2^7 = 7680 characters, while 97
  // bytes with the tag allow 8 × 97 + 4096 = 4872.
  return `${"10 01 01 61 03".repeat(levels - 1)} 10 01 01 61 01 3c ${"22".repeat(60)}`;
}

function bytes(hex: string): Uint8Array {
  return fromHex(hex.replaceAll(" ", ""));
}
