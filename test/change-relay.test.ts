/*
 * Moves a circle of phones from one relay to another and checks what survives: ids, chats, group
 * texts, linked computers and a work account. Both tests begin with the same family, restart its
 * phones against a second relay and let them go along, then send texts there and compare what is
 * stored on both sides. In the first the new relay has the old one's folder, in the second it
 * begins empty and people must meet again by invite. A moved phone is a new object, so the steps
 * after a move use what the move returned.
 */
import { expect, test } from "vitest";
import { unknownThere } from "#features/security/relay-account/relay-account.ts";
import { startedWith, wireToAnotherRelay } from "./another-relay.ts";
import { hours, minutes, seconds } from "./clock.ts";
import { say, storedAt } from "./friends.ts";
import { groupChat, makeGroup } from "./groups.ts";
import { idOf } from "./letters.ts";
import { linkedTo, scan } from "./linked.ts";
import { type Phone, phones } from "./phone.ts";

const textsAt = async (...at: Parameters<typeof storedAt>) => (await storedAt(...at)).map(({ text }) => text);
const textsIn = (phone: Phone, gid: string) => groupChat(phone, gid).messages.map(({ text }) => text);

/** Four people who all know each other and have a group. Bea has a second computer, and Cem a work account too. */
async function family() {
  const [ada, bea, cem, dan] = await phones(4, { registered: true, build: { isRelayHere: false } });
  const all = [ada, bea, cem, dan];
  // Contacts are added from both sides, so four people make twelve calls.
  for (const one of all)
    for (const other of all) if (one !== other) await one.app.contacts.addContact("", "", idOf(other));
  const gid = await makeGroup(ada, [bea, cem, dan]);
  const linked = await linkedTo(bea);
  await say(ada, bea, "before");
  await ada.clock.skip(minutes(1));
  await cem.app.accounts.startOrgAccount((slot) => ({ slot, mode: "create", name: "Acme", sector: "media" }));
  await cem.register();
  // Read while the work account is in use, because the switch below leaves it, and the tests need
  // this slot to return to it.
  const work = cem.app.slot;
  await cem.clock.settle();
  expect(cem.app.orgs.isWorkAccount).toBe(true);
  await cem.app.accounts.switchToAccount("");
  await cem.clock.skip(minutes(1));
  return { ada, bea, cem, dan, gid, linked, work };
}

test("with the old relay's folder at a new address, everybody comes along and nothing else changes", {
  timeout: 300_000,
}, async () => {
  const { ada, bea, cem, dan, gid, linked, work } = await family();
  const ids = [ada, bea, cem, dan, linked].map(idOf);
  await dan.stop();
  // Dan has stopped, so his id comes from the list, where he is at index 3. The text has to be
  // sent before the folder is taken along, as he is to find it at the new relay.
  await say(ada, { app: { relayAccountId: ids[3] } } as Phone, "for Dan");
  const elsewhere = await wireToAnotherRelay(ada, { withFolder: true });
  // From here the old relay answers none of them, so whatever still arrives must have come through
  // the new one.
  for (const { wire } of [ada, bea, cem, dan, linked]) wire.refuse();
  const move = async (phone: Phone) => {
    // Dan was stopped before the text for him was written.
    if (phone !== dan) await phone.stop();
    const there = await startedWith(elsewhere, phone, 1);
    expect(there.app.relayAccount.mayGoAlong).toBe(true);
    expect(await there.app.connection.goAlong()).toBeUndefined();
    await there.clock.skip(seconds(30));
    return there;
  };
  const a = await move(ada);
  const b = await move(bea);
  const c = await move(cem);
  const l = await move(linked);
  await a.app.outgoing.sendMessage(groupChat(a, gid), "to all");
  await say(b, a, "after");
  // Dan follows 120 hours after the others, and must still get the group's text from before that.
  await a.clock.jump(hours(24 * 5));
  const d = await move(dan);
  expect([a, b, c, d, l].map(idOf)).toEqual(ids);
  await say(d, a, "here I am");
  await d.clock.skip(minutes(2));
  for (const phone of [b, c, d, l]) expect.soft(textsIn(phone, gid)).toContain("to all");
  expect([await textsAt(d, a), await textsAt(a, b), await textsAt(l, a)]).toEqual([
    ["for Dan", "here I am"],
    ["before", "after"],
    ["before", "after"],
  ]);
  // The work account goes along by itself: Cem's move above was made with his other account, and
  // here mayGoAlong is true once more.
  await c.app.accounts.switchToAccount(work);
  await c.clock.skip(minutes(1));
  expect(c.app.relayAccount.mayGoAlong).toBe(true);
  expect(await c.app.connection.goAlong()).toBeUndefined();
  await c.clock.skip(minutes(1));
  expect(await c.app.orgs.directory.refresh()).toBeUndefined();
  expect(c.app.orgs.ending.dueAt).toBeUndefined();
});

test("with an empty folder, all go on in their old chats, and nobody loses a computer or a text", {
  timeout: 300_000,
}, async () => {
  const { ada, bea, cem, dan, gid, linked, work } = await family();
  // Taken before anybody moves, since Dan's old chats and the new group still refer to people by
  // these ids.
  const old = { ada: idOf(ada), dan: idOf(dan) };
  await dan.stop();
  const elsewhere = await wireToAnotherRelay(ada);
  // The last number counts a phone's starts at another relay: Ada's are 1, then 2 back at the old
  // one, then 3.
  const start = async (phone: Phone, at = elsewhere, named = 1) => {
    await phone.stop();
    return startedWith(at, phone, named);
  };
  const move = async (phone: Phone, at = elsewhere, named = 1) => {
    const there = await start(phone, at, named);
    expect(await there.app.connection.goAlong()).toBeUndefined();
    await there.clock.skip(seconds(30));
    return there;
  };
  // One side adding the other is enough; the invited one can write back, as Bea does to Ada below.
  const meet = async (one: Phone, other: Phone) => {
    const invite = other.app.invites.myInvite() ?? expect.fail("no invite");
    expect(await one.app.contacts.addContactFromInvite(invite)).toBeUndefined();
    await one.clock.skip(minutes(1));
  };
  const a = await move(ada);
  const b = await move(bea);
  const c = await move(cem);
  // Started without going along, because a linked computer is refused with unknownThere here. It
  // is linked anew instead: it begins, Bea's moved phone scans, and then its poll succeeds.
  const l = await start(linked);
  expect(await l.app.connection.goAlong()).toBe(unknownThere);
  const { newDevice } = l.app.linking;
  expect(await scan(b, await newDevice.beginDeviceLink({ along: true }))).toBeUndefined();
  expect(await newDevice.pollDeviceLink()).toBe(true);
  for (const [one, other] of [
    [a, b],
    [a, c],
    [b, c],
  ] as const)
    await meet(one, other);
  expect(a.app.groups.sending.refusalFor(groupChat(a, gid).group)).toContain("relay that you used before");
  // The page "New group" offers him too, though he isn't here yet.
  const toCome = { app: { relayAccountId: old.dan, groups: a.app.groups } } as Phone;
  // Dan is put in under his old id while he is still at the old relay. Once he has come, the group
  // must still count four members, not five.
  const anew = await makeGroup(a, [b, c, toCome], "Anew");
  await a.app.outgoing.sendMessage(groupChat(a, anew), "to all");
  await say(b, a, "after");
  await a.clock.skip(minutes(2));
  for (const phone of [b, c, l]) expect.soft(textsIn(phone, anew)).toContain("to all");
  for (const [one, other] of [
    [a, b],
    [b, a],
    [l, a],
  ] as const)
    expect.soft(await textsAt(one, other)).toEqual(["before", "after"]);

  // He was away for a month, and writes before he has heard of the change.
  await dan.clock.jump(hours(24 * 30));
  await dan.start();
  const toAda = dan.app.conversations.all.find(({ contact }) => contact.accountId === old.ada);
  // Without this chat nothing would be sent, and the comparison after his move would fail for want
  // of "to where nobody is".
  if (toAda) await dan.app.outgoing.sendMessage(toAda, "to where nobody is");
  await dan.app.outgoing.sendMessage(groupChat(dan, gid), "to all who have left");
  await dan.clock.skip(minutes(5));
  const d = await move(dan);
  // The text that he wrote to Ada's old id must reach her after they meet, ahead of "welcome" and
  // in the same chat on both sides.
  await meet(d, a);
  await say(a, d, "welcome");
  await d.clock.skip(minutes(5));
  for (const [one, other] of [
    [a, d],
    [d, a],
  ] as const)
    expect.soft(await textsAt(one, other)).toEqual(["to where nobody is", "welcome"]);
  await a.app.outgoing.sendMessage(groupChat(a, anew), "to Dan too");
  await a.clock.skip(minutes(2));
  // Soft, so that one phone without the text doesn't hide how the others fared.
  for (const phone of [b, c, d, l]) expect.soft(textsIn(phone, anew)).toContain("to Dan too");
  for (const phone of [a, b, d]) expect.soft(groupChat(phone, anew).group.members).toHaveLength(4);

  // One last look at the old relay.
  const atOld = await move(a, ada.wire, 2);
  await atOld.clock.skip(minutes(5));
  expect.soft(textsIn(atOld, gid)).toContain("to all who have left");
  const back = await move(atOld, elsewhere, 3);
  await say(back, d, "back again");
  await d.clock.skip(seconds(1));
  await say(d, back, "good");
  await d.clock.skip(minutes(5));
  for (const [one, other] of [
    [back, d],
    [d, back],
  ] as const)
    expect.soft(await textsAt(one, other)).toEqual(["to where nobody is", "welcome", "back again", "good"]);
  // A second chat for somebody, made on the way there and back, would raise this number.
  expect(back.app.conversations.all.filter(({ contact }) => contact.accountId)).toHaveLength(4);

  await c.app.accounts.switchToAccount(work);
  await c.clock.skip(minutes(1));
  // Unlike with the old folder, the work account isn't taken along to an empty relay; its
  // directory must still refresh without an error afterwards.
  expect(await c.app.connection.goAlong()).toContain("stays where it is");
  await c.clock.skip(minutes(1));
  expect(await c.app.orgs.directory.refresh()).toBeUndefined();
});
