/*
 * Runs the known-answer check with the bundled vectors, then feeds it a missing set and
 * deliberately altered sets. Each altered set replaces one part of `vectors`, so the expected
 * detail names the first check that notices the change.
 */
import { describe, expect, test } from "vitest";
import signatures from "#assets/pq/mldsa65_kat.json";
import kem768 from "#assets/pq/mlkem768_kat.json";
import kem1024 from "#assets/pq/mlkem1024_kat.json";
import { PqKat, type PqVectors, pqKat } from "./pq-self-test.ts";

const vectors: PqVectors = { kem768, kem1024, signatures };
const [keys, otherKeys] = kem768.keygen as [Case, Case];
type Case = (typeof kem768.keygen)[0];

test("the algorithms give the answers that other programs gave, and are asked once", async () => {
  const [first, second] = await Promise.all([pqKat.run(), pqKat.run()]);
  expect(first).toEqual({
    ok: true,
    code: "kat_ok",
    detail: "FIPS 203 (ML-KEM-768, ML-KEM-1024) and FIPS 204 (ML-DSA-65) vectors verified",
  });
  // Identity, not equality: the overlapping call must share the run that the first one started.
  expect(second).toBe(first);
});

test("without vectors nothing is proven", async () => {
  const kat = new PqKat(() => Promise.reject(new Error("no such file")));
  expect(await kat.run()).toEqual({
    ok: false,
    code: "kat_novectors",
    detail: "NIST vectors absent and required",
  });
});

// Swapping the two 64-digit halves of a seed must bring up the hint, while a foreign ek must not.
// The decap row puts a 64-byte seed where a 32-byte secret belongs, which can't match. In the last
// row every vector agrees with its expectation, and the set is refused only because no signature
// in it is valid.
describe("a wrong answer is noticed:", () => {
  test.each<[string, Partial<PqVectors>]>([
    ["FIPS 203 vectors: vector file is ML-KEM-1024, wanted ML-KEM-768", { kem768: kem1024 }],
    ["FIPS 203 vectors: ML-KEM-768 vector file incomplete", { kem768: { ...kem768, decap: [] } }],
    [
      "FIPS 203 vectors: ML-KEM-768 keygen tc1: ek mismatch",
      { kem768: { ...kem768, keygen: [{ ...keys, ek: otherKeys.ek }] } },
    ],
    [
      "FIPS 203 vectors: ML-KEM-768 keygen tc1: ek mismatch (binding wants z‖d, not d‖z — swap in MlKemNativeKem)",
      { kem768: { ...kem768, keygen: [{ ...keys, seed: keys.seed.slice(64) + keys.seed.slice(0, 64) }] } },
    ],
    [
      "FIPS 203 vectors: ML-KEM-1024 decap tc1 (valid ciphertext): k mismatch",
      { kem1024: { ...kem1024, decap: kem1024.decap.map((one) => ({ ...one, k: keys.seed })) } },
    ],
    [
      "FIPS 204 vectors: ML-DSA-65 sigver tc3 (message changed): got invalid",
      {
        signatures: {
          ...signatures,
          sigver: signatures.sigver.slice(2).map((one) => ({ ...one, passed: true })),
        },
      },
    ],
    [
      "FIPS 204 vectors: ML-DSA-65 sigver: no positive case",
      { signatures: { ...signatures, sigver: signatures.sigver.slice(2) } },
    ],
  ])("%s", async (detail, wrong) => {
    // The altered part is spread last so that it wins over the intact one of the same name.
    const kat = new PqKat(async () => ({ ...vectors, ...wrong }));
    expect(await kat.run()).toEqual({ ok: false, code: "kat_fail", detail });
  });
});
