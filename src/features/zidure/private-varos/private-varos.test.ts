/*
 * Runs whole apps against a test relay to check who gets into a private Varo, who stays out and
 * who is brought back. Each test plants the Varo on phone a, whose account is the Conductor.
 * Requests and answers travel as messages, so a test lets the clock settle or skip before it looks
 * at another phone. Holding, dropping, cutting and reordering make requests, key changes and
 * departures cross each other.
 */
import { expect, test } from "vitest";
import { EchoKey } from "#records/zidure/echo-key.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { groupChat, makeGroup, noticesAt, sayIn } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { plantVaro } from "#test/zidure/varos.ts";
import { amplified } from "./private-varos.ts";

const newest = { like: amplified, most: 9 };

const keyAt = (phone: Phone, gid: string) =>
  phone.app.zidure.privateVaros.echoKeyFor(groupChat(phone, gid)) ?? expect.fail("there is no key");

test("whoever holds the key follows, reads and answers, and nobody gets a chat of two by it", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const gid = await plantVaro(a.app, [idOf(b)]);
  await a.clock.settle();
  const key = keyAt(a, gid);
  const conductor = a.app.zidure.privateVaros;
  const guest = c.app.zidure.privateVaros;

  // Undefined only means that the request went out. The Conductor's device logs the wrong key and
  // doesn't answer, so the member list has to show the refusal.
  expect(await guest.attuneWithKey({ ...key, k: "guessed" })).toBeUndefined();
  await c.clock.settle();
  expect(groupChat(a, gid).group.members).not.toContain(idOf(c));
  await c.app.deepLinks.handleUri(EchoKey.toUri(key));
  await guest.attuneWithKey(key);
  await c.clock.settle();
  expect(await noticesAt(a, gid)).toContainEqual(expect.stringMatching(/ followed$/));
  // Each phone looks up the other's account: n = 0 has a look for c, and n = 1 has c look for a.
  // Undefined means that no chat of two has come up.
  expect([a, c].map(({ app }, n) => app.conversations.byAccount(idOf([c, a][n] ?? a)))).toEqual([
    undefined,
    undefined,
  ]);
  // c is stopped by the membership check. The Conductor is a member as well, but attuneWithKey
  // compares key.c with the user first, hence the other text below.
  expect(await guest.attuneWithKey(key)).toBe("You already follow :::sea_club.");
  expect(await conductor.attuneWithKey(key)).toBe("That is your own Varo's key.");

  await conductor.sendResonance(groupChat(a, gid), "High tide at six");
  await c.clock.settle();
  // The reply needs the wire id as c received it, since that is what a's device matches with its
  // own copy of the post.
  const [post] = (await c.app.messageStore.loadVaroPosts(`g:${gid}`, newest)).posts;
  await guest.sendResonance(groupChat(c, gid), "Thanks", { parent: post?.post.wireId ?? "" });
  await c.clock.settle();
  const there = await a.app.messageStore.loadVaroPosts(`g:${gid}`, newest);
  // Made from a secret of c's account, so a can only have it from the message itself.
  const tag = guest.echoTagFor(gid);
  expect(there.posts).toMatchObject([{ replyCount: 1, replies: [{ text: "Thanks", echoTag: tag }] }]);

  // The Conductor has answered this account before.
  const tablet = await c.another();
  await c.clock.skip(seconds(60));
  // For an account that is already a member, onEchoAttune tells the signed states again instead of
  // running letFollow.
  await tablet.app.zidure.privateVaros.attuneWithKey(key);
  await c.clock.skip(seconds(60));
  expect(groupChat(tablet, gid).group.members).toContain(idOf(c));
  // The Conductor changes it before they hear that somebody has left.
  const release = a.relay.test.hold(idOf(a));
  // What is sent to a is held, so a still lists c as a member when it changes the key in the next
  // step.
  await c.app.zidure.privateVaros.fadeEcho(groupChat(c, gid));
  expect(await a.app.groups.admin.echoRotateKey(groupChat(a, gid))).toBe(true);
  // As long as a lists c, new group messages may still be addressed to it. None of them may bring
  // the chat back after the user has left.
  await sayIn(b, gid, "Who is there?");
  await c.clock.settle();
  expect(c.app.groups.groupConvo(gid)).toBeUndefined();
  await release();
  await a.clock.settle();
  expect(groupChat(a, gid).group.members).not.toContain(idOf(c));
  // This is the key from before the change. It no longer equals group.echo.k, so the request is
  // refused silently; the current one, read from a further down, works.
  await guest.attuneWithKey(key);
  await c.clock.settle();
  expect(c.app.groups.groupConvo(gid)).toBeUndefined();
  await guest.attuneWithKey(keyAt(a, gid));
  await c.clock.settle();
  await conductor.sendResonance(groupChat(a, gid), "Low tide at noon");
  await a.app.groups.admin.groupRename(groupChat(a, gid), "Tides");
  await c.clock.skip(seconds(60));
  for (const phone of [a, c, tablet]) expect(groupChat(phone, gid).group.members).toContain(idOf(c));
});

test("a group's members follow with it, also after a cut and a restart, and whoever unfollowed stays out", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const varo = await plantVaro(a.app, [idOf(b)]);
  await a.clock.settle();
  const gid = await makeGroup(a, [b, c]);
  const cascade = () =>
    a.app.zidure.privateVaros.cascadeEcho(groupChat(a, gid), groupChat(a, varo)).then(() => a.clock.settle());
  await cascade();
  // Without consent, onEchoCascade gives a notice and remembers the group without the key, so
  // nothing is asked for yet.
  expect((await noticesAt(c, gid)).at(-1)).toMatch(
    /made this group follow :::sea_club — you have not agreed/,
  );
  await c.app.zidure.access.acceptEchoConsent();

  const release = c.relay.test.hold(idOf(a));
  await cascade();
  // The Conductor hears the request only after this restart, so the group it was made through has
  // to outlast it. The check of echo.v below shows that it did.
  await c.restart();
  await release();
  await c.clock.skip(seconds(60));
  expect(groupChat(c, varo).group.echo?.v).toBe(gid);

  expect(await c.app.zidure.privateVaros.fadeEcho(groupChat(c, varo))).toBe(true);
  await c.clock.settle();
  // The set of Varos left in this run is lost here, so the next cascade can be turned down only by
  // the stored opt-out.
  await c.restart();
  await cascade();
  expect((await noticesAt(c, gid)).at(-1)).toMatch(/you had unfollowed it, so nothing changed for you\.$/);
  expect(c.app.groups.groupConvo(varo)).toBeUndefined();
  // The Conductor and b; c has not been let in again.
  expect(groupChat(a, varo).group.members).toHaveLength(2);
});

test("a group asks again for whom the Conductor has refused, and not for whoever has unfollowed on another device", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const varo = await plantVaro(a.app, [idOf(b)]);
  await a.clock.settle();
  const gid = await makeGroup(a, [b, c]);
  const tablet = await c.another();
  await c.clock.skip(seconds(60));
  await c.app.zidure.access.acceptEchoConsent();
  const cascade = async () => {
    await a.app.zidure.privateVaros.cascadeEcho(groupChat(a, gid), groupChat(a, varo));
    await a.clock.skip(seconds(60));
  };
  const isIn = () => groupChat(a, varo).group.members.includes(idOf(c));
  const release = a.relay.test.hold(idOf(a));
  await cascade();
  // The request from c is still held and carries the old key, so it is refused once released.
  // Nobody tells c.
  await a.app.groups.admin.echoRotateKey(groupChat(a, varo));
  await release();
  await a.clock.skip(seconds(60));
  expect(isIn()).toBe(false);
  // The new cascade brings the current key. c still has the Varo among those it waits for, now
  // without a key, so it stores this one and asks again.
  await cascade();
  expect(isIn()).toBe(true);

  // The user agrees there once the other device has brought it.
  await tablet.app.zidure.access.acceptEchoConsent();
  expect(await tablet.app.zidure.privateVaros.fadeEcho(groupChat(tablet, varo))).toBe(true);
  // Gives the opt-out decided on the tablet time to reach the other device, which must then turn
  // down the cascade as well.
  await c.clock.skip(seconds(60));
  await cascade();
  for (const phone of [c, tablet])
    expect((await noticesAt(phone, gid)).at(-1)).toMatch(/you had unfollowed it, so nothing changed for you/);
  expect(isIn()).toBe(false);
});

test("a device that was off doesn't follow with a group what the user has left meanwhile", async () => {
  const { a, b } = await friends();
  const varo = await plantVaro(a.app);
  const gid = await makeGroup(a, [b]);
  const tablet = await b.another();
  await b.clock.skip(minutes(2));
  for (const { app } of [b, tablet]) await app.zidure.access.acceptEchoConsent();
  tablet.wire.cut();
  await a.app.zidure.privateVaros.cascadeEcho(groupChat(a, gid), groupChat(a, varo));
  await a.clock.skip(seconds(60));
  // These pile up behind the cascade while the tablet is cut off. When it returns, #askForAll
  // waits until it has caught up and checks the opt-out again before it asks.
  for (let n = 0; n < 30; n++) await sayIn(a, gid, `Wave ${n}`);
  expect(await b.app.zidure.privateVaros.fadeEcho(groupChat(b, varo))).toBe(true);
  await b.clock.skip(seconds(60));
  tablet.wire.mend();
  await b.clock.skip(minutes(2));
  // The tablet has not asked on the user's behalf, so only the Conductor is left.
  expect(groupChat(a, varo).group.members).toEqual([idOf(a)]);
  expect(b.app.groups.groupConvo(varo)).toBeUndefined();
});

test("a request that is heard late brings nobody back whom the Conductor has removed since", async () => {
  const [a, b] = await phones(2, { registered: true });
  const gid = await plantVaro(a.app);
  const key = keyAt(a, gid);
  const tablet = await b.another();
  await b.clock.skip(seconds(60));
  const followers = () => groupChat(a, gid).group.members.filter((member) => member !== idOf(a));
  a.relay.test.drop(idOf(a));
  await tablet.app.zidure.privateVaros.attuneWithKey(key);
  // Both devices ask for the same account. One request lets it in, and the other is left to be
  // heard after the removal.
  await b.app.zidure.privateVaros.attuneWithKey(key);
  await b.clock.skip(seconds(60));
  expect(followers()).toEqual([idOf(b)]);
  expect(await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(b))).toBe(true);
  await a.clock.skip(seconds(60));

  a.relay.test.close(idOf(a));
  await a.clock.skip(seconds(60));
  // The late request was relayed before the removal, so onEchoAttune finds a later step that
  // undoes letFollow and rejects it.
  expect(followers()).toEqual([]);
  // Whoever asks anew still has the key.
  await b.app.zidure.privateVaros.attuneWithKey(key);
  // This request is newer than the removal, which therefore no longer counts against it.
  await b.clock.skip(seconds(60));
  expect(followers()).toEqual([idOf(b)]);
});

test("a new device of a Conductor has their Varo, and both end with two followers that they hear in different order", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const gid = await plantVaro(a.app, [idOf(b)]);
  await a.clock.settle();
  const second = await a.another();
  await second.clock.skip(seconds(60));
  expect(second.app.groups.groupOf(gid)?.members).toHaveLength(2);
  const key = keyAt(a, gid);
  a.wire.cut();
  // With a cut off, only the second device can let c in. It is then cut off itself before d asks,
  // so the two devices learn of the followers in different order.
  await c.app.zidure.privateVaros.attuneWithKey(key);
  await c.clock.settle();
  second.wire.cut();
  a.wire.mend();
  a.relay.test.reorder(idOf(a));
  await d.app.zidure.privateVaros.attuneWithKey(key);
  await a.clock.skip(seconds(60));
  second.wire.mend();
  await a.clock.skip(seconds(120));
  // Sorted on both sides, because the devices have to agree on who is in, not on the order.
  const everybody = [a, b, c, d].map(idOf).sort();
  for (const phone of [a, second, b, c, d])
    expect(groupChat(phone, gid).group.members.toSorted()).toEqual(everybody);
});
