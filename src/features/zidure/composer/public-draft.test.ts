import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { writingParts } from "#test/zidure/writing.ts";
import { partsOf } from "#ui/language/lang.ts";
import { Place } from "#ui/over/place.ts";
import { PublicDraft, type PublicDraftOptions } from "./public-draft.ts";

/** Somebody with an @handle who writes a post, on a machine without a window. */
async function writer(options: PublicDraftOptions = {}) {
  const [a] = await phones(1, { registered: true, parts: writingParts() });
  const { snacks, zidure } = a.app;
  await zidure.access.acceptEchoConsent();
  await zidure.profile.createVoice("ana", "Ana", "", "paw:0");
  const draft = new PublicDraft(new Place(a.app), options);
  let told = "";
  // A notice goes by itself after some seconds.
  a.app.listen(() => {
    if (snacks.shown) told = partsOf(snacks.shown.message).join("|");
  });
  return {
    ...{ a, draft },
    add: (count: number) => draft.media.addPictures(Array(count).fill(async () => png(4, 3))),
    async record(length: number) {
      await draft.media.toggleVoice();
      await a.clock.skip(seconds(length));
      if (draft.media.recording) await draft.media.toggleVoice();
    },
    async posts() {
      await zidure.posts.loadPublicPosts(zidure.profile.myVoiceId ?? "");
      return zidure.posts.of(zidure.profile.myVoiceId ?? "");
    },
    told: () => told,
  };
}

test("a post becomes a Chapter once it is longer than a clip may be", async () => {
  const { draft, record } = await writer();
  const forms = ["👩‍🚀".repeat(500), "a".repeat(501), "a"].map((text) => {
    draft.write(text);
    return draft.form;
  });
  await record(120);
  forms.push(draft.form);
  draft.media.removeNote();
  await record(120.9);
  expect([...forms, draft.form]).toEqual(["clip", "chapter", "clip", "clip", "chapter"]);
});

test("a clip's page takes no more than a clip holds, and ends the recording by itself", async () => {
  const { draft, record } = await writer({ form: "clip" });
  draft.write("a".repeat(500));
  draft.write(`${"a".repeat(250)}b${"a".repeat(250)}`);
  expect(draft.text).toBe("a".repeat(500));
  await record(600);
  expect([draft.media.note?.seconds, draft.form]).toEqual([120, "clip"]);
});

test("nothing that stands there is lost when the page is full, also after a paste that was cut", async () => {
  const { draft } = await writer({ form: "clip" });
  draft.write("a".repeat(600));
  draft.write(`${"a".repeat(250)}b${"a".repeat(250)}`);
  expect(draft.text).toBe("a".repeat(500));
});

test("what the lock interrupts is there when the user writes on, and nothing is after they have cancelled it", async () => {
  const { a, draft } = await writer();
  draft.write("Half of it");
  await a.app.appLock.setAppPin("482917");
  await a.app.appLock.setAppLockEnabled(true);
  await a.app.appLock.lockNow();
  draft.end();
  await a.app.appLock.unlock();
  const next = (options = {}) => new PublicDraft(new Place(a.app), options);
  expect([next().text, next({ form: "clip" }).text]).toEqual(["Half of it", ""]);
  const again = next();
  again.begin();
  expect(next().text).toBe("");
  again.done();
  again.end();
  expect(next().text).toBe("");
});

test("of posts that are written in two tabs, the lock loses neither", async () => {
  const { a, draft } = await writer();
  const open = () => {
    const next = new PublicDraft(new Place(a.app), {});
    next.begin();
    return next;
  };
  const other = open();
  draft.write("High tide");
  other.write("The moon");
  for (const one of [draft, other]) one.end();
  const again = open();
  again.done();
  expect([again.text, open().text, open().text]).toEqual(["High tide", "The moon", ""]);
});

test("what one post can't hold is refused when it is added, and the user is told", async () => {
  const { add, draft, record, told } = await writer();
  await record(1);
  await add(11);
  expect([draft.media.pictures.length, told()]).toEqual([9, "{0} pictures could not be used.|2"]);
  await add(1);
  expect(told()).toBe("1 picture could not be used.");
  await draft.media.addClipCopy(async () => expect.fail("it was copied"));
  expect([draft.media.clip, told()]).toEqual([
    undefined,
    "A post holds 10 pictures, clips and voice notes. Remove one first.",
  ]);
});

test("a connection that breaks during the uploads loses nothing, and the next try makes one post", async () => {
  const { a, add, draft, posts, told } = await writer();
  draft.write(" Three pictures ");
  await add(3);
  const cut = draft.listen(() => {
    if (draft.status === "Uploading picture 2 of 3…") a.wire.cut();
  });
  const failed = draft.post();
  await a.clock.skip(minutes(2));
  expect(await failed).toBe(false);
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
  a.relay.test.withholdReply(path);
  expect([await post("The sea"), await post("The sea")]).toEqual([false, true]);
  expect(await posts()).toHaveLength(1);
  a.relay.test.withholdReply(path);
  expect([await post("The moon"), await post("The moon!")]).toEqual([false, true]);
  expect((await posts()).map(({ body, media }) => [body, media.length])).toEqual([
    ["The sea", 1],
    ["The moon", 1],
    ["The moon!", 1],
  ]);
});

test("words that the lock has cut off after they had arrived are posted once", async () => {
  const { a, draft, posts } = await writer();
  await a.app.appLock.setAppPin("482917");
  await a.app.appLock.setAppLockEnabled(true);
  draft.write("Just in time");
  a.relay.test.withholdReply(`/api/echo/${a.app.zidure.profile.myVoiceId}/posts`);
  const lost = draft.post();
  await a.clock.settle();
  await a.app.appLock.lockNow();
  await a.clock.skip(seconds(30));
  expect(await lost).toBe(false);
  draft.end();
  await a.app.appLock.unlock();
  await a.clock.settle();
  expect(await new PublicDraft(new Place(a.app), {}).post()).toBe(true);
  expect(await posts()).toHaveLength(1);
});

test("the microphone closes with the lock", async () => {
  const { a, draft } = await writer();
  await a.app.appLock.setAppPin("482917");
  await a.app.appLock.setAppLockEnabled(true);
  await draft.media.toggleVoice();
  await a.app.appLock.lockNow();
  expect(draft.media.recording).toBe(false);
});
