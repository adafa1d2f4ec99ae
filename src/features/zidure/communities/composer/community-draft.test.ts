import { expect, test, vi } from "vitest";
import type { AppState } from "#core/hall.ts";
import type { Pictures } from "#platform/platform.ts";
import { minutes } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { communityOf, granted, lost, readingOf } from "#test/zidure/communities.ts";
import { publicPhones } from "#test/zidure/public-phones.ts";
import { partsOf } from "#ui/language/lang.ts";
import { Place } from "#ui/over/place.ts";
import { CommunityDraft, type CommunityDraftOptions } from "./community-draft.ts";

const noAnswer = "Could not reach the relay — try again.";

/** Somebody who has founded a community and writes there, on a machine without a window. */
async function writer() {
  const jpeg = sample("from-camera.jpg");
  // Whatever picture is put in comes out as this one JPEG of 2 by 2, so no test needs a real image
  // codec.
  const pictures: Partial<Pictures> = { scaled: async () => ({ bytes: jpeg, width: 2, height: 2 }) };
  const [a] = await phones(1, { registered: true, parts: { pictures: pictures as Pictures } });
  await a.app.zidure.access.acceptEchoConsent();
  const id = await communityOf(a);
  let told = "";
  a.app.listen(() => {
    // Copied while it shows, because a snack may be gone again by the time a test has moved the
    // clock on.
    if (a.app.snacks.shown) told = partsOf(a.app.snacks.shown.message).join("|");
  });
  return {
    a,
    id,
    open(options: Partial<CommunityDraftOptions> = {}) {
      const place = new Place(a.app);
      const draft = new CommunityDraft(place, { community: id, isLocked: true, ...options });
      draft.begin();
      const leave = () => {
        place.closed = true;
        draft.end();
      };
      return { draft, leave };
    },
    drafts: () => a.app.zidure.drafts.all.map(({ target, text, title }) => [target, title, text]),
    told: () => told,
  };
}

test("a connection that breaks at the third picture loses nothing, and two presses make one post with all media", async () => {
  const { a, drafts, id, open, told } = await writer();
  const { draft, leave } = open();
  const long = "🌊".repeat(20_000);
  draft.choose({ title: "The coast" });
  // One wave too many: 20,001 go in and 20,000 are read back at the end. Each wave is two units of
  // a JavaScript string, so a limit counted in units would cut elsewhere.
  draft.write(`${long}🌊`);
  const notAPicture = async () => new TextEncoder().encode("Words");
  // Five files, of which the first is only text. It must not hold up the four behind it, so the
  // post ends with four media.
  await draft.media.addPictures([notAPicture, ...Array(4).fill(async () => png(4, 3))]);
  const { echoApi } = a.app.zidure.access;
  // Taken before the spy is set, or the mock would call itself without end.
  const upload = echoApi.v4SealedMedia;
  let uploads = 0;
  vi.spyOn(echoApi, "v4SealedMedia").mockImplementation((...file) => {
    // The wire is cut just before the third upload leaves. The count runs on past 3, so the second
    // attempt isn't cut again.
    if (++uploads === 3) a.wire.cut();
    return upload(...file);
  });
  // Not awaited yet: the clock has to move on first, so that the waits inside the post can run
  // out.
  const failed = draft.post();
  await a.clock.skip(minutes(3));
  expect([await failed, told(), draft.canPost]).toEqual([false, noAnswer, true]);
  a.wire.mend();
  await a.clock.skip(minutes(1));
  // The first call is under way when the second asks `canPost`, so the second returns false
  // without sending anything.
  expect(await Promise.all([draft.post(), draft.post()])).toEqual([true, false]);
  leave();
  expect(await readingOf(a, id)).toEqual([long]);
  const [post] = a.app.zidure.communities.memberships.mine.get(id)?.posts ?? [];
  expect(post?.media.length).toBe(4);
  expect(drafts()).toEqual([]);
});

test("what the lock interrupts is kept, and is there when the user writes on at the same place", async () => {
  const { a, drafts, id, open } = await writer();
  // No such post exists. The parent only makes the place `<community>/p`, under which the words
  // are kept.
  const { draft, leave } = open({ parent: "p" });
  draft.write("Half of it");
  await a.app.appLock.setAppPin("482917");
  await a.app.appLock.setAppLockEnabled(true);
  await a.app.appLock.lockNow();
  // The page is left only after the lock, so the words must outlast a draft that ends while the
  // app is locked.
  leave();
  await a.app.appLock.unlock();
  await a.clock.settle();
  expect(drafts()).toEqual([[`c:${id}`, "", "Half of it"]]);
  // Without a parent the place is `<community>/`, which is a different one, so nothing is found
  // there.
  expect(open().draft.text).toBe("");
  const again = open({ parent: "p" });
  // `write` replaces the whole text, hence the old words in front. The list below still has one
  // entry: the kept draft was updated, not joined by a second.
  again.draft.write(`${again.draft.text}, and the rest`);
  again.leave();
  expect(drafts()).toEqual([[`c:${id}`, "", "Half of it, and the rest"]]);
});

test("a reply that was left is there for whoever answers that post again, and nowhere once it is sent", async () => {
  const { a, drafts, id, open } = await writer();
  const { memberships, posting } = a.app.zidure.communities;
  granted(await posting.postToCommunity(id, "Who has seeds?"));
  const [{ id: parent = "" } = {}] = memberships.mine.get(id)?.posts ?? [];
  const first = open({ parent });
  first.draft.write("Half");
  first.leave();
  const fromDrafts = open({ draft: a.app.zidure.drafts.all[0]?.id });
  expect([fromDrafts.draft.isReply, fromDrafts.draft.text]).toEqual([false, "Half"]);
  fromDrafts.draft.write("Half of them");
  // Opened without a parent, it still keeps its old place: `toDraft` finds something behind the
  // slash in the kept place and carries it over. That is why the reply finds "Half of them"
  // further down.
  fromDrafts.leave();
  expect([open().draft.text, open({ parent: "another" }).draft.text]).toEqual(["", ""]);
  const { draft, leave } = open({ parent });
  expect(draft.text).toBe("Half of them");
  expect(await draft.post()).toBe(true);
  leave();
  expect([drafts(), open({ parent }).draft.text]).toEqual([[], ""]);
});

test("a picture without any words is kept too, also when its draft was deleted and brought back", async () => {
  const { a, id, open } = await writer();
  const { draft, leave } = open();
  await draft.media.addPictures([async () => png(4, 3)]);
  leave();
  const { drafts } = a.app.zidure;
  const [kept] = drafts.all;
  if (!kept) expect.fail("nothing is kept");
  drafts.dropDraft(kept.id);
  // The same record comes back after the drop. The restart then leaves only what was really
  // stored, the picture included.
  drafts.putDraft(kept);
  await a.clock.settle();
  await a.restart();
  const again = open({ draft: kept.id }).draft;
  // The pictures of a kept draft are loaded after it opens, so counting them earlier could give 0.
  await again.until(() => !again.busy);
  expect([again.community, again.media.pictures.length]).toEqual([id, 1]);
});

test("whoever leaves while it is sent keeps the words until they have arrived", async () => {
  const { a, drafts, open, told } = await writer();
  const send = async (title: string) => {
    const { draft, leave } = open();
    draft.choose({ title });
    const posted = draft.post();
    // A status means that the sending has begun, so the user leaves in the middle of it.
    await a.app.until(() => draft.status !== "");
    leave();
    // Counted before the clock moves: the draft is still there in both cases, and only an arrived
    // post takes it away.
    const kept = drafts().length;
    await a.clock.skip(minutes(1));
    return [kept, await posted, drafts().length];
  };
  expect(await send("Arrives")).toEqual([1, true, 0]);
  a.wire.cut();
  expect([await send("Doesn't"), told()]).toEqual([[1, false, 1], noAnswer]);
});

/** Posts it, and answers the question whether the user's name may be known. */
async function postAnswering(
  app: AppState,
  draft: CommunityDraft,
  agrees: (title: unknown) => boolean,
): Promise<boolean> {
  const posted = draft.post();
  // When the mark is already known no question opens, and then the post itself settles the race.
  await Promise.race([posted, app.until(() => app.pages.stack.length > 0)]);
  const question = app.pages.stack.at(-1);
  if (question) question.close(agrees(Object.assign({ title: "" }, question.props).title));
  return posted;
}

test("whoever posts as their @handle is asked once, and told on all devices that their mark is known", async () => {
  vi.stubGlobal("document", {});
  const [a, founder] = await publicPhones("ben", "");
  const id = await communityOf(founder, [a]);
  const b = await a.another();
  await b.app.zidure.access.acceptEchoConsent();
  // Through JSON, so that the two devices share no objects, as if the state had travelled between
  // them.
  await b.app.zidure.v4.merge(JSON.parse(JSON.stringify(a.app.zidure.v4.toJson())));
  await b.app.zidure.profile.loadMyVoice();
  const questions: unknown[] = [];
  const post = async ({ app }: Phone, title: string, agrees: boolean) => {
    // A new draft each time, since a draft remembers the consent given in it. Only `named` in the
    // membership can then spare the question.
    const draft = new CommunityDraft(new Place(app), { community: id, isLocked: true });
    draft.choose({ title });
    await draft.postAs(true);
    return postAnswering(app, draft, (title) => {
      questions.push(title);
      return agrees;
    });
  };
  const namedAt = ({ app }: Phone) => app.zidure.communities.memberships.mine.get(id)?.named;
  expect([await post(a, "One", false), namedAt(a)]).toEqual([false, undefined]);
  expect(await post(a, "One", true)).toBe(true);
  // Once for the refusal and once for the consent. The refusal left nothing behind that would skip
  // the second.
  expect(questions).toEqual(Array(2).fill(["Post as {0} here?", "@ben"]));
  await readingOf(b, id);
  for (const one of [a, b]) await one.app.until(() => namedAt(one) === "ben");
  expect([await post(a, "Two", true), await post(b, "Three", true), questions.length]).toEqual([
    true,
    true,
    2,
  ]);
  // Nobody knows yet whose the new mark is.
  granted(await a.app.zidure.communities.joining.resetMark(id));
  expect(namedAt(a)).toBeUndefined();
  // The other device learns of it only when it posts.
  const onB = () => post(b, "Four", false);
  // The elements are evaluated in order. B still takes the mark for known, so its first attempt
  // fails without a question and the count stays 2. After that it knows better, asks, and is
  // refused: 3.
  expect([await onB(), questions.length, await onB(), questions.length]).toEqual([false, 2, false, 3]);
});

test("a draft that is opened again after a lost answer and a restart is the same post, under the same name and as guarded", async () => {
  vi.stubGlobal("document", {});
  const [a] = await publicPhones("ana");
  const id = await communityOf(a);
  const write = (draft: CommunityDraft) => postAnswering(a.app, draft, () => true);
  const first = new CommunityDraft(new Place(a.app), { community: id, isLocked: true });
  first.choose({ title: "The tide", saves: false, shots: false });
  await first.postAs(true);
  expect(await lost(a, `/api/echo/${id}/posts`, () => write(first))).toBe(false);
  first.end();
  await a.clock.settle();
  await a.restart();
  await a.clock.settle();
  // Neither the title nor the choices are set again; they come from the kept draft alone. The
  // single `true` below also shows that exactly one draft was kept.
  const again = a.app.zidure.drafts.all.map(
    ({ id: draft }) => new CommunityDraft(new Place(a.app), { community: id, isLocked: true, draft }),
  );
  expect(await Promise.all(again.map(write))).toEqual([true]);
  await readingOf(a, id);
  const posts = () => a.app.zidure.communities.memberships.mine.get(id)?.posts ?? [];
  await a.app.until(() => posts()[0]?.asHandle !== undefined);
  // One row, so sending again made no second post. What was switched off in the draft arrives as
  // `ns` and `nsv` being true.
  expect(posts().map(({ asHandle, ns, nsv, title }) => [asHandle, title, ns, nsv])).toEqual([
    ["ana", "The tide", true, true],
  ]);
});
