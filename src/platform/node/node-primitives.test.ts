/*
 * Holds the Node.js primitives against the portable ones, which serve as the measure. Each case
 * runs through `same`, which compares both answers and hands on the shared one for further checks.
 * Inputs are random bytes of chosen lengths, so a failure may show other bytes the next time.
 */
import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { orNone } from "#core/or-none.ts";
import { machine as inPage, type MachinePrimitives } from "#crypto/primitives/portable.ts";
import { machine as inNode } from "./node-primitives.ts";

/** A view into the middle of its memory, as most callers have them. */
const some = (length: number) => new Uint8Array(randomBytes(length + 3)).subarray(3);
/**
 * Around the groups of three in base64 and the blocks of 16 and 64 bytes in AES and SHA-256, with
 * empty input too.
 */
const lengths = [0, 1, 2, 3, 15, 16, 64, 65, 3_100];

/** Gives the answer that both share; nothing when both refuse. */
function same<T>(use: (machine: MachinePrimitives) => T): T | undefined {
  // An error becomes undefined, so two refusals count as equal whatever their messages say.
  const answer = orNone(() => use(inPage));
  expect(orNone(() => use(inNode))).toStrictEqual(answer);
  return answer;
}

test("UTF-8, base64 and hashes are the same in Node.js as in the page", () => {
  // Half a surrogate pair has no UTF-8 form, so both have to put the same replacement in its
  // place.
  same((machine) => machine.utf8("aé€😀 and half of one: \ud83d"));
  for (const bytes of lengths.map(some)) {
    expect(same((machine) => machine.fromBase64(machine.toBase64(bytes)))).toEqual(bytes);
    same((machine) => [machine.toBase64(bytes), machine.sha256(bytes)]);
  }
});

// "YR==" would give the same byte as "YQ==", with bits left over that no encoder writes. Both have
// to refuse it.
test.each([
  "YQ",
  "YQ=",
  "YQ===",
  "YR==",
  "YWJ=",
  "====",
  "YQ==YQ==",
  "YQ==\n",
  " YQ==",
  "-_8=",
  "YWJš",
  "YW!j",
])("neither reads %j as base64", (text) =>
  expect(same((machine) => machine.fromBase64(text))).toBeUndefined(),
);

test("AES-GCM seals the same, and refuses the same nonces and shortened tags", () => {
  const key = some(32);
  for (const nonce of [0, 7, 12, 16, 200].map(some)) {
    for (const plain of lengths.map(some)) {
      // Odd lengths go with additional data and even ones without, so both ways are covered.
      const aad = plain.length % 2 ? plain : undefined;
      const sealed = same((machine) => machine.aesGcmSeal(key, nonce, plain, aad));
      if (!sealed) continue;
      expect(same((machine) => machine.aesGcmOpen(key, nonce, sealed, aad))).toEqual(plain);
      expect(same((machine) => machine.aesGcmOpen(key, nonce, sealed.subarray(0, -4), aad))).toBeUndefined();
      expect(same((machine) => machine.aesGcmOpen(key, nonce, sealed, key))).toBeUndefined();
    }
  }
});
