/*
 * One phone stamps the same text before and after the relay offers an abuse key. Without the key a
 * stamp is only a commitment; with it come a tag for the desk and a note of origin. The test then
 * checks that tag as the desk would, from the desk's own secret.
 */
import { expect, test } from "vitest";
import { fromBase64, fromUtf8, toBase64 } from "#crypto/primitives/encoding.ts";
import { hmacSha256, x25519Pair } from "#crypto/primitives/primitives.ts";
import { frank } from "#crypto/sessions/frank.ts";
import type { Json } from "#records/message.ts";
import { minutes } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { bodyBytes } from "./wire-body.ts";

test("a stamp proves what was sent, and names where it began", async () => {
  const [phone] = await phones(1);
  // With no desk key there is no binding, so `fr` holds only `k` and `t`.
  phone.relay.test.answer("/api/board/abuse/key", 503);
  await phone.register();
  const { outgoing, relayAccountId: me = "" } = phone.app;
  const stamped = async (body: Json, peer = "peer") =>
    fromUtf8(await outgoing.stampEnvelope(bodyBytes(body), peer));
  const text = { mid: "w1", text: "hi" };

  const plain = await stamped(text);
  expect(JSON.parse(plain)).toEqual({ ...text, v: 1, fr: { k: expect.any(String), t: expect.any(String) } });
  // A body that already has `v` is returned byte for byte.
  expect(await stamped(JSON.parse(plain))).toBe(plain);
  expect(frank.material(plain)).toBeUndefined();

  const desk = x25519Pair();
  phone.relay.test.answer("/api/board/abuse/key", 200, { kid: "k1", pub: toBase64(desk.pub) });
  await phone.clock.skip(minutes(10));
  await phone.app.abuseKeys.ensureAbuseKey();
  Object.assign(outgoing.stamps, {
    escrowPub: x25519Pair().pub,
    originTagsOn: true,
  });
  // Both stamps have the wire id w1, so the second takes its origin from memory, though its `fr`
  // key is new.
  const first = await stamped(text);
  const second = await stamped(text);
  expect(JSON.parse(second).og).toBe(JSON.parse(first).og);
  expect(JSON.parse(second).og).toEqual(expect.any(String));
  const material = frank.material(first);
  if (!material || !phone.app.identity) throw new Error("no material");
  const commitment = hmacSha256(fromBase64(material.k), new TextEncoder().encode(material.p));
  expect(toBase64(commitment)).toBe(material.t);
  // The desk's secret with the user's public key gives the same key as the phone's secret with the
  // desk's public one.
  const key = frank.bindKey({ secret: desk.secret, pub: desk.pub }, phone.app.identity.identityPub, "k1");
  expect(toBase64(frank.bindTag(key, { abuseKeyId: "k1", from: me, to: "peer" }, commitment))).toBe(
    material.s,
  );

  // Without a `mid` there is no origin.
  expect(JSON.parse(await stamped({ ctl: { op: "typing" } }))).not.toHaveProperty("og");
  // Nobody reports themselves, so a copy to the user's own account has no `b` or `s`.
  expect(Object.keys(JSON.parse(await stamped(text, me)).fr)).toEqual(["k", "t"]);
});
