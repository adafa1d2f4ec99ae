/*
 * Holds the post-quantum wrappers to their input rules: wrong sizes and malformed keys must throw
 * a fixed reason, whereas verification must answer false. The key pairs come from constant seeds
 * and are shared by the cases, which only read them.
 */
import { expect, test } from "vitest";
import { mlDsa65, mlKem768, mlKem1024 } from "./post-quantum.ts";

const small = mlKem768.keygenFromSeed(new Uint8Array(64));
const pair = mlDsa65.keygenFromSeed(new Uint8Array(32));
const message = new Uint8Array(5);

// The key filled with 255 has the right 1184 bytes and so passes the size check; the encapsulation
// itself refuses it, and `encaps` rethrows that under its "pq_ek" text.
test.each<[string, () => unknown]>([
  ["ML-KEM keygen seed must be 64 bytes (d‖z)", () => mlKem768.keygenFromSeed(new Uint8Array(63))],
  ["ML-KEM-1024 ek must be 1568 bytes", () => mlKem1024.encaps(small.ek)],
  ["pq_ek: not an ML-KEM-768 key", () => mlKem768.encaps(new Uint8Array(1184).fill(255))],
  ["ML-KEM-768 ciphertext/key size", () => mlKem768.decaps(new Uint8Array(1087), small.dk)],
  ["ML-DSA keygen seed must be 32 bytes", () => mlDsa65.keygenFromSeed(new Uint8Array(64))],
  ["ML-DSA-65 secret key size", () => mlDsa65.sign(pair.pk, message, "")],
  ["ML-DSA context > 255 bytes", () => mlDsa65.sign(pair.sk, message, "x".repeat(256))],
])("refuses what can't be right: %s", (reason, use) => {
  expect(use).toThrow(reason);
});

test("verifying never fails, it only says no", () => {
  const signature = mlDsa65.sign(pair.sk, message, "hi");
  expect(mlDsa65.verify(pair.pk, message, signature, "hi")).toBe(true);
  expect(mlDsa65.verify(pair.pk, message, signature.subarray(1), "hi")).toBe(false);
  expect(mlDsa65.verify(message, message, signature, "hi")).toBe(false);
  // The same 256-byte context makes `sign` throw.
  expect(mlDsa65.verify(pair.pk, message, signature, "x".repeat(256))).toBe(false);
});
