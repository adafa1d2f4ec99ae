/*
 * Puts `PublicDraft` through its life without a page: it is written, filled, locked away, killed,
 * restored and sent on a test phone whose clock, disk and connection the tests control. `writer`
 * prepares the account and gives a draft that has begun, with helpers that attach things and read
 * what was posted. A draft goes from `begin` over its changes to `end`, and a later one from
 * `open` may take up what it left. Kept attachments come back after the text, so tests wait until
 * `busy` is false or the clock has settled before they look at them.
 */
import { readdir, rename } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import type { ChosenFile } from "#platform/platform.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { lost } from "#test/zidure/communities.ts";
import { writingParts } from "#test/zidure/writing.ts";
import { partsOf } from "#ui/language/lang.ts";
import { Place } from "#ui/over/place.ts";
import { PublicDraft, type PublicDraftOptions } from "./public-draft.ts";

async function lock({ app: { appLock } }: Phone): Promise<void> {
  await appLock.setAppPin("482917");
  await appLock.setAppLockEnabled(true);
  await appLock.lockNow();
}

/** Somebody with an @handle who writes a post, on a machine without a window. */
async function writer(options: PublicDraftOptions = {}) {
  const [a] = await phones(1, { registered: true, parts: writingParts() });
  const { snacks, zidure } = a.app;
  await zidure.access.acceptEchoConsent();
  await zidure.profile.createVoice("ana", "Ana", "", "paw:0");
  // Each call stands for another composer on the same phone. `begin` can fill in an interrupted
  // text at once, which is why some tests read `open().text` without waiting.
  const open = (options: PublicDraftOptions = {}) => {
    const next = new PublicDraft(new Place(a.app), options);
    next.begin();
    return next;
  };
  const draft = open(options);
  let told = "";
  // A notice goes by itself after some seconds.
  a.app.listen(() => {
    // Remembers the last notice after it has gone. A text with a number comes in parts, as in "{0}
    // pictures could not be used.|2".
    if (snacks.shown) told = partsOf(snacks.shown.message).join("|");
  });
  return {
    a,
    draft,
    open,
    add: (count: number) => draft.media.addPictures(Array(count).fill(async () => png(4, 3))),
    async addClip() {
      // The address is made up, since there is no window to show the clip in. The bytes are those
      // of a real clip, which is where the 61 seconds in later tests come from.
      vi.spyOn(a.platform.files, "addressOf").mockResolvedValue("/shown");
      const content = new Blob([Uint8Array.from(sample("clip.mp4"))]);
      await draft.media.addClip({ name: "clip.mp4", content } as ChosenFile);
    },
    async record(length: number) {
      await draft.media.toggleVoice();
      await a.clock.skip(seconds(length));
      // A recording that reached the form's limit has already ended by itself; another toggle
      // would then start a new one.
      if (draft.media.recording) await draft.media.toggleVoice();
    },
    async posts() {
      const { zidure } = a.app;
      await zidure.posts.loadPublicPosts(zidure.profile.myVoiceId ?? "");
      return zidure.posts.of(zidure.profile.myVoiceId ?? "");
    },
    told: () => told,
  };
}

// The astronaut is one character to a reader but five UTF-16 units, so 500 of them must still be a
// clip although the string's length is 2500.
test("a post becomes a Chapter once it is longer than a clip may be", async () => {
  const { draft, record } = await writer();
  const forms = ["👩‍🚀".repeat(500), "a".repeat(501), "a"].map((text) => {
    draft.write(text);
    return draft.form;
  });
  await record(120);
  forms.push(draft.form);
  // The first note goes before the second is recorded, so that 120.9 seconds are measured alone
  // against the limit of 120.
  draft.media.removeNote();
  await record(120.9);
  expect([...forms, draft.form]).toEqual(["clip", "chapter", "clip", "clip", "chapter"]);
});

test("a clip's page takes no more than a clip holds, and ends the recording by itself", async () => {
  const { draft, record } = await writer({ form: "clip" });
  draft.write("a".repeat(500));
  // This is 501 characters, with the new one in the middle. Cutting off the end would keep the `b`
  // and lose an `a` that stood there, so the earlier text has to come back whole.
  draft.write(`${"a".repeat(250)}b${"a".repeat(250)}`);
  expect(draft.text).toBe("a".repeat(500));
  // Ten minutes are asked for, and the recording stops at 120 seconds.
  await record(600);
  expect([draft.media.note?.seconds, draft.form]).toEqual([120, "clip"]);
});

test("nothing that stands there is lost when the page is full, also after a paste that was cut", async () => {
  const { draft } = await writer({ form: "clip" });
  // The paste is cut to 500, and `put` remembers that cut text as the last one with room. The next
  // write falls back to it; if only uncut texts were remembered, it would fall back to the empty
  // start.
  draft.write("a".repeat(600));
  draft.write(`${"a".repeat(250)}b${"a".repeat(250)}`);
  expect(draft.text).toBe("a".repeat(500));
});

test("what the lock interrupts is there when the user writes on, and waits in their drafts once they have cancelled it", async () => {
  const { a, add, draft, open } = await writer();
  const { drafts } = a.app.zidure;
  draft.write("Half of it");
  await add(1);
  await lock(a);
  draft.end();
  expect(drafts.all).toEqual([]);
  await a.app.appLock.unlock();
  await a.clock.settle();
  // A composer that is fixed to clips doesn't take up the interrupted post, which was begun
  // without a form. It stays there for the plain one that is opened next.
  expect(open({ form: "clip" }).text).toBe("");
  const again = open();
  await a.clock.settle();
  // An interrupted post is handed out once: `again` has it, so the composer opened after it is
  // empty.
  expect([again.text, again.media.pictures.length, open().text]).toEqual(["Half of it", 1, ""]);
  // This time no lock is involved, so ending counts as cancelling: the post moves to the drafts
  // and is no longer offered to a new composer.
  again.end();
  expect(open().text).toBe("");
  expect(drafts.all.map(({ media, text }) => [text, media?.length])).toEqual([["Half of it", 1]]);
});

// Each row leaves the draft in its own way and returns the options by which the next composer
// finds it: the id after a cancel, the form alone after a kill.
test.each<[string, (phone: Phone, draft: PublicDraft) => Promise<PublicDraftOptions>]>([
  [
    "is cancelled",
    async (a, draft) => {
      draft.end();
      await a.clock.settle();
      await a.restart();
      await a.clock.settle();
      return { draft: a.app.zidure.drafts.all[0]?.id };
    },
  ],
  [
    "is cut off by a kill",
    async (a, draft) => {
      // This read never ends, so the kill falls in the middle of an addition. The picture before
      // it does get in, which makes three; one is then removed, and two are left as in the other
      // row.
      const neverRead = new Promise<undefined>(() => {});
      void draft.media.addPictures([async () => png(4, 3), () => neverRead]);
      await a.clock.settle();
      draft.media.removePicture(draft.media.pictures[0]?.id ?? "");
      await a.clock.settle();
      await a.kill();
      await a.start();
      await a.clock.settle();
      // The next composer there goes on with it.
      return { form: "chapter" };
    },
  ],
])(
  "a Chapter that %s opens with all that was attached, and leaves no file once it is posted",
  async (_, leave) => {
    const { a, add, addClip, draft, open, posts, record } = await writer({ form: "chapter" });
    const files = () => readdir(a.app.storage.dirFor("drafts"));
    draft.write("The coast");
    await add(2);
    await record(12);
    await addClip();
    const there = await leave(a, draft);
    // The phone has been started anew, so the address is stubbed again before the clip is
    // restored.
    vi.spyOn(a.platform.files, "addressOf").mockResolvedValue("/shown");
    const [kept] = a.app.zidure.drafts.all;
    // Two pictures, a note and a clip make four entries with one file each. A fifth file would be
    // that of the removed picture.
    expect([kept?.media?.length, (await files()).length]).toEqual([4, 4]);
    const again = open(there);
    await again.until(() => !again.busy);
    const { clip, note, pictures } = again.media;
    expect([again.text, pictures.length, clip?.seconds, note?.seconds]).toEqual(["The coast", 2, 61, 12]);
    expect(await again.post()).toBe(true);
    again.end();
    expect((await posts()).map(({ form, media }) => [form, media.length])).toEqual([["chapter", 4]]);
    // Looked at after a restart, so that neither the list nor the folder can owe its emptiness to
    // what was merely in memory.
    await a.restart();
    expect([a.app.zidure.drafts.all, await files()]).toEqual([[], []]);
  },
);

test("on a full disk the user is told, and what they attach is kept as soon as there is room", async () => {
  const { a, add, draft, record, told } = await writer();
  a.disk.fill();
  await record(3);
  // The note stays in the open draft although it couldn't be written to the disk.
  expect([told(), draft.media.note?.seconds]).toEqual(["The disk is full. Make some room and try again.", 3]);
  a.disk.free();
  // Adding the picture must also save the note that failed before; the restart below proves that
  // both were kept.
  await add(1);
  draft.end();
  await a.clock.settle();
  expect(told()).toBe("Kept in Drafts");
  await a.restart();
  const [kept] = a.app.zidure.drafts.all;
  const again = new PublicDraft(new Place(a.app), { draft: kept?.id });
  again.begin();
  await again.until(() => !again.busy);
  expect([again.media.note?.seconds, again.media.pictures.length]).toEqual([3, 1]);
});

test("of posts that are written in two tabs, the lock loses neither", async () => {
  const { a, draft, open } = await writer();
  const other = open();
  draft.write("High tide");
  other.write("The moon");
  await lock(a);
  for (const one of [draft, other]) one.end();
  await a.app.appLock.unlock();
  await a.clock.settle();
  // Two posts wait, and each new composer takes one, so the third is empty. The result is sorted
  // because it doesn't matter which comes first.
  expect([open().text, open().text, open().text].toSorted()).toEqual(["", "High tide", "The moon"]);
});

test("what one post can't hold is refused when it is added, and the user is told", async () => {
  const { add, draft, record, told } = await writer();
  await record(1);
  await add(11);
  // The note has taken one of ten places, so nine of the eleven pictures fit and two are refused.
  expect([draft.media.pictures.length, told()]).toEqual([9, "{0} pictures could not be used.|2"]);
  await add(1);
  expect(told()).toBe("1 picture could not be used.");
  // A full post has to refuse the clip before asking for its copy; calling this function at all
  // fails the test.
  await draft.media.addClipCopy(async () => expect.fail("it was copied"));
  expect([draft.media.clip, told()]).toEqual([
    undefined,
    "A post holds 10 pictures, clips and voice notes. Remove one first.",
  ]);
});

test("a connection that breaks during the uploads loses nothing, and the next try makes one post", async () => {
  const { a, add, draft, posts, told } = await writer();
  // The spaces around the words are there to be trimmed: the post below has none.
  draft.write(" Three pictures ");
  await add(3);
  const cut = draft.listen(() => {
    if (draft.status === "Uploading picture 2 of 3…") a.wire.cut();
  });
  // Not awaited yet, as the try gives up only once the clock has been moved on.
  const failed = draft.post();
  await a.clock.skip(minutes(2));
  expect(await failed).toBe(false);
  // Stops listening, or the second try would cut the connection again at the same picture.
  cut();
  expect([told(), draft.media.pictures.length, draft.canPost]).toEqual([
    "Could not reach the relay — try again.",
    3,
    true,
  ]);
  a.wire.mend();
  await a.clock.skip(minutes(1));
  // The second press comes while the first is still being checked.
  expect(await Promise.all([draft.post(), draft.post()])).toEqual([true, false]);
  const made = await posts();
  expect(made.map(({ body, form, media }) => [body, form, media.length])).toEqual([
    ["Three pictures", "clip", 3],
  ]);
});

test("a post with a picture whose answer is lost goes out once, and once more when its words were changed since", async () => {
  const { a, add, draft, posts } = await writer();
  const path = `/api/echo/${a.app.zidure.profile.myVoiceId}/posts`;
  const post = async (words: string) => {
    draft.write(words);
    const posted = draft.post();
    await a.clock.skip(seconds(30));
    return posted;
  };
  await add(1);
  // The relay takes the post in but its answer never arrives, so the draft has to report a failure
  // for something that was in fact posted.
  a.relay.test.withholdReply(path);
  expect([await post("The sea"), await post("The sea")]).toEqual([false, true]);
  expect(await posts()).toHaveLength(1);
  a.relay.test.withholdReply(path);
  // Changed words make it another post, so both versions arrive, and with "The sea" there are
  // three.
  expect([await post("The moon"), await post("The moon!")]).toEqual([false, true]);
  expect((await posts()).map(({ body, media }) => [body, media.length])).toEqual([
    ["The sea", 1],
    ["The moon", 1],
    ["The moon!", 1],
  ]);
});

test("a post that the lock has cut off after it had arrived goes out once", async () => {
  const { a, add, draft, open, posts } = await writer();
  draft.write("Just in time");
  await add(1);
  a.relay.test.withholdReply(`/api/echo/${a.app.zidure.profile.myVoiceId}/posts`);
  const lost = draft.post();
  // Lets the post reach the relay before the lock comes; locking at once could stop it on its way.
  await a.clock.settle();
  await lock(a);
  await a.clock.skip(seconds(30));
  expect(await lost).toBe(false);
  draft.end();
  await a.app.appLock.unlock();
  await a.clock.settle();
  expect(await posts()).toHaveLength(1);
  const again = open();
  await again.until(() => !again.busy);
  // The user is told that it was posted, while the relay recognises the repeat and still holds one
  // post.
  expect(await again.post()).toBe(true);
  expect(await posts()).toHaveLength(1);
});

// The restart loses the earlier uploads, which `PostTries` holds only in memory, so the repeat has
// to be known by the name of the kept draft. Without a picture there are no uploads to know it by
// in the first place.
test.each([0, 1])(
  "a post with %i pictures whose answer was lost goes out once, also when it is tried again after a restart and hours",
  async (count) => {
    const { a, add, draft, open, posts } = await writer();
    draft.write("The last ferry");
    await add(count);
    expect(await lost(a, `/api/echo/${a.app.zidure.profile.myVoiceId}/posts`, () => draft.post())).toBe(
      false,
    );
    draft.end();
    await a.clock.settle();
    await a.restart();
    await a.clock.skip(hours(3));
    const again = open({ draft: a.app.zidure.drafts.all[0]?.id });
    await again.until(() => !again.busy);
    expect(await again.post()).toBe(true);
    expect((await posts()).map(({ media }) => media.length)).toEqual([count]);
  },
);

// The lock comes in the middle of a recording. That one is ended, and the finished clip must
// survive it.
test("the microphone closes with the lock, which leaves the clip beside it in the draft", async () => {
  const { a, addClip, draft, open } = await writer();
  await addClip();
  await draft.media.toggleVoice();
  await lock(a);
  expect(draft.media.recording).toBe(false);
  draft.end();
  await a.app.appLock.unlock();
  await a.clock.settle();
  const again = open();
  await again.until(() => !again.busy);
  expect(again.media.clip?.seconds).toBe(61);
});

test("a picture that can't be read for a while is still in its draft afterwards", async () => {
  const { a, add, draft, open } = await writer();
  draft.write("The harbour");
  await add(1);
  draft.end();
  await a.clock.settle();
  await a.restart();
  const folder = a.app.storage.dirFor("drafts");
  // With its folder moved away, the picture's file can't be read, though the draft still names it.
  await rename(folder, `${folder}-away`);
  const [kept] = a.app.zidure.drafts.all;
  const without = open({ draft: kept?.id });
  await without.until(() => !without.busy);
  // Saving the new words must not drop the picture that is missing just now, or it would stay lost
  // once the folder is back.
  without.write("The harbour at night");
  without.end();
  await a.clock.settle();
  await rename(`${folder}-away`, folder);
  await a.restart();
  const again = open({ draft: kept?.id });
  await again.until(() => !again.busy);
  expect([again.text, again.media.pictures.length]).toEqual(["The harbour at night", 1]);
});
