import { ED25519_TORSION_SUBGROUP, ed25519, x25519 } from "@noble/curves/ed25519.js";
import { bytesToNumberLE, numberToBytesLE } from "@noble/curves/utils.js";
import { hkdf as formerHkdf } from "@noble/hashes/hkdf.js";
import { hmac } from "@noble/hashes/hmac.js";
import { sha256, sha512 } from "@noble/hashes/sha2.js";
import { ml_kem768 } from "@noble/post-quantum/ml-kem.js";
import { expect, test } from "vitest";
import { orNone } from "#core/or-none.ts";
import { ed25519Pair, ed25519Sign, ed25519Verify } from "./ed25519.ts";
import { fromHex, toHex, utf8 } from "./encoding.ts";
import { mlKem768 } from "./post-quantum.ts";
import { concatBytes, hkdf, hmacSha256, x25519Pair, x25519Shared } from "./primitives.ts";

// Stored sessions and signatures were made with the @noble libraries, so libsodium is held against them.

const { Point } = ed25519;
const prime = Point.Fp.ORDER;
const order = Point.Fn.ORDER;
const bytes = (value: bigint) => numberToBytesLE(value, 32);
const seeded = (name: string, length = 32) => hkdf(utf8(name), "", length);
const seeds = Array.from({ length: 8 }, (_, index) => seeded(`seed ${index}`));
/**
 * X25519 ignores this bit of a public key; in Ed25519 it is the sign of x.
 */
const withTopBit = (key: Uint8Array) => bytes(bytesToNumberLE(key) | (1n << 255n));
const flipped = (from: Uint8Array, at: number) => from.map((byte, index) => (index === at ? byte ^ 1 : byte));
const message = utf8("yes");

test("X25519 gives the same secrets, and refuses keys of low order in each of their spellings", () => {
  // `prime` and `prime + 1n` are 0 and 1 again, unreduced. The two hex keys are the points of
  // order 8.
  const lowOrder = [
    ...[0n, 1n, prime - 1n, prime, prime + 1n].map(bytes),
    fromHex("e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800"),
    fromHex("5f9c95bca3508c24b1d0b1559c83ef5b04445cc4581c8e86d8224eddd09f1157"),
  ];
  const refused = [...lowOrder, ...lowOrder.map(withTopBit), seeded("short", 31), seeded("long", 33)];
  const secret = seeded("secret");
  for (const pub of refused) {
    expect(() => x25519.getSharedSecret(secret, pub)).toThrow();
    // The hex is the message that a failing case shows, since the loop has no names.
    expect(() => x25519Shared(secret, pub), toHex(pub)).toThrow("not an X25519 key");
  }
  // Half of all random keys lie on the curve's twist.
  for (const key of [...seeds, ...seeds.map(withTopBit), bytes(prime + 9n), bytes(2n ** 256n - 1n)]) {
    // `prime + 9n` is the base point 9 unreduced. 2^256 - 1 loses its top bit and then reduces to
    // 18.
    expect(x25519Shared(secret, key)).toEqual(x25519.getSharedSecret(secret, key));
    expect(x25519Pair(key).pub).toEqual(x25519.getPublicKey(key));
  }
  expect(() => x25519Pair(seeded("short", 31))).toThrow();
});

test("Ed25519 gives the same keys and signatures, also for a message that makes the memory grow", () => {
  for (const [index, seed] of seeds.entries()) {
    // Lengths go 0, 50, … 300 and then 5,000,000. Growing WebAssembly memory detaches its old
    // buffer, which is why `call` reads `HEAPU8` after `_malloc`.
    const text = new Uint8Array(index === 7 ? 5_000_000 : index * 50).fill(index);
    const { pub } = ed25519Pair(seed);
    const signature = ed25519Sign(text, seed);
    expect([pub, signature]).toEqual([ed25519.getPublicKey(seed), ed25519.sign(text, seed)]);
    expect(ed25519Verify(signature, text, pub)).toBe(true);
  }
});

/** Signs by hand, with whatever is to stand for the key and for the signature's first half. */
function crafted(secret: bigint, pub: Uint8Array, nonce: bigint, r: Uint8Array) {
  const challenge = bytesToNumberLE(sha512(concatBytes(r, pub, message)));
  // A verifier checks S·B = R + challenge·A, and this S solves it when `r` and `pub` really belong
  // to `nonce` and `secret`.
  return [concatBytes(r, bytes((nonce + challenge * secret) % order)), pub] as const;
}

const secret = 1234567n;
const nonce = 7654321n;
const keyPoint = Point.BASE.multiply(secret);
const noncePoint = Point.BASE.multiply(nonce);
const key = keyPoint.toBytes();
const r = noncePoint.toBytes();
const [good] = crafted(secret, key, nonce, r);
const torsion = ED25519_TORSION_SUBGROUP.map((hex) => Point.fromHex(hex));
const lowOrder = torsion.map((point) => point.toBytes());
/**
 * Second spellings of low-order points: y = 0 and y = 1 unreduced, then y = 1 and y = -1 with a
 * sign although x is 0.
 */
const misspelt = [bytes(prime), bytes(prime + 1n), withTopBit(bytes(1n)), withTopBit(bytes(prime - 1n))];

// The boolean is the verdict that both libraries must reach. Adding the order to S leaves S·B the
// same, so a range check has to refuse it. In the mixed-order rows a low-order point is left over
// in the equation; it vanishes once both sides are multiplied by the cofactor 8, and such
// signatures count as good.
test.each<[string, boolean, (readonly [Uint8Array, Uint8Array])[]]>([
  ["an honest signature", true, [[good, key]]],
  ["a changed bit", false, [0, 31, 32, 63].map((at) => [flipped(good, at), key])],
  [
    "a wrong size",
    false,
    [
      [good.subarray(1), key],
      [good, concatBytes(key, key)],
    ],
  ],
  [
    "a second half beyond the group's order",
    false,
    [1n, 2n, 8n].map((times) => [
      concatBytes(r, bytes(bytesToNumberLE(good.subarray(32)) + times * order)),
      key,
    ]),
  ],
  ["a key of low order", false, [...lowOrder, ...misspelt].map((pub) => crafted(0n, pub, nonce, r))],
  ["a first half that isn't canonical", false, misspelt.map((half) => crafted(secret, key, 0n, half))],
  [
    "a key of mixed order",
    true,
    torsion.map((low) => crafted(secret, keyPoint.add(low).toBytes(), nonce, r)),
  ],
  [
    "a first half of mixed order",
    true,
    torsion.map((low) => crafted(secret, key, nonce, noncePoint.add(low).toBytes())),
  ],
  ["a first half of low order", true, lowOrder.map((half) => crafted(secret, key, 0n, half))],
])("Ed25519 has the same verdict on %s", (_, verdict, cases) => {
  // `zip215: false` asks for the strict rules on encodings. Noble throws on a wrong size, which
  // counts as a refusal here.
  const verdicts = cases.map(([signature, pub]) => [
    orNone(() => ed25519.verify(signature, message, pub, { zip215: false })) ?? false,
    ed25519Verify(signature, message, pub),
  ]);
  expect(verdicts).toEqual(cases.map(() => [verdict, verdict]));
});

test("HMAC and HKDF are the same, for keys and results shorter and longer than a block", () => {
  // A SHA-256 block has 64 bytes, and HMAC hashes a longer key first, hence 64 and 65. The longest
  // result, 1,701 bytes, takes 54 rounds of HKDF.
  for (const length of [0, 1, 32, 64, 65, 1_700]) {
    const key = new Uint8Array(length).fill(7);
    const data = new Uint8Array(1_700 - length).fill(9);
    expect(hmacSha256(key, data)).toEqual(hmac(sha256, key, data));
    expect(hkdf(key, data, length + 1, key)).toEqual(formerHkdf(sha256, key, key, data, length + 1));
  }
});

test("ML-KEM-768 gives the same keys and secrets, and refuses the same keys", () => {
  const seed = seeded("kem", 64);
  // Encapsulation normally draws these at random; fixed ones make both results comparable.
  const coins = seeded("coins");
  const { ek, dk } = mlKem768.keygenFromSeed(seed);
  const { ct, ss } = mlKem768.encaps(ek, { coins });
  expect({ publicKey: ek, secretKey: dk }).toEqual(ml_kem768.keygen(seed));
  expect({ cipherText: ct, sharedSecret: ss }).toEqual(ml_kem768.encapsulate(ek, coins));
  // ML-KEM answers a changed ciphertext with a different secret and no error, so the two libraries
  // must agree on that secret too.
  for (const sent of [ct, flipped(ct, 9)])
    expect(mlKem768.decaps(sent, dk)).toEqual(ml_kem768.decapsulate(sent, dk));

  // Its first coefficient is the modulus itself.
  const outOfRange = concatBytes(Uint8Array.of(0x01, 0x0d), ek.subarray(2));
  // The first 12 bits, little-endian, are 0xd01 = 3329, one more than the largest coefficient
  // allowed.
  expect(() => ml_kem768.encapsulate(outOfRange)).toThrow();
  expect(() => mlKem768.encaps(outOfRange)).toThrow("pq_ek");
  // Byte 1200 lies in the public key that `dk` carries from byte 1152 on, so the hash stored
  // behind it no longer fits.
  expect(() => ml_kem768.decapsulate(ct, flipped(dk, 1200))).toThrow();
  expect(() => mlKem768.decaps(ct, flipped(dk, 1200))).toThrow();
});
