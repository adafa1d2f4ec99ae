/*
 * Plays both sides of a blind signature: `RsaBssaBlinding` blinds and unblinds, a Node key signs
 * in between, and Node's own PSS check judges the result.
 */
import { constants, generateKeyPairSync, privateDecrypt, verify } from "node:crypto";
import { expect, test } from "vitest";
import { utf8 } from "../primitives/encoding.ts";
import { RsaBssaBlinding } from "./blind-rsa.ts";

const { privateKey, publicKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
const modulus = Buffer.from(publicKey.export({ format: "jwk" }).n ?? "", "base64url");
const key = { n: BigInt(`0x${modulus.toString("hex")}`), e: 65_537n };
/**
 * Bare RSA with the private key; without padding, the input must be exactly 256 bytes.
 */
const sign = (blinded: string) =>
  privateDecrypt(
    { key: privateKey, padding: constants.RSA_NO_PADDING },
    Buffer.from(blinded, "base64url"),
  ).toString("base64url");

test.each([
  { deterministic: true, saltLength: 0 },
  { deterministic: false, saltLength: 48 },
])("what is unblinded is an ordinary PSS signature: %j", ({ deterministic, saltLength }) => {
  const message = utf8("+4915123456789");
  const [one, other] = [0, 1].map(() => RsaBssaBlinding.blind(key, message, { deterministic }));
  const signatures = [one, other].map(
    (blinding) => blinding?.ctx.finalize(sign(blinding.blindedB64)) ?? utf8(""),
  );
  const how = { key: publicKey, padding: constants.RSA_PKCS1_PSS_PADDING, saltLength };
  expect(signatures.map((signature) => verify("sha384", message, how, signature))).toEqual([true, true]);
  expect(one?.blindedB64).not.toBe(other?.blindedB64);
  // Without a salt the encoding is fixed and the blinding cancels out, so both signatures match;
  // 48 random bytes set them apart.
  expect(new Set(signatures.map(String)).size).toBe(deterministic ? 1 : 2);
});

test("no wrong answer passes, not even the one in 256 that ends like a signature", () => {
  const { ctx } = RsaBssaBlinding.blind(key, utf8("a"));
  // About four of 1000 results end in 0xbc by chance, so checking that byte alone would let some
  // through.
  const answers = Array.from({ length: 1000 }, (_, count) =>
    Buffer.from(String(count)).toString("base64url"),
  );
  // Also empty, undecodable, and 300 bytes against a modulus of 256.
  expect([...answers, "", "!", "A".repeat(400)].filter((answer) => ctx.finalize(answer))).toEqual([]);
});
