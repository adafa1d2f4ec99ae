/*
 * Runs one generated account through both roles: it publishes a post-quantum prekey, and a peer
 * who knows its signing keys reads that prekey back. The identity, its keys and the published
 * payload are made once and shared by the tests, which change copies only. `signed` makes payloads
 * with a classical signature alone, so that a case can stop at a chosen check in `peerEk`.
 */
import { expect, test } from "vitest";
import { fromBase64, toBase64, utf8 } from "../primitives/encoding.ts";
import { mlDsa65, mlKem768, mlKem1024 } from "../primitives/post-quantum.ts";
import { concatBytes } from "../primitives/primitives.ts";
import { VelmuraIdentity } from "./identity.ts";
import { pqAuth } from "./pq-auth.ts";
import { pqPrekey } from "./pq-prekeys.ts";

const peer = VelmuraIdentity.generate();
const signing = mlDsa65.keygenFromSeed(peer.pqSigningSeed());
const keys = { ed: peer.signingPub, pq: signing.pk };
const published = await pqPrekey.publishPayload(peer);
const small = mlKem768.keygenFromSeed(peer.pqPreKeySeed(1)).ek;

/**
 * A label that differs from `keyId` gives a genuine signature over the wrong message.
 */
function signed(keyId: number, ek: Uint8Array, label = `velmura/pq-spk/${keyId}/v1`) {
  const signature = toBase64(peer.sign(concatBytes(utf8(label), ek)));
  return { key_id: keyId, public_key: toBase64(ek), signature };
}

test("a peer can agree on a secret with whoever published the prekey", async () => {
  // With `expect.fail` as the log, a refusal fails the test at once and names its reason.
  const found = await pqPrekey.peerEk(published && { ...published }, keys, expect.fail);
  const own = await pqPrekey.keyPair(peer);
  if (!found || !own) throw expect.fail("no prekey");
  const { ct, ss } = found.kem.encaps(found.ek);
  expect(mlKem1024.decaps(ct, own.dk)).toEqual(ss);
});

test("a prekey without a number is the small one", async () => {
  // Without `key_id` the reader falls back to 1, the number that `signed` put into the message, so
  // the signature still holds. No post-quantum key is passed, so no second signature is asked for.
  const { key_id, ...old } = signed(1, small);
  expect(await pqPrekey.peerEk(old, { ed: keys.ed }, expect.fail)).toEqual({ ek: small, kem: mlKem768 });
});

// Each payload gets past the checks that come before the one it names. Number 3 picks the same KEM
// as 2, so its key has the right length and only the number is refused. The borrowed
// `pq_signature` is genuine, but covers number 2 and the larger key.
test.each<[string, object, Parameters<typeof pqPrekey.peerEk>[1]]>([
  ["pq_unverifiable", {}, { ed: new Uint8Array(31) }],
  ["pq_ek_size", signed(1, fromBase64(published?.public_key ?? "")), keys],
  ["pq_ek_size", signed(3, fromBase64(published?.public_key ?? "")), keys],
  ["pq_sig_bad", signed(1, small, "velmura/pq-spk/2/v1"), keys],
  ["pq_sig_pq_missing", signed(1, small), keys],
  ["pq_sig_pq_bad", { ...signed(1, small), pq_signature: published?.pq_signature }, keys],
  ["pq_prekey_bad", { ...published, public_key: "?" }, keys],
  ["pq_prekey_bad", { ...published, key_id: "2" }, keys],
])("a prekey is refused with %s", async (reason, payload, known) => {
  const told: string[] = [];
  expect(await pqPrekey.peerEk({ ...payload }, known, (event) => told.push(event))).toBeUndefined();
  expect(told).toEqual([reason]);
});

test("a linked device has the prekeys, and can't publish them", async () => {
  const linked = VelmuraIdentity.fromLinkedSecrets(
    peer.identityPub,
    peer.signingPub,
    1,
    peer.linkedSecrets(),
  );
  expect(await pqPrekey.keyPair(linked, 1)).toEqual(await pqPrekey.keyPair(peer, 1));
  // The linked ring can make the key pair, as the line above shows for number 1; it is `isHolder`
  // that stops publication.
  expect(await pqPrekey.publishPayload(linked)).toBeUndefined();
  expect(await pqAuth.payload(linked, linked.signedPreKeyPub())).toBeUndefined();
});

test("a signed prekey needs every signature that can be checked", async () => {
  const spk = peer.signedPreKeyPub();
  const proof = await pqAuth.payload(peer, spk);
  const claim = {
    spk,
    signature: peer.sign(spk),
    pqSignature: fromBase64(proof?.spk_pq_signature ?? ""),
  };
  expect(await pqAuth.checkSpk(claim, keys)).toBeUndefined();
  expect(await pqAuth.checkSpk(claim, {})).toBe("spk_unverifiable");
  // A genuine signature by the right key, but over other bytes.
  expect(await pqAuth.checkSpk({ ...claim, signature: peer.sign(small) }, keys)).toBe("spk_sig_bad");
  expect(await pqAuth.checkSpk({ ...claim, pqSignature: undefined }, keys)).toBe("spk_pq_sig_missing");
  const other = { ed: keys.ed, pq: mlDsa65.keygenFromSeed(new Uint8Array(32)).pk };
  expect(await pqAuth.checkSpk(claim, other)).toBe("spk_pq_sig_bad");
});
