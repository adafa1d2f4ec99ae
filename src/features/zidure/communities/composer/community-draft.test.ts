import { expect, test, vi } from "vitest";
import type { Pictures } from "#platform/platform.ts";
import { minutes } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { communityOf, readingOf } from "#test/zidure/communities.ts";
import { partsOf } from "#ui/language/lang.ts";
import { Place } from "#ui/over/place.ts";
import { CommunityDraft, type CommunityDraftOptions } from "./community-draft.ts";

const noAnswer = "Could not reach the relay — try again.";

/** Somebody who has founded a community and writes there, on a machine without a window. */
async function writer() {
  const jpeg = sample("from-camera.jpg");
  const pictures: Partial<Pictures> = { scaled: async () => ({ bytes: jpeg, width: 2, height: 2 }) };
  const [a] = await phones(1, { registered: true, parts: { pictures: pictures as Pictures } });
  await a.app.zidure.access.acceptEchoConsent();
  const id = await communityOf(a);
  let told = "";
  a.app.listen(() => {
    if (a.app.snacks.shown) told = partsOf(a.app.snacks.shown.message).join("|");
  });
  return {
    ...{ a, id },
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
    drafts: () => a.app.zidure.communities.drafts.all.map(({ target, text, title }) => [target, title, text]),
    told: () => told,
  };
}

test("a connection that breaks at the third picture loses nothing, and two presses make one post with all media", async () => {
  const { a, drafts, id, open, told } = await writer();
  const { draft, leave } = open();
  const long = "🌊".repeat(20_000);
  draft.choose({ title: "The coast" });
  draft.write(`${long}🌊`);
  const notAPicture = async () => new TextEncoder().encode("Words");
  await draft.media.addPictures([notAPicture, ...Array(4).fill(async () => png(4, 3))]);
  const { echoApi } = a.app.zidure.access;
  const upload = echoApi.v4SealedMedia;
  let uploads = 0;
  vi.spyOn(echoApi, "v4SealedMedia").mockImplementation((...file) => {
    if (++uploads === 3) a.wire.cut();
    return upload(...file);
  });
  const failed = draft.post();
  await a.clock.skip(minutes(3));
  expect([await failed, told(), draft.canPost]).toEqual([false, noAnswer, true]);
  a.wire.mend();
  await a.clock.skip(minutes(1));
  expect(await Promise.all([draft.post(), draft.post()])).toEqual([true, false]);
  leave();
  expect(await readingOf(a, id)).toEqual([long]);
  const [post] = a.app.zidure.communities.memberships.mine.get(id)?.posts ?? [];
  expect(post?.media.length).toBe(4);
  expect(drafts()).toEqual([]);
});

test("what the lock interrupts is kept, and is there when the user writes on at the same place", async () => {
  const { a, drafts, id, open } = await writer();
  const { draft, leave } = open({ parent: "p" });
  draft.write("Half of it");
  await a.app.appLock.setAppPin("482917");
  await a.app.appLock.setAppLockEnabled(true);
  await a.app.appLock.lockNow();
  leave();
  await a.app.appLock.unlock();
  await a.clock.settle();
  expect(drafts()).toEqual([[`c:${id}`, "", "Half of it"]]);
  expect(open().draft.text).toBe("");
  const again = open({ parent: "p" });
  again.draft.write(`${again.draft.text}, and the rest`);
  again.leave();
  expect(drafts()).toEqual([[`c:${id}`, "", "Half of it, and the rest"]]);
  expect(open({ parent: "p" }).draft.text).toBe("");
});

test("whoever leaves while it is sent keeps the words until they have arrived", async () => {
  const { a, drafts, open, told } = await writer();
  const send = async (title: string) => {
    const { draft, leave } = open();
    draft.choose({ title });
    const posted = draft.post();
    await a.app.until(() => draft.status !== "");
    leave();
    const kept = drafts().length;
    await a.clock.skip(minutes(1));
    return [kept, await posted, drafts().length];
  };
  expect(await send("Arrives")).toEqual([1, true, 0]);
  a.wire.cut();
  expect([await send("Doesn't"), told()]).toEqual([[1, false, 1], noAnswer]);
});
