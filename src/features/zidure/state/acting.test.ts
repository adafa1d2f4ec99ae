import { expect, test } from "vitest";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";
import { addresses } from "../service/echo-api.ts";

test("no connection and no token is shared by an @handle and a mark of the same person", async () => {
  const [a, b] = await publicPhones("ana", "bea");
  const mine = profileOf(a);
  const theirs = profileOf(b);
  const { feeds, flashes, follows, inbox, keys, likes, pictures, posting, posts, profile, refreshes } =
    a.app.zidure;
  await b.app.zidure.posting.postPublic(theirs.id, "Hello");
  // Starts the record afresh, so that only what follows is compared.
  a.wire.heard = new Map();

  expect(await follows.attunePublic(theirs)).toBeUndefined();
  const [hello] = posts.of(theirs.id);
  await inbox.fetchVoiceRequests({ force: true });
  expect(await posting.postPublic(mine.id, "Mine")).toBeUndefined();
  for (const asVoice of [false, true])
    expect(await posting.postPublic(theirs.id, "Hi", { asVoice, parent: hello?.id })).toBeUndefined();
  if (hello) await likes.amplifyPublic(theirs.id, hello);
  await feeds.wavesFeed("clip");
  expect(await refreshes.refreshHome()).toBeUndefined();
  await flashes.reloadFlashes();
  // Nobody else looks at @ana all day.
  await profile.voiceByHandle("ana");
  await pictures.fetch(addresses.avatar(mine.id, "1"));
  await a.clock.settle();

  const connections = [...a.wire.heard.values()].filter((sent) => sent.includes(" /api/echo/"));
  const byVoice = (sent: string) =>
    sent.includes(`"pn":"${keys.voice?.pub}"`) || sent.includes(`/api/echo/${mine.id}/inbox`);
  const byMark = (sent: string) => sent.includes(`"pn":"${keys.in(theirs.id)?.pub}"`);
  const voices = connections.filter(byVoice);
  const marks = connections.filter(byMark);
  // Without this, two empty groups would pass all the comparisons below.
  expect([voices.length > 0, marks.length > 0]).toEqual([true, true]);
  expect(voices.filter((sent) => marks.includes(sent))).toEqual([]);
  expect(marks.filter((sent) => sent.includes(mine.id) || sent.includes("/voice/ana"))).toEqual([]);
  // Separate connections aren't enough: the same token sent over both would still link them.
  const tokensIn = (sent: readonly string[]) =>
    new Set([...sent.join("\n").matchAll(/x-velmura-attune: (\S+)/g)].map(([, token]) => token));
  expect([...tokensIn(voices)].filter((token) => tokensIn(marks).has(token))).toEqual([]);
});
