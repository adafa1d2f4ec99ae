/*
 * Takes two users, a and b, through one story: a posts, b finds, follows and answers, and a is
 * told of it. The steps build on each other, so their order matters. At the end the recorded
 * requests are searched for what would tie them to an account, and both phones restart to show
 * what they have kept.
 */
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";

test("a handle is taken, found, followed and answered, its owner hears of it, and the service not who they are", async () => {
  const [a, b] = await publicPhones("ana", "");
  // Set before the first post, so that the requests read further down are among those recorded.
  for (const { wire } of [a, b]) wire.heard = new Map();
  a.screen.allowed = true;
  const ana = a.app.zidure;
  const ben = b.app.zidure;
  const home = profileOf(a).id;
  expect(await ana.posting.postPublic(home, "Hello #sea", { form: "clip" })).toBeUndefined();

  // Handle, tag and word are each asked for in another case than they were written, and must be
  // found all the same.
  const { voice, cards } = await ben.profile.voiceByHandle("Ana");
  expect(cards.map(({ post }) => post.body)).toEqual(["Hello #sea"]);
  expect((await ben.feeds.frequencyPage("#Sea")).cards).toHaveLength(1);
  expect((await ben.feeds.wavesSearch("hello")).cards).toHaveLength(1);
  expect(voice && (await ben.follows.attunePublic(voice))).toBeUndefined();
  const [hello] = ben.posts.of(home);
  expect(await ben.posting.postPublic(home, "Hi @ana", { parent: hello?.id })).toBeUndefined();
  await b.clock.settle();

  await ana.refreshes.refreshAttunedPublic({ force: true });
  await a.clock.skip(minutes(1));
  expect(ana.activity.repliesToMe()).toMatchObject([{ reply: { body: "Hi @ana" } }]);
  expect(ana.inbox.voiceMentions).toMatchObject([{ card: { post: { body: "Hi @ana" } } }]);
  expect(ana.activity.bellDot).toBe(true);
  // The answer is both a reply and a mention, yet exactly one notice may appear.
  expect(a.screen.texts).toEqual([expect.stringMatching(/^@ana: .{4} replied to your post$/)]);
  a.screen.tap();
  await a.clock.settle();
  expect(a.app.navigation.takeNavToEcho()).toBe(home);
  expect(await ana.followLists.followCounts(home)).toMatchObject({ followers: 1 });

  // Finds the token sent with a call of this name. `[^]*?` also crosses line breaks and takes as
  // little as it can, so it stops at the nearest such header after the request line.
  const tokenOf = (call: string) => {
    const request = `POST /api/echo/${home}/${call} [^]*?x-velmura-attune: (\\S+)`;
    const heard = [...(b.wire.heard?.values() ?? [])].join("\n");
    return new RegExp(request).exec(heard)?.[1] ?? expect.fail(`nothing was sent to ${call}`);
  };
  // The follow may come with a handle one day, and the reply is their mark's.
  expect(tokenOf("follow")).not.toBe(tokenOf("posts"));
  for (const { app, wire } of [a, b]) {
    // Whatever else goes over the same connection would give them away as well.
    const asked = [...(wire.heard?.values() ?? [])].filter((sent) => sent.includes(" /api/echo/")).join("\n");
    // Shows that there is something to search; in an empty text the secrets would be missing
    // anyway.
    expect(asked).toContain("x-velmura-attune");
    for (const secret of [app.relayAccountId, await app.secureStore.token.read()])
      expect(asked).not.toContain(secret ?? expect.fail("there is no account"));
  }

  await a.restart();
  expect(a.app.zidure.profile.myVoice?.handle).toBe("ana");
  await b.restart();
  expect([...b.app.zidure.follows.attuned.keys()]).toEqual([home]);
});
