/*
 * Feeds hand-written JSON to the readers of public posts, echoes, notices, topics and avatar
 * codes, and checks what comes out. Most tests start from the shared records below and spread one
 * changed field over them, so a failure points at that field. Two rules recur: good input survives
 * a round trip through `fromJson` and `toJson`, and bad input is refused, cut or dropped.
 */
import { expect, test } from "vitest";
import { AvatarPack } from "./avatar-pack.ts";
import { PublicEcho } from "./public-echo.ts";
import { ReportNotice, VoiceMention } from "./public-notices.ts";
import { EchoPost, VoiceRef, WaveCard } from "./public-post.ts";
import { EchoTopics } from "./topics.ts";
import { EchoVerified } from "./verified-marks.ts";

const voice = { id: "v", handle: "ana", title: "", pav: "paw:0", avatar: "3" };
const quoted = { id: "q", body: "old", echo: { id: "v", handle: "ana", kind: "voice" }, voice, cut: true };
const stored = {
  id: "p",
  parent: null,
  pn: "AAAA",
  body: "B",
  amp: 2,
  views: 1,
  reverbs: 0,
  removed: false,
  status: "live",
  title: "T",
  media: ["m"],
  has_link: false,
  voice,
  ref: { kind: "quote", echo: "v", id: "q" },
  resounds: 1,
  tags: ["a"],
  created: 5,
  kind: "flash",
  expires: 9,
  form: "chapter",
};

test("a post reads back as it was stored, with the one that it quotes", () => {
  const post = EchoPost.fromJson({ ...stored, ref_post: quoted });
  // The quoted `echo` has neither an avatar nor a pav, so both must come from the `voice` beside
  // it.
  expect(post.refPost?.echo).toMatchObject({ kind: "voice", avatar: "3", pav: "paw:0" });
  const written = EchoPost.toJson(post);
  // `toMatchObject` allows further keys, so the written `ref_post` doesn't disturb this
  // comparison.
  expect(written).toMatchObject(stored);
  expect(EchoPost.fromJson(JSON.parse(JSON.stringify(written)))).toEqual(post);
  // A blank title and a form in the wrong case are dropped, and optional fields that were absent
  // aren't written. The list also fixes the order of the keys.
  const plain = Object.keys(EchoPost.toJson(EchoPost.fromJson({ id: "p", title: " ", form: "Chapter" })));
  expect(plain).toEqual(
    ["id", "parent", "pn", "body", "amp", "views", "reverbs", "removed", "status"].concat(
      "media",
      "has_link",
      "created",
    ),
  );
});

// Each row gives what it changes in the echo, what it changes in the post, and the signature.
// Posts have the pn "hers" unless a row replaces it, and that is also the conductor of the echo.
test.each([
  ["a post in a profile", { kind: "voice" }, {}, "@ana"],
  ["her own answer there", { kind: "voice" }, { parent: "q" }, "@ana"],
  ["that of a mark", { kind: "voice" }, { parent: "q", pn: "other" }, undefined],
  ["that of an @handle", { kind: "voice" }, { parent: "q", pn: "other", voice: "ben" }, "@ben"],
  ["a mark's post in a Varo", { kind: "echo" }, { pn: "other" }, ":::ana"],
  ["an @handle's post in a Varo", { kind: "echo" }, { pn: "other", voice: "ben" }, "@ben"],
])("%s is signed by whoever wrote it", (_, echo, { voice, ...post }: Record<string, string>, signed) => {
  // A row without a voice spreads `undefined` here, which adds no key at all.
  const card = WaveCard.fromJson({
    id: "p",
    pn: "hers",
    ...post,
    ...(voice && { voice: { id: voice, handle: voice } }),
    echo: { id: "e", handle: "ana", conductor: "hers", ...echo },
  });
  expect(WaveCard.signedBy(card)).toBe(signed);
});

test("what strangers send can't be too much, or of another kind", () => {
  // In turn: no id, a number sent as text, a body one character over 200,000, and two values that
  // aren't objects.
  for (const wrong of [{}, { ...stored, amp: "2" }, { ...stored, body: "x".repeat(200_001) }, "post", null])
    expect(() => EchoPost.fromJson(wrong)).toThrow();
  // Too many media are cut to the first 100 and a wrong `pph` is dropped; neither costs the whole
  // post.
  expect(EchoPost.fromJson({ ...stored, media: Array(1e5).fill("m"), pph: 4 })).toMatchObject({
    media: Array(100).fill("m"),
    pph: undefined,
  });
  // A `Date` ends in the year 275760. Without a limit 1e300 would give an invalid date, whose year
  // is NaN.
  const { created, resounds } = EchoPost.fromJson({ ...stored, created: 1e300, resounds: Infinity });
  expect([new Date(created).getFullYear(), Number.isSafeInteger(resounds)]).toEqual([275_760, true]);
  // Of a thousand quotes inside each other, at most two levels are kept: the third `refPost` must
  // be gone.
  let nested: object = quoted;
  for (let depth = 0; depth < 1e3; depth++) nested = { ...quoted, ref_post: nested };
  expect(
    EchoPost.fromJson({ ...stored, ref_post: nested }).refPost?.post.refPost?.post.refPost,
  ).toBeUndefined();
  // Such a record couldn't be written to the disk, nor anything that lies beside it.
  let forms: object = {};
  for (let depth = 0; depth < 1e5; depth++) forms = { forms };
  expect(PublicEcho.fromJson({ id: "v", handle: "ana", forms }).forms).toBeUndefined();
});

test("an echo reads back as it was stored", () => {
  const link = { old: "a", new: "b", sig_old: "c", sig_new: "d" };
  const given = {
    id: "v",
    handle: "ana",
    kind: "voice",
    dm: true,
    box: 4,
    line: [3, ...Array(40).fill(link)],
  };
  // `line` holds a number and 40 links, of which 32 remain. `box` is a number and is dropped,
  // while the half-life and the review, which weren't given, get their defaults.
  const echo = PublicEcho.fromJson({ ...given, created: "2026-12-26T10:00:00", forms: { clip: {} } });
  expect(echo).toMatchObject({ dm: true, halfLifeDays: 7, review: "new_voices", box: undefined });
  expect(echo.line).toHaveLength(32);
  // The stored time names no zone and is read as UTC. Months count from 0 here, so 11 is December.
  expect(PublicEcho.createdAt(echo)).toBe(Date.UTC(2026, 11, 26, 10));
  expect(PublicEcho.fromJson(PublicEcho.toJson(echo))).toEqual(echo);
  const community = PublicEcho.fromJson({ ...given, kind: "community", rules: "R" });
  expect(PublicEcho.toJson(community)).not.toHaveProperty("dm");
  expect(community.community).toHaveProperty("rules", "R");
});

test("likes fade by half with each half-life", () => {
  const post = EchoPost.fromJson({ id: "p", amp: 10, created: 0 });
  const day = 24 * 60 * 60 * 1000;
  // The post was created at 0, so the last argument is also its age: one half-life of 7 days turns
  // 10 into 5.
  expect(EchoPost.amplitude(post, 7, 7 * day)).toBe(5);
  // A half-life of 0 counts as one day, so nothing is divided by zero: 10 is 5 after a day.
  expect(EchoPost.amplitude(post, 0, day)).toBe(5);
});

test("notices of another kind, or without what they are about, are none", () => {
  const reported = { id: "1", kind: "reported", n: 2, at: 3, card: quoted };
  expect(ReportNotice.fromJson(reported)).toMatchObject({ count: 2, post: "q" });
  // An id of 65 characters is too long for a notice.
  expect(ReportNotice.fromJson({ ...reported, id: "x".repeat(65) })).toBeUndefined();
  expect(ReportNotice.fromJson({ ...reported, kind: "mention" })).toBeUndefined();
  const mention = VoiceMention.fromJson({ id: "1", at: 3, card: quoted });
  expect(mention && VoiceMention.fromJson(VoiceMention.toJson(mention))).toEqual(mention);
  // `EchoPost.fromJson` throws for an amp that is text, but a notice with such a card is just
  // `undefined`.
  expect(VoiceMention.fromJson({ id: "1", card: { ...quoted, amp: "x" } })).toBeUndefined();
  expect(WaveCard.fromJson({ id: "p", echo: { kind: "community" } }).echo.kind).toBe("community");
});

test("the service's answers tell who is verified, and at most 4,000 are remembered", () => {
  const verified = new EchoVerified();
  verified.learn({
    posts: [{ id: "p", voice: { id: "a", ver: "person" }, echo: { id: "b", verified: "business" } }],
  });
  expect([verified.of("a"), verified.of("b"), verified.of("p"), verified.of(undefined)]).toEqual([
    "person",
    "business",
    undefined,
    undefined,
  ]);
  // With "a" and "b" these make 4,000, so the memory is exactly full.
  for (let count = 0; count < 3998; count++) verified.note(`${count}`, "person");
  // A known profile pushes nobody out, and setting it again leaves it the oldest. That is why "one
  // more" then displaces "a", and "b" goes only because of the `null`.
  verified.note("a", "business");
  expect(verified.of("a")).toBe("business");
  verified.note("one more", "person");
  verified.note("b", null);
  expect([verified.of("a"), verified.of("b")]).toEqual([undefined, undefined]);
});

test("topics and faces are those that there are", () => {
  expect(EchoTopics.normalize([" Tech", "tech", "books", "?", "MONEY", "food"])).toEqual([
    "tech",
    "books",
    "money",
  ]);
  expect(EchoTopics.labels(["food", "?", "sports"])).toBe("Food & Drink · Sports");
  for (const code of ["paw:0", "eq:11", "synagogue:5"]) expect(AvatarPack.parse(code)).toBeDefined();
  // The number must be whole and within its set: "paw:0" passes, "paw:12" and "paw:-1" don't.
  for (const code of ["paw:12", "paw:-1", "paw", ":3", "cat:1", "paw:x", "paw:1:2", undefined])
    expect(AvatarPack.parse(code)).toBeUndefined();
});

test.each([
  [" Ana ", "Ana"],
  // It would turn round the sentence in which it stands.
  ["Ana\u202e", "Ana"],
  ["\u202e", "ana"],
])("%j is called %s", (title, name) => {
  // Both readers must agree: the title is trimmed and loses its direction override, and the handle
  // stands in when nothing is left.
  const read = [VoiceRef.fromJson({ ...voice, title }), PublicEcho.fromJson({ ...voice, title })];
  expect(read.map((one) => one && VoiceRef.nameOf(one))).toEqual([name, name]);
});
