/*
 * Compares the texts, signatures and codes of public profiles with values built here from
 * node:crypto, so a changed field, order or separator fails a test. Fixed key pairs from keyOf
 * make signatures repeatable and let the succession test hand a profile from one key to the next.
 * The later tests cover week names, proof addresses and the portal codes that people type.
 */
import { createHash, createHmac, createPrivateKey, createPublicKey, sign } from "node:crypto";
import { expect, test } from "vitest";
import { ed25519Pair } from "../primitives/ed25519.ts";
import { utf8 } from "../primitives/encoding.ts";
import { x25519Pair } from "../primitives/primitives.ts";
import { portalCodes } from "./portal-codes.ts";
import { EchoPublicCrypto as echo } from "./public-statements.ts";

// Client and service share these texts, so everything here is made without our code.
const sha = (text: string) => createHash("sha256").update(text).digest("hex");
const day = "2026-12-26";

/**
 * The same letter gives the same key pair, as the secret is that letter 32 times. The id hashes
 * the raw bytes of the public key, not its base64url text, and keeps 22 characters, which is 132
 * bits of the digest.
 */
function keyOf(seed: string) {
  const secret = Buffer.alloc(32, seed);
  // Node reads the key as PKCS#8 here, so a fixed 16-byte header goes before the raw secret. It
  // fits a secret of exactly 32 bytes.
  const der = Buffer.concat([Buffer.from("302e020100300506032b657004220420", "hex"), secret]);
  const key = createPrivateKey({ key: der, format: "der", type: "pkcs8" });
  const pub = createPublicKey(key).export({ format: "jwk" }).x ?? "";
  const id = createHash("sha256").update("velmura-voice-id-v1").update(Buffer.from(pub, "base64url"));
  return {
    secret,
    pub,
    id: id.digest("base64url").slice(0, 22),
    sign: (text: string) => sign(null, Buffer.from(text), key).toString("base64url"),
  };
}

test("each request is signed under its text", () => {
  const look = { title: "T", blurb: "B", box: "box", pav: "paw:0" };
  const booking = { id: "b", post: "p", kind: "k", ctx: "c", from: 1, until: 2, ceiling: 3 };
  // The two lists are matched by position, so a new message needs its text at the same place. An
  // absent field keeps its separator: "close" without a post ends in two bars. Titles, blurbs and
  // proof addresses appear as hashes, so a bar inside them can't shift the fields, and an empty
  // photo leaves an empty field instead of the hash of nothing.
  expect([
    echo.modMessage("e", "remove", "p"),
    echo.modMessage("e", "close"),
    echo.mediaMessage("e", utf8("M")),
    echo.avatarMessage("e", utf8("M")),
    echo.pnPhotoMessage("e", utf8("M")),
    echo.pnPhotoMessage("e", utf8("")),
    echo.pnAvatarMessage("e", "paw:0"),
    echo.voiceCreateMessage("v", "ana", look),
    echo.voiceProfileMessage("v", { ...look, pav: undefined, dm: true }, day),
    echo.voiceBoxMessage("v", "box"),
    echo.voiceDeleteMessage("v", day),
    echo.inboxMessage("v", day),
    echo.inboxAckMessage("v", day, ["1", "2"]),
    echo.verifyAskMessage("e", "person", "https://a.example", day),
    echo.verifyStatusMessage("e", day),
    echo.pendingMessage("e", day),
    echo.dislikesMessage("e", "p", day),
    echo.followMessage("e", "v", day),
    echo.graphMessage("v", false, day),
    echo.successionMessage("e", "old", "new"),
    echo.portalMessage("e", "code", "https://ads.example"),
    echo.portalSessionsMessage("e", day),
    echo.portalEndMessage("e", day, "all"),
    echo.broadcastListMessage("e", day),
    echo.broadcastDiscardMessage("e", day, "b"),
    echo.broadcastMessage("e", booking),
  ]).toEqual([
    "velmura-echo-mod-v1|e|remove|p|",
    "velmura-echo-mod-v1|e|close||",
    `velmura-echo-media-v1|e|${sha("M")}`,
    `velmura-echo-avatar-v1|e|${sha("M")}`,
    `velmura-echo-pn-photo-v1|e|${sha("M")}`,
    "velmura-echo-pn-photo-v1|e|",
    "velmura-echo-pn-avatar-v1|e|paw:0",
    `velmura-voice-create-v1|v|ana|${sha("T")}|${sha("B")}|box|paw:0`,
    `velmura-voice-profile-v1|v|${sha("T")}|${sha("B")}|box||1|${day}`,
    "velmura-voice-box-v1|v|box",
    `velmura-voice-delete-v1|v|${day}`,
    `velmura-voice-inbox-v1|v|${day}`,
    `velmura-voice-inbox-ack-v1|v|${day}|${sha("1,2")}`,
    `velmura-echo-verify-v1|e|person|${sha("https://a.example")}|${day}`,
    `velmura-echo-verify-status-v1|e|${day}`,
    `velmura-echo-pending-v1|e|${day}`,
    `velmura-echo-dislikes-v1|e|p|${day}`,
    `velmura-follow-v1|e|v|${day}`,
    `velmura-voice-graph-v1|v|0|${day}`,
    "velmura-echo-succession-v1|e|old|new",
    "velmura-echo-portal-v1|e|code|https://ads.example",
    `velmura-echo-portal-sessions-v1|e|${day}`,
    `velmura-echo-portal-end-v1|e|${day}|all`,
    `velmura-echo-broadcasts-v1|e|${day}`,
    `velmura-echo-broadcast-discard-v1|e|${day}|b`,
    "velmura-echo-broadcast-v1|e|b|p|k|c|1|2|3",
  ]);
});

test("a post is signed with all that it has", () => {
  // The version follows from what a post has: v1 for body and parent, v2 once there is a title and
  // media, v3 for a reference, tags or mentions, v4 for a kind. The v4 text wraps the whole v3
  // text.
  const post = { echo: "e", id: "p", body: "B" };
  const ref = { kind: "quote", echo: "f", id: "q" };
  // A missing title is still hashed here, as the empty text. The six bars after it hold empty
  // places for media, the three parts of the reference, tags and mentions.
  const third = `velmura-echo-post-v3|e|p||${sha("B")}|${sha("")}||||||`;
  expect([
    echo.postStatement(post),
    echo.postStatement({ ...post, parent: "q" }),
    echo.postStatement({ ...post, title: "T", media: ["x", "y"] }),
    echo.postStatement({ ...post, title: "T", ref, tags: ["a", "b"], at: ["ana"] }),
    echo.postStatement({ ...post, parent: "q", at: ["ana"] }),
    echo.postStatement({ ...post, kind: "flash" }),
  ]).toEqual([
    `velmura-echo-post-v1|e|p||${sha("B")}`,
    `velmura-echo-post-v1|e|p|q|${sha("B")}`,
    `velmura-echo-post-v2|e|p||${sha("B")}|${sha("T")}|x,y`,
    `velmura-echo-post-v3|e|p||${sha("B")}|${sha("T")}||quote|f|q|a,b|ana`,
    `velmura-echo-post-v3|e|p|q|${sha("B")}|${sha("")}||||||ana`,
    `velmura-echo-post-v4|${third}||flash`,
  ]);
});

test("signatures, marks and codes are those that others compute", () => {
  const key = keyOf("a");
  const pair = ed25519Pair(key.secret);
  expect(echo.pubB64(pair)).toBe(key.pub);
  // Ed25519 signatures are deterministic, so two implementations can be compared for equality. The
  // umlaut takes two bytes in UTF-8 and would show a different encoding.
  expect(echo.sign(pair, "ü")).toBe(key.sign("ü"));
  expect(echo.signedBy(key.pub, key.sign("ü"), "u")).toBe(false);
  // A malformed key or signature has to count as a failed check, not throw.
  expect(echo.signedBy("?", "?", "u")).toBe(false);
  expect(echo.blindToken(pair, "m")).toBe(createHmac("sha256", key.secret).update("m").digest("base64url"));
  expect(echo.newId()).toMatch(/^[\w-]{22}$/);
  const digest = createHash("sha256").update("velmura-echo-verify-code-v1|e").digest();
  // Ten bytes are 80 bits, which make 16 letters of 5 bits each. Without the padding a byte such
  // as 5 would give "101" and shift all the bits after it.
  const bits = Array.from(digest.subarray(0, 10), (byte) => byte.toString(2).padStart(8, "0")).join("");
  const letters = bits.replace(
    /.{5}/g,
    (five) => "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567"[parseInt(five, 2)] ?? "",
  );
  expect(echo.verifyCode("e")).toBe(`VLM-${letters}`);
});

// An ISO week belongs to the year of its Thursday. January 1, 2021 is a Friday whose Thursday is
// still in 2020, and December 29, 2025 is a Monday whose Thursday is in 2026. The third case is
// the last minute of a Sunday, still in the old week.
test.each([
  ["2021-01-01T00:00Z", "2020-W53"],
  ["2025-12-29T00:00Z", "2026-W01"],
  ["2026-02-15T23:59Z", "2026-W07"],
])("%s is in week %s", (at, week) => expect(echo.isoWeek(Date.parse(at))).toBe(week));

test("a profile's key is the one that its first key leads to, and no other", () => {
  const first = keyOf("a");
  const second = keyOf("b");
  const thief = keyOf("c");
  // Both keys sign the same text, which names the profile by the id of its very first key,
  // whichever key hands over.
  const handOver = (from: typeof first, to: typeof first) => {
    const text = `velmura-echo-succession-v1|${first.id}|${from.pub}|${to.pub}`;
    return { old: from.pub, new: to.pub, sig_old: from.sign(text), sig_new: to.sign(text) };
  };
  const voice = { id: first.id, kind: "voice", conductor: first.pub, line: [] };
  const moved = { ...voice, conductor: second.pub, line: [handOver(first, second)] };
  expect(echo.voiceKeyOf(voice)).toBe(first.pub);
  expect(echo.voiceKeyOf(moved)).toBe(second.pub);
  const link = handOver(first, thief);
  // In turn: another kind, a conductor without a line, a conductor other than the line's last key,
  // an old key's signature made by the new key, a line that doesn't begin at the first key, a key
  // handed to itself, and 34 well-signed links that go back and forth and do end at the conductor.
  for (const forged of [
    { ...voice, kind: "echo" },
    { ...voice, conductor: thief.pub },
    { ...moved, conductor: thief.pub },
    { ...moved, line: [{ ...link, sig_old: link.sig_new }], conductor: thief.pub },
    { ...moved, line: [handOver(second, first)], conductor: first.pub },
    { ...voice, line: [handOver(first, first)] },
    {
      ...voice,
      line: Array(17)
        .fill([handOver(first, second), handOver(second, first)])
        .flat(),
    },
  ])
    expect(echo.voiceKeyOf(forged)).toBeUndefined();

  const box = echo.pubB64(x25519Pair());
  // The second key signs the box, so this holds only for the profile that has moved to that key,
  // and only for this box.
  const boxSig = second.sign(`velmura-voice-box-v1|${first.id}|${box}`);
  expect(echo.boxKeyIsVoices({ ...moved, box, boxSig })).toBe(true);
  expect(echo.boxKeyIsVoices({ ...moved, box: echo.pubB64(x25519Pair()), boxSig })).toBe(false);
  expect(echo.boxKeyIsVoices({ ...voice, box, boxSig })).toBe(false);
});

test.each([
  ["https://a.example", true],
  ["https://a.example/me?x=1", true],
  ["http://a.example/me", false],
  ["https://localhost/me", false],
  ["https://a.example:8080/me", false],
  ["https://a.example/a b", false],
  [`https://a.example/${"x".repeat(300)}`, false],
])("whether %s may prove a profile: %s", (address, may) => expect(echo.verifyProofOk(address)).toBe(may));

test.each([
  [" abcd efgh-2345 ", "ABCDEFGH2345"],
  ["https://ads.example/#c=abcd-efgh-2345", "ABCDEFGH2345"],
  ["https://ads.example:443/#c=abcd-efgh-2345", undefined],
  ["https://evil.example/#c=abcd-efgh-2345", undefined],
  ["abcdefgh2341", undefined],
])("%s has the code %s", (typed, code) => {
  const origins = ["https://www.example", "https://ads.example"];
  expect(portalCodes.portalCodeOf(typed, origins)).toBe(code);
  // The link with ":443" doesn't match here, so like a bare code or a foreign link it falls back
  // to the first origin.
  const isLink = typed.startsWith("https://ads.example/");
  expect(portalCodes.portalOriginOf(typed, origins)).toBe(origins[isLink ? 1 : 0]);
});
