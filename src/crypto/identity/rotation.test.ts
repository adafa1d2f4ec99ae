/*
 * Builds rotation statements from two freshly generated identities and checks their text, their
 * signatures and what gets refused. One plan and its keys are shared by the tests, which vary it
 * only through spread copies, so no test affects another. Keys are random on each run, so
 * expectations are computed from them rather than written out.
 */
import { describe, expect, test } from "vitest";
import { ed25519Pair } from "../primitives/ed25519.ts";
import { toBase64 } from "../primitives/encoding.ts";
import { mlDsa65 } from "../primitives/post-quantum.ts";
import { shaHex } from "../primitives/primitives.ts";
import { VelmuraIdentity } from "./identity.ts";
import { type RotationPlan, rotationStatement } from "./rotation.ts";

const from = VelmuraIdentity.generate();
const to = VelmuraIdentity.generate();
const [oldPq, newPq] = [from, to].map((one) => mlDsa65.keygenFromSeed(one.pqSigningSeed()));
const device = { id: "device", keys: ed25519Pair() };
const plan: RotationPlan = { account: "ABC", seq: 1, prev: "genesis", lane: "fast", at: 9, from, to };
const { build, parse, verify } = rotationStatement;

describe("a move to new recovery words", () => {
  test("is stated in these fields", () => {
    const { msg, ...signatures } = build(plan);
    const [oldKeys, newKeys] = [from, to].map((one) =>
      [one.identityPub, one.signingPub].map(toBase64).join("|"),
    );
    // The account is lowercased. The "-" after each key pair stands for a missing ML-DSA hash, and
    // the one after "fast" for no device.
    expect(msg).toBe(`velmura.rotate.v1|abc|1|genesis|${oldKeys}|-|${newKeys}|-|fast|-|9`);
    expect(Object.keys(signatures)).toEqual(["sig_old_ed", "sig_new_ed"]);
    expect(rotationStatement.message({ ...parse(msg) } as never)).toBe(msg);
    expect(rotationStatement.prevOf(msg)).toBe(shaHex(msg));
    expect(verify(build(plan), { pq: true })).toBe(true);
  });

  test("is signed by every key that has a say", () => {
    // The old ML-DSA signature is added only if `oldPq` has exactly this public key, so both must
    // come from the same pair.
    const currentPq = oldPq && toBase64(oldPq.pk);
    const signed = build({ ...plan, currentPq, oldPq, newPq, device });
    expect(Object.keys(signed).join()).toBe(
      "msg,sig_old_ed,sig_new_ed,new_pq_sk,sig_new_pq,sig_old_pq,sig_dev",
    );
    const devicePub = toBase64(device.keys.pub);
    const all = { devicePub, pq: true };
    expect(verify(signed, all)).toBe(true);
    const other = signed.sig_old_ed;
    // Each entry replaces one field of a statement that verifies. The swapped signatures are
    // genuine ones over the same bytes, so only the check against the right key can refuse them.
    for (const wrong of [
      { sig_old_ed: signed.sig_new_ed },
      { sig_new_ed: other },
      { sig_dev: other },
      { sig_new_pq: signed.sig_old_pq },
      { new_pq_sk: currentPq },
      { new_pq_sk: "not base64!" },
      { msg: signed.msg.replace("|fast|", "|slow|") },
      { msg: undefined },
    ]) {
      expect(verify({ ...signed, ...wrong }, all), Object.keys(wrong).join()).toBe(false);
    }
    // Without `devicePub` and `pq` those two signatures aren't looked at, but `new_pq_sk` must
    // still match the hash in the message.
    expect(verify({ ...signed, sig_dev: undefined, sig_new_pq: undefined })).toBe(true);
    expect(() => build({ ...plan, currentPq })).toThrow("the new words need an ML-DSA key");
  });

  test("is no other text", () => {
    const { msg } = build(plan);
    // In turn: a sequence number below 1, an unknown lane, a fourteenth field, a time that is no
    // integer, and a text without fields.
    for (const other of [msg.replace("|1|", "|0|"), msg.replace("fast", "never"), `${msg}|`, `${msg}x`, ""]) {
      expect(parse(other), other).toBeUndefined();
    }
  });
});
