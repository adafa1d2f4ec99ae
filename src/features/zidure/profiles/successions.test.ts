import { expect, test } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { echoPseudonymPair, voiceKeyPair } from "#crypto/zidure/zidure-keys.ts";
import { hours, minutes } from "#test/clock.ts";
import { profileOf, publicPhones } from "#test/public-phones.ts";
import { echoSuccessionTimes } from "./successions.ts";

test("times lie between a minute and a week from now, and differ", () => {
  const times = echoSuccessionTimes(1000, 5);
  expect(Math.min(...times)).toBeGreaterThanOrEqual(5 + minutes(1));
  expect(Math.max(...times)).toBeLessThan(5 + hours(7 * 24));
  expect(new Set(times).size).toBeGreaterThan(990);
});

test("with new words, somebody keeps their handle, and stays muted where they were", async () => {
  const [a, b] = await publicPhones("ana", "bob");
  const [ana, bob, home, his] = [a.app.zidure, b.app.zidure, profileOf(a), profileOf(b)];
  const { store, shelf } = a.relay.zidure;
  await ana.posting.postPublic(home.id, "Hello");
  await bob.follows.attunePublic(home);
  await bob.posting.postPublic(home.id, "Hi", { parent: ana.posts.of(home.id)[0]?.id });
  await ana.moderation.moderatePublic(home.id, "mute", { target: bob.keys.in(home.id)?.pub ?? "" });

  const next = VelmuraIdentity.generate();
  await bob.successions.queueEchoSuccessions(b.app.identity as VelmuraIdentity, next);
  expect(bob.profile.voiceMove?.id).toBe(his.id);
  const queued = async () => JSON.parse((await b.app.secureStore.echoSuccessions.read()) ?? "[]");
  expect(await queued()).toMatchObject([{ echo: his.id }, { echo: home.id }]);
  // Nothing is due yet.
  await bob.successions.sendEchoSuccessions();
  expect(await queued()).toHaveLength(2);

  await b.clock.jump(hours(7 * 24));
  await b.app.until(() => b.app.relayChannel?.joined === true);
  await bob.successions.sendEchoSuccessions();
  await b.clock.settle();
  expect(await queued()).toEqual([]);
  const mark = b64u(echoPseudonymPair(next.echoKey(), home.id).pub);
  expect(shelf.member(home.id, mark)).toMatchObject({ muted: 1, posts: 1 });
  await b.clock.jump(hours(73));
  await ana.profile.voiceByHandle("bob");
  expect(store.get("SELECT conductor FROM echoes WHERE handle = 'bob'")).toEqual({
    conductor: b64u(voiceKeyPair(next.echoKey()).pub),
  });
});
