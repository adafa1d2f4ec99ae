/*
 * Plays strangers, friends and the user on simulated phones, and checks what a group does before
 * the user has let it in and what changes afterwards. The helpers act through the same app objects
 * as the screens, then let the clock settle so that letters have been handled before anything is
 * expected. Several tests first expect silence and then let the user accept, add somebody or
 * write, so that the silence can't come from a broken setup. Others leave a group and try to bring
 * the user back into it. Each test makes its own phones and shares no state with the others.
 */
import { expect, test } from "vitest";
import { isMember } from "#records/group.ts";
import { groupEngineOf } from "#test/calls/group-calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { say } from "#test/friends.ts";
import { groupAt, stateBody } from "#test/group-states.ts";
import { groupChat, makeGroup, noticesAt, sayIn, sendBody, writtenAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { filesAt, noise } from "#test/media.ts";
import { type Phone, phones } from "#test/phone.ts";
import { plantVaro } from "#test/zidure/varos.ts";

/**
 * The id is an empty string when no chat came of it, so a failed creation shows only in the steps
 * that use the id.
 */
async function add(by: Phone, name: string, ...others: Phone[]): Promise<string> {
  const chat = await by.app.groups.admin.createGroup(name, others.map(idOf));
  await by.clock.settle();
  return chat?.group?.id ?? "";
}

async function post(from: Phone, gid: string): Promise<void> {
  await from.app.media.sending.sendFile(groupChat(from, gid), noise(99), "application/pdf", "a.pdf");
  await from.clock.settle();
}

async function ring(caller: Phone, gid: string): Promise<void> {
  await groupEngineOf(caller).start(gid, true);
  await caller.clock.settle();
}

/** Gives a function that tells how many envelopes have gone to this account since. */
function watchSentTo(one: Phone): () => number {
  // Remembers how long the relay's list is now and counts only entries behind that point. The list
  // is read anew at each call, so one watcher can be asked several times.
  const { received } = one.relay.test;
  const from = received.length;
  const account = idOf(one);
  return () => received.slice(from).filter(({ to }) => to.includes(account)).length;
}

test("a stranger learns nothing by a group that they make for a call with the user, which no list shows", async () => {
  const [stranger, b] = await phones(2, { registered: true });
  const sent = watchSentTo(stranger);
  const id = (await stranger.app.calls.people.createCallOnly([idOf(b)]))?.group?.id ?? "";
  // Ten letters name the group, with e running from 0 to 9, so that a single unlucky value can't
  // be why nothing is answered.
  for (let e = 0; e < 10; e++) await sendBody(stranger, b, { grp: { id, e } });
  // As the Conductor of what the group is to follow, they would hear from each member's device.
  await b.app.zidure.access.acceptEchoConsent();
  const call = groupChat(stranger, id);
  const varo = groupChat(stranger, await plantVaro(stranger.app));
  await stranger.app.zidure.privateVaros.cascadeEcho(call, varo);
  // When the store opens again, GroupWelcome looks back over all groups. The restart makes sure
  // that this pass doesn't welcome the stranger's group either.
  await b.restart();
  await b.clock.skip(minutes(1));
  expect(sent()).toBe(0);

  // The counterpart to the zero above: once the request is accepted, the same setup does make the
  // user a member of what the group follows.
  b.app.requests.acceptRequest(groupChat(b, id));
  await b.clock.skip(minutes(1));
  expect(varo.group.members).toContain(idOf(b));
});

test("whoever has made a stranger's group learns nothing of the user before they write there, and then all", async () => {
  const [stranger, b] = await phones(2, { registered: true });
  // Only the stranger adds the user here. The user never adds the stranger, so the gate has no
  // contact to go by.
  await stranger.app.contacts.addContact("", "", idOf(b));
  await say(stranger, b, "Hello?");
  const sent = watchSentTo(stranger);
  b.screen.allowed = true;
  const gid = await add(stranger, "Mum", b);
  const text = await sayIn(stranger, gid, "It's me");
  expect(b.screen.texts).toEqual(["::Mum: New message"]);
  b.app.readMarks.markRead(groupChat(b, gid));
  b.app.typing.sendTyping(groupChat(b, gid), true);
  const computer = await b.another();
  await b.clock.skip(minutes(1));
  // Both devices are off while the group is renamed and written to, so these changes reach them on
  // starting, another path on which an answer could slip out.
  for (const device of [b, computer]) await device.stop();
  await stranger.app.groups.admin.groupRename(groupChat(stranger, gid), "Mother");
  await sayIn(stranger, gid, "Answer me!");
  for (const device of [b, computer]) await device.start();
  await b.clock.skip(minutes(1));
  b.app.readMarks.markRead(groupChat(b, gid));
  await b.clock.skip(minutes(1));
  // The text still stands at "sent": neither a delivery nor a read receipt has come back, although
  // the user marked the chat as read twice.
  expect([sent(), text.status]).toEqual([0, "sent"]);

  // Written on the second device, while the read mark below is set on the first, so the welcome
  // has to pass between them.
  await sayIn(computer, gid, "Who are you?");
  b.app.readMarks.markRead(groupChat(b, gid));
  await b.clock.skip(minutes(1));
  // Only the stranger's own messages give a status, and the set folds equal ones together. A
  // single "read" therefore means that every one of them was read, the early ones too.
  const statuses = groupChat(stranger, gid).messages.flatMap(({ mine, status }) => (mine ? status : []));
  expect([groupChat(b, gid).group.name, new Set(statuses)]).toEqual(["Mother", new Set(["read"])]);
});

test("what the user does in a stranger's group on one device makes it welcome on all", async () => {
  const [stranger, b] = await phones(2, { registered: true });
  const tablet = await b.another();
  const voted = await add(stranger, "A", b);
  const timed = await add(stranger, "B", b);
  const renamed = await add(stranger, "C", b);
  // The user is made an admin in the two groups whose settings the tablet is to change. Voting in
  // the third needs no such step.
  for (const gid of [timed, renamed])
    await stranger.app.groups.admin.groupPromote(groupChat(stranger, gid), idOf(b));
  await stranger.app.cards.polls.createGroupPoll(groupChat(stranger, voted), "When?", ["Sat", "Sun"]);
  await b.clock.settle();
  const [poll] = await writtenAt(tablet, voted);
  if (poll) await tablet.app.cards.polls.votePoll(groupChat(tablet, voted), poll, 0);
  await tablet.app.disappearing.setDisappearing(groupChat(tablet, timed), 3600);
  await tablet.app.groups.admin.groupRename(groupChat(tablet, renamed), "D");
  await b.clock.settle();
  // Asked on the first device, although the tablet did all three things.
  const welcome = [voted, timed, renamed].map((gid) => b.app.groups.isWelcome(groupChat(b, gid).group));
  expect(welcome).toEqual([true, true, true]);
});

// The gate is asked about a group's maker whenever welcome is judged, so adding that person later
// is enough. Admitting the group then drains the media held back until now.
test("the files of a group come as soon as the user adds whoever has put them there", async () => {
  const [stranger, b] = await phones(2, { registered: true });
  await post(stranger, await add(stranger, "Mum", b));
  expect(await filesAt(b)).toEqual([]);
  await b.app.contacts.addContact("", "", idOf(stranger));
  await b.clock.settle();
  expect(await filesAt(b)).toHaveLength(1);
});

test("nobody in a stranger's group hears that the user has left it, nor brings them back", async () => {
  const [stranger, second, b] = await phones(3, { registered: true });
  const gid = await add(stranger, "Mum", second, b);
  // With two admins, both can try below to remove the user and add them again.
  await stranger.app.groups.admin.groupPromote(groupChat(stranger, gid), idOf(second));
  await stranger.clock.settle();
  b.screen.allowed = true;
  // Counts log lines with "fanout" on the user's phone. The count is taken before leaving, so that
  // the difference covers the leaving itself and all that follows.
  const said = () => b.log.filter((line) => line.includes("fanout")).length;
  const before = said();
  await b.app.groups.admin.groupLeave(groupChat(b, gid));
  await b.app.conversations.deleteConversation(groupChat(b, gid));
  for (const one of [stranger, second]) {
    const { admin } = one.app.groups;
    await sayIn(one, gid, "Where are you?");
    await admin.groupRemoveMember(groupChat(one, gid), idOf(b));
    await one.clock.skip(seconds(30));
    await admin.groupAddMembers(groupChat(one, gid), [idOf(b)]);
    await sayIn(one, gid, "There you are");
    await one.clock.skip(seconds(30));
  }
  // Nothing was sent out, no chat came back after its deletion, and no notice was shown.
  expect([said() - before, b.app.groups.groupConvo(gid), b.screen.texts]).toEqual([0, undefined, []]);
});

test("a stranger's group neither fills the disk nor rings before the user has written there", async () => {
  const [stranger, b] = await phones(2, { registered: true });
  const tablet = await b.another();
  b.screen.allowed = true;
  const gid = await add(stranger, "Mum", b);
  // The string has two characters, so the loop runs twice and posts two files.
  for (const _ of "12") await post(stranger, gid);
  await ring(stranger, gid);
  await b.restart();
  expect([await filesAt(b), b.screen.all.filter(({ body }) => /Incoming/.test(body))]).toEqual([[], []]);
  // The call still leaves a line in the chat, though it neither rang nor entered the call log.
  expect((await noticesAt(b, gid)).at(-1)).toMatch(/ started a video call$/);
  expect(b.app.calls.log.entries).toEqual([]);

  // Asking for one file by hand fetches that one alone and doesn't welcome the group: the other
  // file stays away until the user writes.
  const [first] = groupChat(b, gid).messages.filter(({ blobId }) => blobId);
  if (first) await b.app.media.downloads.ensureMediaLocal(groupChat(b, gid), first);
  expect(await filesAt(b)).toHaveLength(1);

  // Ends the first call, so that the next ring is a new call made after the welcome.
  await groupEngineOf(stranger).leave();
  await sayIn(tablet, gid, "Who are you?");
  expect(await filesAt(b)).toHaveLength(2);
  await ring(stranger, gid);
  expect(b.screen.texts).toContain("::Mum: Incoming video call");
  await b.clock.skip(seconds(50));
});

test("strangers can't take the user back into a group that they have left, and friends can", async () => {
  const [stranger, friend, b] = await phones(3, { registered: true });
  await b.app.contacts.addContact("", "", idOf(friend));
  const gid = await add(stranger, "Mum", friend, b);
  const [atStranger, atFriend] = [stranger, friend].map((phone) => groupChat(phone, gid));
  // Taking items out of a mapped array may give undefined for the types; this narrows both chats
  // for the rest of the test.
  if (!atStranger || !atFriend) throw new Error("no group");
  await stranger.app.groups.admin.groupPromote(atStranger, idOf(friend));
  await stranger.clock.settle();
  const isBack = () => isMember(b.app.groups.groupOf(gid), idOf(b));

  // True if the stranger holds a handle of the user or no longer sees them among the members,
  // either of which would give away that they had left.
  const heard = () => stranger.app.handles.peerHandles.has(idOf(b)) || !isMember(atStranger.group, idOf(b));
  await b.app.groups.admin.groupLeave(groupChat(b, gid));
  await b.clock.settle();
  // The stranger noticed nothing, while the friend's copy of the group has already dropped the
  // user.
  expect([heard(), groupAt(friend, gid).members.includes(idOf(b))]).toEqual([false, false]);
  await stranger.app.groups.admin.groupAddMembers(atStranger, [idOf(b)]);
  await sayIn(stranger, gid, "Stay!");
  expect([isBack(), await writtenAt(b, gid)]).toEqual([false, []]);

  // Deleting the chat and restarting leaves only what was stored to tell that the user had left.
  await b.app.conversations.deleteConversation(groupChat(b, gid));
  await b.restart();
  await sayIn(stranger, gid, "Stay!!");
  await stranger.app.groups.admin.groupRename(atStranger, "Mother");
  await stranger.clock.settle();
  expect(b.app.groups.groupConvo(gid)).toBeUndefined();

  // The stranger's list still holds the user, so they are removed there before the friend adds
  // them again.
  await stranger.app.groups.admin.groupRemoveMember(atStranger, idOf(b));
  await stranger.clock.settle();
  await friend.app.groups.admin.groupAddMembers(atFriend, [idOf(b)]);
  await friend.clock.settle();
  // The change is now the friend's, whom the gate admits, so groupChanged welcomes the group
  // although a stranger made it.
  expect([isBack(), b.app.groups.isWelcome(groupChat(b, gid).group)]).toEqual([true, true]);
});

test("whoever has left a group tells nobody of it but those who were in it with them", async () => {
  const [a, c, stranger, other] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [c]);
  const group = groupAt(c, gid);
  await c.app.groups.admin.groupLeave(groupChat(c, gid));
  await c.clock.settle();
  // The true group with a higher epoch and a member list that swaps its maker for two people who
  // were never in it. An answer sent by this list would reach them.
  const forged = { ...group, epoch: 9, members: [stranger, other, c].map(idOf), admins: [idOf(stranger)] };
  const { received } = c.relay.test;
  const from = received.length;
  await sendBody(stranger, c, stateBody(stranger, forged, "rename"));
  await sendBody(stranger, c, { grp: { id: gid, e: 9 } });
  const told = new Set(received.slice(from).flatMap(({ to }) => to));
  // The two letters sent to the leaver are in the list themselves, which is why their own account
  // is expected and nobody else's.
  expect(told).toEqual(new Set([idOf(c)]));
});
