/*
 * Runs the stores of two phones against a test relay, without any pages. It follows a Flash
 * through its day, then sets late answers, odd data and failed uploads against it. Many actions
 * return their error instead of throwing, so `undefined` stands for success throughout. Time moves
 * only when a test moves the clock, which is why steps settle it before looking at results. The
 * objects `ana` and `ben` belong to one run of an app, and after a restart the stores are read
 * from the phone again.
 */
import { expect, test, vi } from "vitest";
import { type Pictures, PlatformError } from "#platform/platform.ts";
import type { EchoPost } from "#records/zidure/public-post.ts";
import { hours, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { sample } from "#test/samples.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { Place } from "#ui/over/place.ts";
import { FlashDraft } from "./composer/flash-draft.ts";
import { isLive } from "./flash-records.ts";

const bodies = (flashes: readonly EchoPost[]) => flashes.map(({ body }) => body);

async function follow(phone: Phone, handle: string): Promise<void> {
  const { follows, profile } = phone.app.zidure;
  const { voice } = await profile.voiceByHandle(handle);
  expect(voice && (await follows.attunePublic(voice))).toBeUndefined();
}

/**
 * Posts as a Flash, lets the clock settle and finds the new post by its words, so the words must
 * differ between the posts of one phone.
 */
async function post(phone: Phone, words: string): Promise<string> {
  const { posting, posts } = phone.app.zidure;
  const home = profileOf(phone).id;
  expect(await posting.postPublic(home, words, { flash: true })).toBeUndefined();
  await phone.clock.settle();
  return posts.of(home).find(({ body }) => body === words)?.id ?? expect.fail("it isn't there");
}

test("a Vazad reaches followers for a day, its author learns the numbers, and only the Flashback stays", async () => {
  const [a, b] = await publicPhones("ana", "");
  const ana = a.app.zidure;
  const ben = b.app.zidure;
  const home = profileOf(a).id;
  const id = await post(a, "By the #sea");
  await follow(b, "ana");
  await b.clock.settle();
  // Asks anew on each call, so the checks see what is counted at that moment and not a result kept
  // from before.
  const numbers = async () => (await ana.flashes.flashStats(home, [id])).get(id);
  // Neither the author's own refresh nor that of a follower has shown it to anybody.
  await ana.posts.loadPublicPosts(home);
  await a.clock.settle();
  expect(await numbers()).toMatchObject({ views: 0, amp: 0, replies: 0 });

  // A clock that is a day ahead ends none of them.
  b.clockLead = hours(25);
  await b.app.relay.health();
  await ben.home.feed("clip").reload();
  await b.clock.settle();
  expect(ben.flashes.authors).toMatchObject([{ handle: "ana", unseen: true }]);
  const [flash] = ben.flashes.of(home);
  if (!flash) throw new Error("it didn't come");
  ben.flashes.markFlashSeen(id);
  expect(ben.flashes.authors).toMatchObject([{ unseen: false }]);
  await ben.posts.countPublicView(home, id);
  await ben.likes.amplifyPublic(home, flash);
  // `flash` was taken from the store before the like, so the count has to show on that same
  // object.
  expect(flash.amp).toBe(1);
  expect(await ben.posting.postPublic(home, "Lovely", { parent: id })).toBeUndefined();
  expect(await numbers()).toMatchObject({ views: 1, amp: 1, replies: 1 });
  await ana.refreshes.refreshAttunedPublic({ force: true });
  expect(ana.activity.repliesToMe()).toMatchObject([{ reply: { body: "Lovely" } }]);

  // Nothing is loaded again, and it goes by itself.
  b.wire.cut();
  // With its wire cut, the follower can't learn of the end from the service. The list has to empty
  // by time alone.
  await a.clock.jump(hours(24));
  expect([ben.flashes.authors, ana.flashes.mine]).toEqual([[], []]);
  expect((await ana.profile.voiceByHandle("ana")).cards).toEqual([]);
  const [kept] = ana.holdings.flashbacks.value;
  expect(kept).toMatchObject({ id, body: "By the #sea", kind: "text", echo: home });
  const stats = await numbers();
  // The numbers can still be asked for after the end. `isLive` is false because the end isn't
  // later than now, not because of the status alone.
  expect([stats, kept && isLive(kept, stats, a.clock.now())]).toEqual([
    expect.objectContaining({ views: 1, amp: 1, replies: 1 }),
    false,
  ]);
  // What is read afterwards comes from storage, which shows that the Flashback was saved and not
  // merely held in memory.
  await a.restart();
  expect(a.app.zidure.holdings.flashbacks.value).toHaveLength(1);
});

test("what was taken down doesn't come back with a slow answer, and those who were muted or blocked are gone at once", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const ana = a.app.zidure;
  const ben = b.app.zidure;
  const slip = await post(a, "A slip");
  await post(a, "Meant");
  await follow(b, "ana");
  const { voiceApi } = ana.access;
  const ask = voiceApi.v4Get;
  let arrive = () => {};
  // Fetches the real answer first and only then holds it back. The answer thus still lists the
  // slip, although it arrives after the slip was taken down.
  const spy = vi.spyOn(voiceApi, "v4Get").mockImplementationOnce(async (...given) => {
    const answer = await ask(...given);
    await new Promise<void>((resolve) => {
      arrive = resolve;
    });
    return answer;
  });
  const loading = ana.flashes.reloadFlashes();
  await vi.waitFor(() => expect(spy).toHaveBeenCalled());
  expect(await ana.flashes.takeDown(slip)).toBeUndefined();
  // Lets the held request get as far as its waiting promise. Before that `arrive` is the empty
  // function, and calling it would leave `loading` hanging.
  await a.clock.settle();
  arrive();
  await loading;
  spy.mockRestore();
  // The late answer listed both, so the store must remember what was taken down while it loaded.
  expect(bodies(ana.flashes.mine)).toEqual(["Meant"]);
  // Taking down ends the Flash but keeps its Flashback. The bodies are sorted because their order
  // isn't the point here.
  expect(ana.holdings.flashbacks.value.map(({ body }) => body).sort()).toEqual(["A slip", "Meant"]);

  await ben.flashes.reloadFlashes();
  const home = profileOf(a);
  expect(bodies(ben.flashes.of(home.id))).toEqual(["Meant"]);
  ben.v4.toggleMuteHandle(home.id);
  expect(ben.flashes.authors).toEqual([]);
  // Undoes the mute, so that the empty list after the block is due to the block alone.
  ben.v4.toggleMuteHandle(home.id);
  await ben.inbox.blockEchoKey(home.conductor, "ana");
  expect(ben.flashes.authors).toEqual([]);
  await ben.inbox.unblockEchoSender(home.conductor);
  // The author is back without a reload: blocking hides what is held and doesn't throw it away.
  expect(ben.flashes.authors).toHaveLength(1);

  // Nothing of a deleted profile waits for whoever takes its name again.
  expect(await ana.profile.deleteMyEchoesProfile()).toBeUndefined();
  expect(await ana.profile.createVoice("ana", "Ana", "", "paw:0")).toBeUndefined();
  // The new profile has the same handle, so neither list may be looked up by name alone.
  expect([ana.flashes.mine, ana.holdings.flashbacks.value]).toEqual([[], []]);
  await ben.flashes.reloadFlashes();
  expect(ben.flashes.authors).toEqual([]);
});

test("whatever a service says, nothing lives for longer than a day or breaks a list, and 300 Flashbacks are kept by their time", async () => {
  const [a] = await publicPhones("ana");
  const { access, flashes, holdings } = a.app.zidure;
  const { handle, id: home } = profileOf(a);
  const now = a.clock.now();
  const voice = { id: home, handle };
  // Times are pulled into the day around now: "for ever" counts as posted now and ends in 24
  // hours, while "from nowhere" counts as posted 24 hours ago and ends in a millisecond. "over"
  // has already ended. The others lack an author, belong to somebody else or aren't proper posts.
  const sent = [
    { id: "for ever", voice, created: now + hours(999), expires: 1e300 },
    { id: "from nowhere", voice, created: -1e300, expires: now + 1 },
    // The viewer goes by the id, and would never get past the first of them.
    { id: "from nowhere", voice, created: -1e300, expires: now + 1 },
    { id: "over", voice, created: now - hours(30), expires: now - 1 },
    { id: "of nobody", created: now },
    { id: "of a stranger", voice: { id: "stranger", handle: "eve" }, created: now },
    { id: 7, voice },
    "no post",
  ];
  // Fills the list to its limit, each one a millisecond older than the one before, so it is plain
  // which have to go first.
  const old = Array.from({ length: 300 }, (_, at) => ({ id: `old ${at}`, created: now - hours(48) - at }));
  holdings.flashbacks.value = old;
  // Both ways of asking give the same answer, so the result doesn't depend on which one the store
  // takes.
  for (const api of [access.voiceApi, access.echoApi])
    vi.spyOn(api, "v4Get").mockImplementation(async () => ({ flashes: sent }));
  await flashes.reloadFlashes();
  // The oldest comes first, and the id that was sent twice is there once.
  expect(flashes.mine.map(({ id }) => id)).toEqual(["from nowhere", "for ever"]);
  expect(flashes.authors).toEqual([]);
  const kept = holdings.flashbacks.value.map(({ id }) => id);
  // The latest comes first here. Old ones from 0 to 296 are 297 in number, so three newer ones
  // have taken the places of the last three.
  expect([kept.length, kept[0], kept.at(-1)]).toEqual([300, "for ever", "old 296"]);
  await a.clock.jump(hours(24));
  // Even "for ever" is over, because its end was cut to exactly 24 hours from the load, and an end
  // that equals now no longer counts as live.
  expect(flashes.mine).toEqual([]);
});

test("a picture that can't be framed goes public only if nothing was framed out, and no copy outlives its canvas", async () => {
  // The painting is a mock that hands back a ready photo, so the test can make it fail once and
  // can read what it was asked to paint.
  const painted = vi.fn<Pictures["painted"]>(async () => sample("photo.jpg"));
  const pictures = {
    painted,
    scaled: async () => ({ bytes: sample("photo.jpg"), width: 9, height: 16 }),
  } as unknown as Pictures;
  const [a] = await phones(1, { registered: true, parts: { pictures } });
  const { access, flashes, profile, uploads } = a.app.zidure;
  await access.acceptEchoConsent();
  expect(await profile.createVoice("ana", "Ana", "", "paw:0")).toBeUndefined();
  const here = new Place(a.app);
  const draftOf = (bytes: Uint8Array) => new FlashDraft(here, { video: false, read: async () => bytes });

  const text = draftOf(new TextEncoder().encode("no picture at all"));
  text.begin();
  // The draft refuses bytes that aren't a picture before anything is posted, and tells the user by
  // a snack.
  expect(await text.post(["#000000"])).toBe(false);
  expect(a.app.snacks.shown).toMatchObject({ message: "That file is not a picture we can use." });

  const framed = draftOf(sample("photo.jpg"));
  framed.begin();
  framed.place({ zoom: 3, x: 0, y: 0.5 });
  // Fails just the next painting. With a zoom of 3 much of the photo is outside the frame, and
  // posting the plain file would make that public, so the draft has to give up.
  painted.mockRejectedValueOnce(new PlatformError("not-available", "no canvas"));
  expect(await framed.post(["#000000"])).toBe(false);
  expect(flashes.mine).toEqual([]);
  framed.write(" the sea ");
  a.relay.test.withholdReply(`/api/echo/${profile.myVoiceId}/posts`);
  // Not awaited yet: the reply is withheld, so the attempt ends only when the clock has been moved
  // on.
  const lost = framed.post(["#000000"]);
  await a.clock.skip(seconds(30));
  expect(await lost).toBe(false);
  expect(await framed.post(["#000000"])).toBe(true);
  expect(painted).toHaveBeenLastCalledWith(
    expect.objectContaining({
      width: 1080,
      height: 1920,
      picture: expect.objectContaining({ zoom: 3, y: 0.5 }),
    }),
  );
  // There is exactly one Flash after the lost attempt and the repeated one, and the spaces around
  // its words are gone.
  expect(flashes.mine).toMatchObject([{ body: "the sea", media: [expect.any(String)] }]);

  // The lock comes while a clip is on its way: nothing is posted, the plain copy goes at once, and the words stay.
  const path = await a.app.storage.newScratchFile("clip.mp4");
  await a.platform.files.write(path, sample("clip.mp4"));
  const clip = new FlashDraft(here, { video: true, copy: async () => path });
  let finish = (_: { id: string }) => {};
  // Keeps the upload open until `finish` is called, so that the lock surely comes in the middle of
  // it.
  const upload = new Promise<{ id: string }>((resolve) => {
    finish = resolve;
  });
  const uploading = vi.spyOn(uploads, "uploadPublicVideo").mockReturnValue(upload);
  clip.begin();
  clip.write("The waves");
  const posting = clip.post(["#000000"]);
  await vi.waitFor(() => expect(uploading).toHaveBeenCalled());
  await a.app.appLock.setAppPin("482917");
  await a.app.appLock.setAppLockEnabled(true);
  await a.app.appLock.lockNow();
  here.closed = true;
  clip.end();
  // This is checked before the upload finishes: the scratch copy must not wait for it.
  await vi.waitFor(async () => expect(await a.platform.files.stat(path)).toBeUndefined());
  finish({ id: "vid1" });
  // The upload succeeds in the end, yet the draft was ended meanwhile, so nothing may be posted
  // with it.
  expect(await posting).toBe(false);
  await a.app.appLock.unlock();
  await a.clock.settle();
  await flashes.reloadFlashes();
  // The one Flash is the photo from before, and the clip hasn't been added, even after a fresh
  // load.
  expect(flashes.mine).toHaveLength(1);
  // A new draft without a picture picks up the words of the one that was cut short.
  expect(new FlashDraft(here, undefined).words).toBe("The waves");
});
