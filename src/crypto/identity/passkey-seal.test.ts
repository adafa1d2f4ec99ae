/*
 * Checks the passkey seal against Node's own crypto, so that a changed label, byte layout or
 * encoding shows up even while `seal` and `open` still agree with each other. Both sides derive
 * their keys from one fixed PRF output: `derived` rebuilds them here, and `sealedElsewhere` puts a
 * sealed text together without calling the module.
 */
import { createCipheriv, createHash, createHmac, hkdfSync } from "node:crypto";
import { expect, test } from "vitest";
import { passkeySeal } from "./passkey-seal.ts";

const prf = new Uint8Array(32).fill(3);
const derived = (label: string) => Buffer.from(hkdfSync("sha256", prf, "", label, 32));

function sealedElsewhere(text: string): string {
  const nonce = Buffer.alloc(12, 4);
  const cipher = createCipheriv("aes-256-gcm", derived("velmura door D seal v1"), nonce);
  cipher.setAAD(Buffer.from("VLMD1"));
  // The tag exists only after `final`, and the array is evaluated from left to right, so this one
  // order suits both the cipher and the layout that `open` reads.
  const parts = [Buffer.from("VLMD1"), nonce, cipher.update(text), cipher.final(), cipher.getAuthTag()];
  return Buffer.concat(parts).toString("base64url");
}

test("the passkey opens what was sealed with it, here or elsewhere", () => {
  expect(passkeySeal.open(prf, ` ${sealedElsewhere("legal winner")} `)).toBe("legal winner");
  expect(passkeySeal.open(prf, passkeySeal.seal(prf, " legal winner\n"))).toBe("legal winner");
  // `seal` trims this to nothing, and `open` gives an empty result back as undefined.
  expect(passkeySeal.open(prf, passkeySeal.seal(prf, " "))).toBeUndefined();
  expect(passkeySeal.open(new Uint8Array(32), sealedElsewhere("legal winner"))).toBeUndefined();
  expect(passkeySeal.open(prf, sealedElsewhere("").slice(0, 42))).toBeUndefined();
});

test("the relay knows the seal by names that only the passkey gives", () => {
  const hash = (text: string) => createHash("sha256").update(text);
  expect(Buffer.from(passkeySeal.salt())).toEqual(hash("velmura-door-d-v1").digest());
  expect(passkeySeal.blobKey(Buffer.from("id"))).toBe(hash("id").digest("base64url"));
  const owner = createHmac("sha256", derived("velmura door D owner v1")).update("own");
  expect(passkeySeal.ownerTag(prf)).toBe(owner.digest("base64url"));
  expect(passkeySeal.pinRecovery(prf)).toBe(derived("velmura door D pin-recovery v1").toString("base64"));
});
