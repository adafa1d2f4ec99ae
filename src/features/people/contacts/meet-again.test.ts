/*
 * Follows chats through a change of account id, where the person keeps their keys but a relay
 * knows them under another id. The tests bring that about by deleting the account and beginning
 * anew, or by moving to another relay, and then have one side add the other. `idOf` is asked
 * afresh each time, as its answer changes on the way. What is compared are mostly stored texts per
 * chat, so a second chat shows as a second list.
 */
import { expect, test } from "vitest";
import { startedWith, wireToAnotherRelay } from "#test/another-relay.ts";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { groupChat, makeGroup } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

/** The relay has lost the account, and knows its keys under another id from now on. */
async function beginAnew(phone: Phone): Promise<void> {
  // The app has to find its account gone before it can begin anew, hence the time between the two
  // steps.
  await phone.app.relay.deleteAccount();
  await phone.clock.skip(minutes(2));
  await phone.app.relayAccount.beginAnew();
  await phone.clock.skip(minutes(1));
  // Stops a test right here if no new account came about, as its later checks would then prove
  // nothing.
  expect(phone.app.relayAccount.hasBegunAnew).toBe(true);
}

/** What there is of each chat with a person. */
async function chatsOf({ app }: Phone): Promise<string[][]> {
  // Everybody also has the official chat, which is no chat with a person and would add a list of
  // its own.
  const people = app.conversations.all.filter((chat) => app.contacts.isPickable(chat));
  // Read from the store and not from the open chat, so a text that is merely in memory doesn't
  // count.
  const stored = people.map(({ contact }) => app.messageStore.loadAllMessages(contact.id));
  return (await Promise.all(stored)).map((all) => all.map(({ text }) => text));
}

test("friends who are both new to a relay go on in their old chat once one has added the other, and what was stuck goes", async () => {
  const { a, b, atA } = await friends();
  await say(a, b, "before");
  // Four things that the user decides about a friend, each kept under the old id. They are asked
  // for again under the new one at the end.
  await a.app.contacts.renameContact(atA, "Bea");
  a.app.contacts.setVerified(idOf(b), true);
  await a.app.presence.sharing.setPresenceHidden(idOf(b), true);
  await a.app.originals.setPeerMayDeleteEdit(atA, false);
  await beginAnew(a);
  await beginAnew(b);
  // Both ids are out of date by now, so this text has nowhere to go until the chat gets its new
  // account.
  await a.app.outgoing.sendMessage(atA, "stuck");
  await a.clock.skip(minutes(10));
  const invite = b.app.invites.myInvite();
  if (!invite) throw new Error("no invite");
  // Just a adds b. That b's side also goes on in its old chat comes from what a sends.
  expect(await a.app.contacts.addContactFromInvite(invite)).toBeUndefined();
  await a.clock.skip(minutes(2));
  await say(b, a, "found you");
  await a.clock.skip(minutes(1));
  for (const phone of [a, b]) expect.soft(await chatsOf(phone)).toEqual([["before", "stuck", "found you"]]);
  // A second start shows that the joined chat was kept, and not just shown.
  await a.restart();
  expect(await chatsOf(a)).toEqual([["before", "stuck", "found you"]]);
  const { contacts, originals, peerKeys, presence } = a.app;
  expect(contacts.contactDisplay(chatOf(a, b).contact)).toBe(":Bea");
  expect([peerKeys.isVerified(idOf(b)), presence.sharing.presenceHidden(idOf(b))]).toEqual([true, true]);
  // Denying the friend the right to delete by an edit is held as an entry among `keepOriginals`.
  expect(originals.keepOriginals.has(idOf(b))).toBe(true);
});

// Each phone goes to the new relay, back to the old one for a last look, and to the new one again.
// Texts are written at points where the other can't be reached.
test("friends who go along to another relay lose nothing of what they wrote meanwhile, nor by a last look at the old one", {
  timeout: 60_000,
}, async () => {
  const atHome = await friends({ build: { isRelayHere: false } });
  const { atA, atB } = atHome;
  const elsewhere = await wireToAnotherRelay(atHome.a);
  let namedAt = 0;
  // Stops the phone and gives another one that goes on with its data at the given relay. The one
  // passed in is done with afterwards, so callers have to go on with the result.
  const goAlong = async (phone: Phone, wire = elsewhere) => {
    await phone.stop();
    const there = await startedWith(wire, phone, ++namedAt);
    expect(await there.app.connection.goAlong()).toBeUndefined();
    await there.clock.skip(minutes(1));
    return there;
  };
  await say(atHome.a, atHome.b, "before");
  let a = await goAlong(atHome.a);
  // b is still at the old relay and a has left it, so nobody there picks this up.
  await atHome.b.app.outgoing.sendMessage(atB, "to where nobody is");
  // The chat is looked up by its contact in the app that runs now, since `atA` belongs to the app
  // that was stopped.
  await a.app.outgoing.sendMessage(a.app.conversations.byId(atA.contact.id) ?? atA, "to who isn't there yet");
  await a.clock.skip(hours(1));
  let b = await goAlong(atHome.b);
  await b.app.contacts.addContactFromInvite(a.app.invites.myInvite() ?? expect.fail("no invite"));
  await a.clock.skip(hours(1));
  // So that nothing of either waits for the other.
  await Promise.all([a.stop(), b.stop()]);
  // The old relay's wires are used again here, so whatever was left waiting there can still come
  // in.
  a = await goAlong(a, atHome.a.wire);
  b = await goAlong(b, atHome.b.wire);
  await say(a, b, "anything left?");
  await a.clock.skip(minutes(1));
  await Promise.all([a.stop(), b.stop()]);
  a = await goAlong(a);
  b = await goAlong(b);
  for (const [phone, { contact }] of [
    [a, atA],
    [b, atB],
  ] as const) {
    const chat = phone.app.conversations.byId(contact.id) ?? expect.fail("no chat");
    await phone.app.outgoing.sendMessage(chat, `back at ${contact.id}`);
    await phone.clock.skip(minutes(1));
  }
  const all = ["before", "to where nobody is", "to who isn't there yet", "anything left?"];
  const ends = [atA, atB].map(({ contact }) => `back at ${contact.id}`);
  // Sorted, because this is about loss and doubles and not about order. One inner list means that
  // there is still one chat.
  for (const phone of [a, b])
    expect.soft((await chatsOf(phone)).map((texts) => texts.sort())).toEqual([[...all, ...ends].sort()]);
});

// b blocks the old id, and a comes back under a new one that b has never seen. The block has to be
// found by the keys.
test("a block holds for whoever comes back with the same keys", async () => {
  const { a, b } = await friends();
  await say(a, b, "before");
  const gid = await makeGroup(b, [a]);
  await b.app.blocks.setBlocked(idOf(a), true);
  await beginAnew(a);
  await a.app.contacts.addContact("", "", idOf(b));
  await say(a, b, "it's me again");
  await a.clock.skip(hours(1));
  expect(await chatsOf(b)).toEqual([["before"]]);
  // Nor may the blocked one turn up as a stranger who asks to be let in.
  expect(b.app.requests.requestIds.size).toBe(0);
  // `idOf(a)` is the new id here, which must not take the old one's seat in the group.
  expect(groupChat(b, gid).group.members).not.toContain(idOf(a));
});

test("a relay that names a friend's keys for somebody else brings them into no chat of the friend's", async () => {
  const { a, b } = await friends();
  await say(a, b, "before");
  await a.clock.skip(minutes(1));
  await say(b, a, "hello");
  const eve = await a.beside();
  await eve.register();
  // Fetched before the answers below are set, as afterwards the relay denies knowing b.
  const theirs = await a.app.relay.fetchBundle(idOf(b));
  // Eve's id now comes with b's keys, and b's own id looks gone. Equal keys alone would then make
  // eve pass for b. What is lacking is a device list that is signed with those keys and names eve.
  a.relay.test.answer(`/api/keys/${idOf(eve)}`, 200, JSON.parse(JSON.stringify(theirs)));
  a.relay.test.answer(`/api/keys/${idOf(b)}`, 404, { error: "not_found" });
  await a.app.contacts.addContactFromInvite({ accountId: idOf(eve) });
  // The empty list is the new chat with eve, which stays apart from b's.
  expect(await chatsOf(a)).toEqual([[], ["before", "hello"]]);
  expect(chatOf(a, b).contact.accountId).toBe(idOf(b));
});

// The tablet misses both new accounts, its own user's and the friend's, and has to catch up with
// the two after 168 hours.
test("a device that was off for a week comes to the same chat, and asks nobody", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  await say(a, b, "before");
  await a.clock.skip(minutes(1));
  await tablet.stop();
  await beginAnew(a);
  await beginAnew(b);
  const invite = b.app.invites.myInvite();
  if (!invite) throw new Error("no invite");
  await a.app.contacts.addContactFromInvite(invite);
  await a.clock.jump(hours(7 * 24));
  await tablet.start();
  await a.clock.skip(minutes(2));
  // The tablet may have learnt of the new account by itself, and begins anew just where it still
  // has none. Either way it must end up under the same id as a's phone.
  if (tablet.app.relayAccount.isUnknown) await tablet.app.relayAccount.beginAnew();
  await a.clock.skip(minutes(2));
  expect(idOf(tablet)).toBe(idOf(a));
  await say(a, b, "found you");
  await a.clock.skip(minutes(1));
  await say(b, a, "there you are");
  await a.clock.skip(minutes(2));
  for (const phone of [a, b, tablet])
    expect.soft(await chatsOf(phone)).toEqual([["before", "found you", "there you are"]]);
  // The open chat is compared too, since it could lack what the store already has.
  expect(chatOf(tablet, b).messages.map(({ text }) => text)).toEqual([
    "before",
    "found you",
    "there you are",
  ]);
  expect(tablet.app.requests.isRequest(idOf(b))).toBe(false);
});

test("two chats that have begun apart become one, and whoever writes in the newer one goes on there", async () => {
  const { a, b, atA } = await friends();
  await say(a, b, "before");
  await a.clock.skip(minutes(1));
  await beginAnew(b);
  b.wire.cut();
  // Without b's keys nothing tells a that the new id is an old friend, so adding it starts a
  // second chat.
  a.relay.test.answer(`/api/keys/${idOf(b)}`, 503, {});
  await a.app.contacts.addContactFromInvite({ accountId: idOf(b) });
  const { conversations, home } = a.app;
  const newer = chatOf(a, b);
  expect(newer).not.toBe(atA);
  // The newer chat is open and has a draft when the two are joined, which is when the user could
  // lose their place.
  home.openPane(newer);
  home.drafts.set(newer.contact.id, { text: "are you" });
  // Lifts the failing answer, so that the keys can be had and the old friend recognised.
  a.relay.test.answer(`/api/keys/${idOf(b)}`, 503, {}, { times: 0 });
  await a.clock.skip(minutes(1));
  await say(a, b, "found you");
  b.wire.mend();
  await a.clock.skip(minutes(5));
  expect(await chatsOf(a)).toEqual([["before", "found you"]]);
  // The older chat is the one that stays. The pane and the draft move over to it.
  expect([home.paneConversation, home.drafts.get(atA.contact.id)?.text]).toEqual([atA, "are you"]);
  expect(conversations.byAccount(idOf(b))?.messages.map(({ text }) => text)).toEqual(["before", "found you"]);
});

// The request is still open when a changes accounts. The two texts come together in one chat, but
// that chat goes on waiting for an answer.
test("a stranger who hasn't been answered isn't let in by another account", async () => {
  const [a, b] = await phones(2, { registered: true });
  await a.app.contacts.addContact("", "", idOf(b));
  await say(a, b, "hello?");
  await a.clock.skip(minutes(1));
  await beginAnew(a);
  await say(a, b, "still me");
  await a.clock.skip(minutes(1));
  expect([b.app.requests.isRequest(idOf(a)), b.app.gate.admits(idOf(a))]).toEqual([true, false]);
  expect(await chatsOf(b)).toEqual([["hello?", "still me"]]);
});
