/*
 * Pins down the byte layouts, labels and key derivations of sealed data. The first group opens
 * what the app seals using Node's own crypto, so a changed order of parts, label or salt fails
 * here even if sealing and opening still agree with each other. The helpers build on one another:
 * `agreed` derives a key, `opened` decrypts, and the `open…` functions cut a box into its parts.
 * The second group uses the app's own openers and checks that a box is refused under another key,
 * name, label or epoch.
 */
import {
  createDecipheriv,
  createHash,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hkdfSync,
} from "node:crypto";
import { describe, expect, test } from "vitest";
import { linkSeal } from "./devices/link-seal.ts";
import { sealMedia } from "./media/media.ts";
import { orgLabels, orgSeal } from "./organisations/organisation-seal.ts";
import { fromBase64, fromUtf8, toBase64, unb64u, utf8 } from "./primitives/encoding.ts";
import { type KeyPair, x25519Pair } from "./primitives/primitives.ts";
import { frank } from "./sessions/frank.ts";
import { previewCrypto } from "./sessions/preview-crypto.ts";
import { communitySeal } from "./zidure/community-seal.ts";
import { voiceSeal } from "./zidure/voice-seal.ts";

const me = x25519Pair();
const key = new Uint8Array(32).fill(7);
const plain = utf8("between us");

/** Agrees on a key as another program would. */
function agreed({ secret }: KeyPair, theirs: Uint8Array, info: string, salt: Uint8Array): Uint8Array {
  // Node takes these keys wrapped in DER, and for X25519 the wrapping is a fixed prefix before the
  // 32 raw bytes.
  const der = (prefix: string, bytes: Uint8Array) => Buffer.concat([Buffer.from(prefix, "hex"), bytes]);
  const shared = diffieHellman({
    privateKey: createPrivateKey({
      key: der("302e020100300506032b656e04220420", secret),
      format: "der",
      type: "pkcs8",
    }),
    publicKey: createPublicKey({
      key: der("302a300506032b656e032100", theirs),
      format: "der",
      type: "spki",
    }),
  });
  // `hkdfSync` wants the salt before the info, the reverse of this function's parameters.
  return new Uint8Array(hkdfSync("sha256", shared, salt, info, 32));
}

type Aad = string | Uint8Array;

interface Sealed {
  readonly key: Uint8Array;
  readonly nonce: Uint8Array;
  readonly body: Uint8Array;
  readonly tag: Uint8Array;
  readonly aad?: Aad;
}

/**
 * Leaving out `aad` equals authenticating empty data. The cast is for the types alone:
 * "chacha20-poly1305" arrives here too and takes the same calls.
 */
function opened({ key, nonce, body, tag, aad = "" }: Sealed, cipher = "aes-256-gcm"): string {
  const plain = createDecipheriv(cipher as "aes-256-gcm", key, nonce, { authTagLength: 16 });
  plain.setAuthTag(tag).setAAD(Buffer.from(aad));
  // `final` throws when the tag doesn't fit the key, the nonce, the data or the `aad`.
  return Buffer.concat([plain.update(body), plain.final()]).toString();
}

/** Nonce, ciphertext, tag. */
function openTagLast(box: Uint8Array, boxKey: Uint8Array, aad?: Aad, cipher?: string): string {
  // For the 10 bytes of "between us" a box has 12 + 10 + 16 = 38 bytes.
  const parts = { nonce: box.subarray(0, 12), body: box.subarray(12, -16), tag: box.subarray(-16) };
  return opened({ key: boxKey, ...parts, ...(aad !== undefined && { aad }) }, cipher);
}

/** Nonce, tag, ciphertext. */
function openTagFirst(box: Uint8Array, boxKey: Uint8Array, aad?: Aad): string {
  const parts = { nonce: box.subarray(0, 12), tag: box.subarray(12, 28), body: box.subarray(28) };
  return opened({ key: boxKey, ...parts, ...(aad !== undefined && { aad }) });
}

/** Ephemeral key, nonce, tag, ciphertext. */
function openKeyBox(box: Uint8Array, label: string): string {
  const ephemeral = box.subarray(0, 32);
  // The salt holds both public keys, the ephemeral one first. The label serves twice, as HKDF info
  // and as authenticated data.
  const boxKey = agreed(me, ephemeral, label, Buffer.concat([ephemeral, me.pub]));
  return openTagFirst(box.subarray(32), boxKey, label);
}

describe("another program opens", () => {
  test("a link's hand-over", () => {
    const { pubB64, seedB64 } = linkSeal.newKeyPair();
    const blob = linkSeal.sealTo(pubB64, "rid-1", plain);
    // The seed is the X25519 secret itself. The request's id is the salt, so another id leads to
    // another key, and the box needs no authenticated data.
    const linkKey = agreed(
      x25519Pair(fromBase64(seedB64)),
      blob.subarray(0, 32),
      "velmura/link/v2",
      utf8("rid-1"),
    );
    expect(openTagLast(blob.subarray(32), linkKey)).toBe("between us");
  });

  test("a picture in one piece", async () => {
    // The key comes back beside the blob, and nothing else is bound to the picture.
    const { blob, keyB64 } = await sealMedia(plain);
    expect(openTagLast(blob, fromBase64(keyB64))).toBe("between us");
  });

  test("a request to a public profile", () => {
    const sealed = voiceSeal.seal(me.pub, "profile", plain) ?? new Uint8Array();
    const ephemeral = sealed.subarray(0, 32);
    // The key depends on the two public keys and the label; the profile's name enters as
    // authenticated data.
    const voiceKey = agreed(me, ephemeral, "velmura-voice-req-seal-v1", Buffer.concat([ephemeral, me.pub]));
    expect(openTagLast(sealed.subarray(32), voiceKey, "profile", "chacha20-poly1305")).toBe("between us");
  });

  test("what a sender binds to a message for the abuse desk", () => {
    const desk = x25519Pair();
    // Each side combines its own secret with the other's public key, so the desk derives the
    // sender's key by itself. The message's key id is the salt.
    expect(frank.bindKey(me, desk.pub, "k1")).toEqual(agreed(desk, me.pub, "velmura/frank/v2", utf8("k1")));
  });

  test("previews, alone and bound to what they belong to", () => {
    const keyB64 = toBase64(key);
    const box = previewCrypto.seal("x".repeat(121), keyB64) ?? "";
    // A preview is cut to 120 UTF-16 units before it is sealed.
    expect(openTagLast(fromBase64(box), key)).toBe("x".repeat(120));
    // The emoji takes units 120 and 121. A cut after 120 would leave half of it, so that half goes
    // too and 119 remain.
    const halved = previewCrypto.seal(`${"x".repeat(119)}😀`, keyB64) ?? "";
    expect(previewCrypto.open(halved, keyB64)).toBe("x".repeat(119));
    const bound = previewCrypto.sealBound("hi", keyB64, "device") ?? "";
    // The name is hashed, so the authenticated data has one length however long the name is.
    const binding = Buffer.concat([utf8("velmura/pv3"), createHash("sha256").update("device").digest()]);
    expect(openTagLast(fromBase64(bound), key, binding)).toBe("hi");
    // `open` supplies no binding, so a bound preview fails its tag there and gives undefined.
    expect([previewCrypto.open(box, keyB64)?.length, previewCrypto.open(bound, keyB64)]).toEqual([
      120,
      undefined,
    ]);
  });

  test("what a community seals", async () => {
    expect(openKeyBox(communitySeal.wrap(plain, me.pub), "velmura-community-wrap-v1")).toBe("between us");
    expect(openKeyBox(communitySeal.sealWho({ p: "a" }, me.pub), "velmura-community-who-v1")).toBe(
      '{"p":"a"}',
    );
    // Community, post and epoch are joined by "|" as authenticated data. `plain` is the exact text
    // that was sealed, which spares the test from building the JSON again.
    const post = communitySeal.sealPost(key, { community: "c", post: "p", epoch: 3 }, { text: "hi" });
    expect(openTagFirst(unb64u(post.sealed64), key, "velmura-community-post-v1|c|p|3")).toBe(
      fromUtf8(post.plain),
    );
    // A file brings its own key and has the tag before the ciphertext, unlike a picture.
    const file = await communitySeal.sealFile(plain);
    expect(openTagFirst(file.sealed, file.key)).toBe("between us");
  });

  test("what an organisation seals", () => {
    const box = orgSeal.seal(key, "org", "entry", "between us");
    expect(openTagLast(unb64u(box), key, "velmura-org-box-v1|org|entry")).toBe("between us");
    expect(openKeyBox(unb64u(orgSeal.sealX(plain, me.pub, orgLabels.escrow)), "velmura-org-escrow-v1")).toBe(
      "between us",
    );
    // Both parts are sealed as one text, and the code loses its outer spaces before the key is
    // derived from it.
    const restore = unb64u(orgSeal.wrapRestore(utf8("directory "), utf8("archive"), " CODE ", "org"));
    const codeKey = new Uint8Array(hkdfSync("sha256", "CODE", "velmura-org-keybox-v1", "org", 32));
    expect(openTagLast(restore, codeKey, "velmura-org-restore-v1|org")).toBe("directory archive");
    const page = orgSeal.sealToPage(plain, me.pub, "org", "ABCDE-FGHJK");
    // The roles are swapped against the other boxes: the constant label is the salt, while
    // organisation and code are the info.
    const pageKey = agreed(me, unb64u(page.eph), "org|ABCDE-FGHJK", utf8("velmura-org-portal-v1"));
    expect(openTagLast(unb64u(page.box), pageKey, "velmura-org-portal-v1|org|ABCDE-FGHJK")).toBe(
      "between us",
    );
  });
});

describe("nothing opens in another place", () => {
  test("a link's hand-over", () => {
    const link = linkSeal.newKeyPair();
    const other = linkSeal.newKeyPair();
    const blob = linkSeal.sealTo(link.pubB64, "rid", plain);
    expect(linkSeal.open(blob, link.seedB64, "rid")).toEqual(plain);
    expect(() => linkSeal.open(blob, link.seedB64, "rid2")).toThrow();
    expect(() => linkSeal.open(blob, other.seedB64, "rid")).toThrow();
    // 32 bytes are just the ephemeral key, with no nonce or tag behind it.
    expect(() => linkSeal.open(blob.subarray(0, 32), link.seedB64, "rid")).toThrow("link blob too short");
    expect(() => linkSeal.sealTo(toBase64(new Uint8Array(33)), "rid", plain)).toThrow(
      "link key is not an X25519 public key",
    );
  });

  test("a request to a public profile", () => {
    const sealed = voiceSeal.seal(me.pub, "profile", new Uint8Array()) ?? new Uint8Array();
    // An empty request still has the ephemeral key, nonce and tag: 32 + 12 + 16 = 60.
    expect(sealed.length).toBe(60);
    // Empty bytes are a valid result, so callers must tell them from undefined.
    expect(voiceSeal.open(me, "profile", sealed)).toEqual(new Uint8Array());
    expect(voiceSeal.open(me, "other", sealed)).toBeUndefined();
    expect(voiceSeal.open(me, "profile", sealed.subarray(1))).toBeUndefined();
    expect(voiceSeal.seal(new Uint8Array(32), "profile", plain)).toBeUndefined();
  });

  test("a community's key, posts and files", async () => {
    const box = communitySeal.wrap(key, me.pub);
    expect(communitySeal.unwrap(box, me)).toEqual(key);
    // A wrapped 32-byte key takes 32 + 12 + 16 + 32 = 92 bytes; this one lacks the last.
    expect(communitySeal.unwrap(box.subarray(0, 91), me)).toBeUndefined();
    expect(communitySeal.unwrap(box, x25519Pair())).toBeUndefined();
    expect(communitySeal.openWho(communitySeal.sealWho({}, me.pub), me)).toEqual({});

    const place = { community: "c", post: "p", epoch: 1 };
    const { sealed64, fc } = communitySeal.sealPost(key, place, { text: "hi", fk: "mine" });
    const fc64 = Buffer.from(fc).toString("base64url");
    expect(communitySeal.openPost(key, place, sealed64, fc64)?.content).toMatchObject({ text: "hi" });
    // The box itself would open here. It is the fingerprint handed in beside it that doesn't
    // match.
    expect(communitySeal.openPost(key, place, sealed64, "other")).toBeUndefined();
    // Each round changes one part of the place and keeps the other two, so a part missing from the
    // binding would show.
    for (const elsewhere of [{ community: "d" }, { post: "q" }, { epoch: 2 }]) {
      expect(communitySeal.openPost(key, { ...place, ...elsewhere }, sealed64)).toBeUndefined();
    }
    const file = await communitySeal.sealFile(plain);
    expect(await communitySeal.openFile(file.sealed, file.key)).toEqual(plain);
    expect(await communitySeal.openFile(file.sealed, key)).toBeUndefined();
  });

  test("an organisation's directory and backups", () => {
    const box = orgSeal.seal(key, "org", "label", "Admin");
    expect(orgSeal.open(key, "org", "label", box)).toBe("Admin");
    expect(orgSeal.open(key, "org", "entry", box)).toBeUndefined();
    expect(orgSeal.open(key, "org2", "label", box)).toBeUndefined();
    expect(orgSeal.open(key, "org", "label", "")).toBeUndefined();
    const escrow = orgSeal.sealX(key, me.pub, orgLabels.escrow);
    expect(orgSeal.openX(escrow, me, orgLabels.escrow)).toEqual(key);
    // Same key pair, other label: an escrow box can't be passed off as a backup key.
    expect(orgSeal.openX(escrow, me, orgLabels.backupKey)).toBeUndefined();

    const archive = new Uint8Array(32).fill(9);
    const restore = orgSeal.wrapRestore(key, archive, "CODE", "org");
    expect(orgSeal.unwrapRestore(restore, " CODE", "org")).toEqual({
      directoryKey: key,
      archiveKey: archive,
    });
    expect(orgSeal.unwrapRestore(restore, "CODE", "org2")).toBeUndefined();
    // Code and organisation are right, yet a restore box isn't accepted as a wrapped key.
    expect(orgSeal.unwrapKey(restore, "CODE", "org")).toBeUndefined();
    const invite = orgSeal.wrapKey(key, "CODE ", "org");
    expect(orgSeal.unwrapKey(invite, "CODE", "org")).toEqual(key);
    expect(orgSeal.unwrapKey(invite, "CODE", "org2")).toBeUndefined();

    const sealed = orgSeal.sealToPage(key, me.pub, "org", "ABCDE-FGHJK");
    expect(orgSeal.openOnPage(sealed, me.secret, "org", "ABCDE-FGHJK")).toEqual(key);
    // `key` stands in for a wrong X25519 secret.
    expect(orgSeal.openOnPage(sealed, key, "org", "ABCDE-FGHJK")).toBeUndefined();
    expect(orgSeal.openOnPage({ ...sealed, eph: "" }, me.secret, "org", "ABCDE-FGHJK")).toBeUndefined();
  });
});
