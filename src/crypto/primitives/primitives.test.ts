/*
 * Exercises the primitives through their exported functions: key derivation against a published
 * answer, key agreement from both sides, and the refusal of altered, wrongly sized or malformed
 * input. `gcm` is imported directly to build a box that the wrapper itself won't make.
 */
import { gcm } from "@noble/ciphers/aes.js";
import { expect, test } from "vitest";
import { ed25519Pair, ed25519Sign, ed25519Verify } from "./ed25519.ts";
import { fromHex, fromUtf8, readBase64, toHex, utf8 } from "./encoding.ts";
import { aesGcmOpen, aesGcmSeal, hkdf, sameBytes, x25519Pair, x25519Shared } from "./primitives.ts";

test("keys are derived as RFC 5869 says, also with a very long info", () => {
  // 42 bytes need two HMAC blocks, 32 bytes from the first and 10 from the second, so both the
  // chaining and the cut at the end are covered.
  const found = hkdf(new Uint8Array(22).fill(0x0b), new Uint8Array(0), 42, new Uint8Array(0));
  expect(toHex(found)).toBe(
    "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8",
  );
  expect(hkdf(utf8("key"), new Uint8Array(1_700)).length).toBe(32);
});

test("both sides share a secret, and a key that would make it zero is refused", () => {
  const secret = fromHex("770ec76fd00e6f3159a70affb9e7d2bbdcc247481d002be1cbbc16591ba3b145".slice(0, 64));
  const a = x25519Pair(secret);
  const b = x25519Pair();
  expect(sameBytes(x25519Shared(a.secret, b.pub), x25519Shared(b.secret, a.pub))).toBe(true);
  expect(() => x25519Shared(a.secret, new Uint8Array(32))).toThrow();
});

test("a changed byte is noticed by seals and signatures", () => {
  const pair = ed25519Pair();
  const signature = ed25519Sign(utf8("yes"), pair.secret);
  expect(ed25519Verify(signature, utf8("yes"), pair.pub)).toBe(true);
  expect(ed25519Verify(signature, utf8("yes!"), pair.pub)).toBe(false);
  expect(ed25519Verify(new Uint8Array(3), utf8("yes"), pair.pub)).toBe(false);

  const key = new Uint8Array(32);
  const nonce = new Uint8Array(12);
  const sealed = aesGcmSeal(key, nonce, utf8("hi"), utf8("for you"));
  expect(fromUtf8(aesGcmOpen(key, nonce, sealed, utf8("for you")))).toBe("hi");
  expect(() => aesGcmOpen(key, nonce, sealed, utf8("for me"))).toThrow();
});

test.each([16, 24])("a key of %i bytes is refused rather than used for a weaker AES", (size) => {
  const key = new Uint8Array(size);
  const nonce = new Uint8Array(12);
  expect(() => aesGcmSeal(key, nonce, utf8("hi"))).toThrow("AES-256 key size");
  // Sealed by the library itself under the short key, so that the box is valid and only the size
  // check can refuse it.
  expect(() => aesGcmOpen(key, nonce, gcm(key, nonce).encrypt(utf8("hi")))).toThrow("AES-256 key size");
});

test("texts and base64 are read strictly", () => {
  expect(fromUtf8(utf8("\ufeffhi"))).toBe("\ufeffhi");
  expect(() => fromUtf8(new Uint8Array([0xff]))).toThrow();
  // In order: missing padding, a lone digit, a foreign character, leftover bits, and no string at
  // all. "YR==" holds the same byte as "YQ==", 0x61, but R (17) leaves 0001 in the four unused
  // bits where Q (16) leaves zeros.
  for (const broken of ["YQ", "Y", "YQ=!", "YR==", 12]) expect(readBase64(broken)).toBeUndefined();
});
