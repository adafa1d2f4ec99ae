/*
 * Takes media from one phone to another: ana uploads and posts, then bob follows her and reads the
 * same bytes back. The steps build on each other, since the posts name ids from the uploads before
 * them, and bob's checks rely on the order in which ana posted.
 */
import { expect, test } from "vitest";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { sample } from "#test/samples.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { addresses } from "../service/echo-api.ts";

test("what a post carries arrives as it is, and whatever is none is refused with its words", async () => {
  const [a, b] = await publicPhones("ana", "");
  const ana = a.app.zidure;
  const bob = b.app.zidure;
  const home = profileOf(a);
  const { uploads } = ana;
  const idOf = (uploaded: Awaited<ReturnType<typeof uploads.uploadPublicMedia>>) =>
    "id" in uploaded ? uploaded.id : expect.fail(uploaded.err);

  // The first file is one byte over the limit of 2 << 20, or 2,097,152, so `uploadPublicMedia`
  // turns it down before sending. The second is small enough to be sent, and its words come from
  // the `bad_image` refusal.
  for (const [file, text] of [
    [new Uint8Array(2_097_153), "That picture is too large after resizing — try another."],
    [new TextEncoder().encode("<html>"), "That file is not a picture we can use."],
  ] as const)
    expect(await uploads.uploadPublicMedia(home.id, file)).toEqual({ err: text });
  expect(await uploads.uploadPublicAudio(home.id, sample("clip.mp4"))).toEqual({
    err: "That recording could not be used — record it again.",
  });
  // This device has no window, and so nothing that could make a clip smaller.
  const path = `${a.folder}/clip.mp4`;
  await a.platform.files.write(path, sample("clip.mp4"));
  expect(await uploads.uploadPublicVideo(home.id, path, () => {})).toEqual({
    err: "Could not prepare that clip — try another.",
  });

  // The clip is signed and sent by hand, in the way `#upload` does it, because `uploadPublicVideo`
  // can't get past its preparation on this device.
  const { pair, pub: pn } = ana.keys.in(home.id) ?? expect.fail("no key");
  const sig = EchoPublicCrypto.sign(pair, EchoPublicCrypto.mediaMessage(home.id, sample("clip.mp4")));
  const clip = await ana.tokens.withAttune(home.id, (token) =>
    ana.access.echoApi.uploadVideo(home.id, token, sample("clip.mp4"), sample("photo.jpg"), { pn, sig }),
  );
  expect(clip).toEqual({ id: expect.stringMatching(/^vid/), duration_ms: 4053 });
  const note = idOf(await uploads.uploadPublicAudio(home.id, sample("note.m4a")));
  const photo = idOf(await uploads.uploadPublicMedia(home.id, sample("photo.jpg")));
  const blink = idOf(await uploads.uploadPublicMedia(home.id, sample("blink.gif")));
  expect(note).toMatch(/^aud/);
  expect(await ana.posting.postPublic(home.id, "", { media: [note, photo] })).toBeUndefined();
  // The first post has already named this photo. Refusing it here leaves three posts in all, which
  // is what bob's list is taken apart into below.
  expect(await ana.posting.postPublic(home.id, "", { media: [photo] })).toBe(
    "One of the pictures did not upload cleanly — remove it and try again.",
  );
  expect(await ana.posting.postPublic(home.id, "", { media: [blink] })).toBeUndefined();
  expect(await ana.posting.postPublic(home.id, "", { media: [`${clip.id}`] })).toBeUndefined();

  await bob.follows.attunePublic(home);
  const [first, second, third] = bob.posts.of(home.id);
  if (!first || !second || !third) throw new Error("no posts");
  // This post names its note before its photo, yet the photo is what gets shared: `publicPostFile`
  // looks for clips first, then pictures, and voice notes last.
  const shared = await bob.files.publicPostFile(home.id, first);
  expect(shared).toEqual({ bytes: sample("photo.jpg"), mime: "image/jpeg", name: "velmura-post.jpg" });
  expect(await bob.files.publicPostFile(home.id, second)).toMatchObject({ name: "velmura-post.gif" });
  expect(await bob.files.publicPostFile(home.id, third)).toEqual({
    bytes: sample("clip.mp4"),
    mime: "video/mp4",
    name: "velmura-post.mp4",
  });
  expect(await bob.files.publicAudioBytes(home.id, note)).toEqual(sample("note.m4a"));

  // Whoever turns to the next clip doesn't wait for this one.
  const turned = new AbortController();
  const play = () => bob.pictures.clip(addresses.media(home.id, `${clip.id}`), turned.signal);
  expect(await play()).toEqual(sample("clip.mp4"));
  b.wire.swallow();
  // `clip` keeps nothing in memory, so this second call has to fetch again although the first one
  // succeeded. Aborting it gives undefined and no error, since `clip` catches a failed fetch.
  const unwanted = play();
  turned.abort();
  expect(await unwanted).toBeUndefined();
});
