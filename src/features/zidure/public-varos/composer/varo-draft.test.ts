/*
 * Tests a draft against a simulated relay where things go wrong: a connection cut during an
 * upload, a text that is too long, an answer that gets lost and an app that is killed. The shared
 * helper plants a Varo, follows it and opens a draft with a fixed text. Time and network are moved
 * by hand, so a post that hangs needs the clock to be advanced before its promise can be awaited.
 */
import { existsSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { granted, lost } from "#test/zidure/communities.ts";
import { plantPublicVaro } from "#test/zidure/older-varo.ts";
import { writingParts } from "#test/zidure/writing.ts";
import { Place } from "#ui/over/place.ts";
import { apart } from "../../front/unposted.ts";
import { VaroDraft } from "./varo-draft.ts";

/** A post in a Varo that the user follows. */
async function writing({ app, relay }: Phone) {
  const { access, follows } = app.zidure;
  // The Varo is put straight into the relay, so the phone has to fetch its record before it can
  // follow it.
  const id = plantPublicVaro(relay);
  await access.acceptEchoConsent();
  granted(await follows.attunePublic((await access.echoApi.show(id)) ?? expect.fail("there is no Varo")));
  const text = "Six o'clock";
  const options = { echo: id, title: "", text, short: false, asVoice: false, canPostAs: false };
  return { draft: new VaroDraft(new Place(app), options), id };
}

test("what a broken connection interrupts stays attached, is posted once in its order, and leaves no plain file", async () => {
  const [a] = await phones(1, { registered: true, parts: writingParts() });
  const { posts } = a.app.zidure;
  const { draft, id } = await writing(a);
  const { media } = draft;
  // Stands in for an address under which a stored file can be shown, so every file gets the same
  // one here.
  vi.spyOn(a.platform.files, "addressOf").mockResolvedValue("/shown");
  draft.entitle("High tide");
  const clip = `${a.folder}/clip.mp4`;
  await a.platform.files.write(clip, sample("clip.mp4"));
  await media.addClipCopy(async () => clip);
  // The first call starts the recording and the second ends it, so the three seconds skipped
  // between them become the length of the note.
  await media.toggleVoice();
  await a.clock.skip(seconds(3));
  await media.toggleVoice();
  // Nine pictures are offered and eight stay: with the clip and the voice note that makes ten
  // attachments.
  await media.addPictures(Array(9).fill(async () => png(4, 3)));
  expect([media.clip?.path, media.note?.seconds, media.pictures.length]).toEqual([clip, 3, 8]);

  // Waits for the third upload before it cuts the wire, so the break falls in the middle of the
  // post, with some attachments behind it and others still to come.
  const cut = draft.listen(() => {
    if (draft.status === "Uploading picture 3 of 8…") a.wire.cut();
  });
  // Not awaited yet: the attempt gives up only as the clock moves on, and awaiting it here would
  // block the line that moves it.
  const failed = draft.post();
  await a.clock.skip(minutes(2));
  expect(await failed).toBe(false);
  // Has to go before the second try, which may pass the same status and would then cut the
  // connection again.
  cut();
  expect([media.clip?.path, media.note?.seconds, media.pictures.length]).toEqual([clip, 3, 8]);
  a.wire.mend();
  await a.clock.skip(minutes(1));
  expect(await draft.post()).toBe(true);
  await posts.loadPublicPosts(id);
  const made = posts
    .of(id)
    .map(({ body, media, title }) => [title, body, media.map((one) => one.slice(0, 3))]);
  // A single entry shows that the interrupted try left no second post. The clip comes first, then
  // the voice note, then the eight pictures.
  expect(made).toEqual([["High tide", "Six o'clock", ["vid", "aud", ...Array(8).fill(expect.any(String))]]]);
  media.end();
  // Gives the removal of the files, which end sets off, time to finish before the disk is checked.
  await a.clock.settle();
  expect(existsSync(clip)).toBe(false);
});

test("a text that was begun elsewhere stays whole, and can be posted once it fits", async () => {
  const [a] = await phones(1);
  const options = {
    echo: "home",
    title: "",
    text: "a".repeat(600),
    short: true,
    asVoice: true,
    canPostAs: false,
  };
  const draft = new VaroDraft(new Place(a.app), options);
  // Adding one letter to 600 makes 601, which is over the limit for a short post. The draft keeps
  // the whole text and merely refuses to post it; cutting it would lose words the user wrote
  // elsewhere.
  draft.write(`b${draft.text}`);
  expect([draft.text.length, draft.canPost]).toEqual([601, false]);
  draft.write("a".repeat(500));
  expect(draft.canPost).toBe(true);
});

test("a post with a title whose answer was lost is the same one when it is sent again from the field below", async () => {
  const [a] = await phones(1, { registered: true });
  const { front, posting, posts } = a.app.zidure;
  const { draft, id } = await writing(a);
  draft.entitle("High tide");
  // The relay takes the post but its answer never arrives, so the draft has to report a failure
  // although the post exists.
  expect(await lost(a, `/api/echo/${id}/posts`, () => draft.post())).toBe(false);
  draft.end();
  // Ending the draft leaves its text with the unposted words, where title and body are kept
  // together; apart splits them again for the second sending.
  const { body, title } = apart(front.unposted.of(id));
  granted(await posting.postPublic(id, body, { title }));
  await posts.loadPublicPosts(id);
  // One entry after two sendings shows that the second was recognised as the first, although it
  // went through posting and not through the draft.
  expect(posts.of(id).map(({ body, title }) => [title, body])).toEqual([["High tide", "Six o'clock"]]);
});

test("words that a kill cuts off are in the field below after the next start", async () => {
  const [a] = await phones(1, { registered: true });
  const { draft, id } = await writing(a);
  draft.write("Six o'clock, at the pier");
  // Lets the words reach storage before the kill. The draft is never ended here, so they must have
  // been kept while they were being written.
  await a.clock.settle();
  await a.kill();
  await a.start();
  await a.clock.settle();
  expect(a.app.zidure.front.unposted.of(id).words).toBe("Six o'clock, at the pier");
});
