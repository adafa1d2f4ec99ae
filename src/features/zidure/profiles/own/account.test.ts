import { expect, test } from "vitest";
import { granted } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";

test("whoever deletes their profile and takes the same handle again begins with nothing of the old one", async () => {
  const [a, b] = await publicPhones("ana", "ben");
  const [ana, ben] = [a.app.zidure, b.app.zidure];
  const old = profileOf(a);
  granted(await ana.posting.postPublic(old.id, "Look", { form: "clip" }));
  granted(await ben.follows.attunePublic(old));
  const [card] = (await ben.feeds.wavesFeed("clip")).cards;
  granted(await ben.posting.postPublic(old.id, "Nice, @ana", { parent: card?.post.id, asVoice: true }));
  await ana.refreshes.refreshHome();
  await a.clock.settle();
  ana.notifications.opened();
  expect(ana.notifications.entries?.map(({ kind }) => kind).sort()).toEqual(["mentions", "replies"]);

  granted(await ana.profile.deleteMyEchoesProfile());
  granted(await ana.profile.createVoice("ana", "Ana again", "", "paw:0"));
  await ana.refreshes.refreshHome();
  await a.clock.settle();
  ana.notifications.opened();
  expect(ana.notifications.entries).toEqual([]);
  const { cards, voice } = await ben.profile.voiceByHandle("ana");
  expect([voice?.title, cards]).toEqual(["Ana again", []]);
  expect(await ben.followLists.followCounts(voice?.id ?? "")).toMatchObject({ followers: 0 });
});
