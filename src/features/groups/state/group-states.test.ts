/*
 * Runs several phones with the whole app against a test relay and a clock that the tests move, and
 * compares what each phone ends up knowing of a group: its members, epoch, notices, texts and
 * photo. A test typically makes a group, takes away a wire, a disk, a device or a stretch of time,
 * has something change meanwhile, and then looks at the others. The waits on the clock are part of
 * the steps, since they give what was sent the time to arrive. A new group has epoch 1 and each
 * change that counts adds one, so the epoch shows whether a change was taken or refused.
 * `backWithWords` serves the two tests in which an account returns on a new device.
 */
import { rename } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { befriendAll } from "#test/calls/group-calls.ts";
import { days, hours, minutes, seconds } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { say } from "#test/friends.ts";
import { groupAt, stateBody } from "#test/group-states.ts";
import {
  chainedTrio,
  groupChat,
  makeGroup,
  noticesAt,
  sayIn,
  sendBody,
  textsAt,
  trio,
} from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones, switchOn } from "#test/phone.ts";
import { png } from "#test/pictures.ts";

test("a new group reaches people who aren't contacts, and no request comes of it", async () => {
  const { a, b, c, gid } = await trio();
  for (const phone of [b, c]) {
    expect(groupChat(phone, gid).group).toEqual(groupChat(a, gid).group);
    expect(await noticesAt(phone, gid)).toEqual([
      "You were added to “Sailors” · 3 members. End-to-end encrypted, quantum-safe.",
    ]);
    // The group may bring people together who don't know each other, but it mustn't open a direct
    // chat with the one who made it.
    expect(phone.app.conversations.byAccount(idOf(a))).toBeUndefined();
  }
  expect(await a.app.messageStore.loadOutbox()).toEqual([]);
});

test("a group that the user has made doesn't say on their other devices that somebody has added them", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  const gid = await makeGroup(a, [b]);
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(c)]);
  await a.clock.settle();
  const later = await a.another();
  // This device joins after the third member was added, so its first notice has to count 3, while
  // the tablet saw the group begin with 2.
  await later.clock.skip(seconds(15));
  const about = (members: number) => `“Sailors” · ${members} members. End-to-end encrypted, quantum-safe.`;
  expect([(await noticesAt(tablet, gid))[0], (await noticesAt(later, gid))[0]]).toEqual([about(2), about(3)]);
});

test("changes made behind a dead wire outlive a kill, and reach the members, the removed one and the user's tablet", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  // From here until the kill nothing gets through, so the group, its new name and the removal have
  // to come back from the disk.
  a.wire.swallow();
  const gid = await makeGroup(a, [b, c]);
  await a.app.groups.admin.groupRename(groupChat(a, gid), "Pirates");
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await a.kill();
  a.wire.mend();
  await a.start();
  await a.clock.skip(seconds(15));
  const members = [idOf(a), idOf(b)];
  // Creation is epoch 1, the rename 2 and the removal 3. The removed member is held to the same
  // result as the rest: c must learn of the state that no longer lists them, or they would go on
  // believing they are in the group.
  for (const phone of [a, tablet, b, c])
    expect(groupChat(phone, gid)).toMatchObject({
      contact: { nickname: "Pirates" },
      group: { epoch: 3, members },
    });
  expect((await noticesAt(c, gid)).at(-1)).toMatch(/ removed you$/);
});

test("whoever was away reads what has changed where it happened, not below all that was written since", async () => {
  const [a, b] = await phones(2, { registered: true });
  b.wire.cut();
  const gid = await makeGroup(a, [b]);
  await a.clock.skip(seconds(10));
  await a.app.outgoing.sendMessage(groupChat(a, gid), "Ahoy");
  await a.clock.skip(seconds(10));
  b.wire.mend();
  await b.clock.skip(seconds(60));
  // The comparison covers the order too. The notice of a group made at the start must stand above
  // a text written ten seconds later, although both reach b in one go.
  expect(groupChat(b, gid).messages.map(({ text }) => text)).toEqual([
    expect.stringMatching(/^You were added/),
    "Ahoy",
  ]);
});

test.for([
  ["groupLeave", / left$/],
  ["groupDissolve", / ended the group$/],
] as const)("last words that were written offline arrive before %s", async ([operation, notice]) => {
  const { a, b, gid } = await chainedTrio();
  a.wire.cut();
  await sayIn(a, gid, "Goodbye");
  await a.app.groups.admin[operation](groupChat(a, gid));
  // Both the text and the change are still waiting when the app dies. After the start they must go
  // out in their old order, because a member who has left, or a group that has ended, could no
  // longer deliver the text.
  await a.kill();
  a.wire.mend();
  await a.start();
  await a.clock.skip(seconds(60));
  expect(await textsAt(b, gid)).toEqual(["Goodbye"]);
  expect(await noticesAt(b, gid)).toContainEqual(expect.stringMatching(notice));
  // Nothing may stay queued, or the goodbye would be sent again with a later connection.
  expect(await a.app.messageStore.loadOutbox()).toEqual([]);
});

test("a change that the disk refuses is none, here and elsewhere", async () => {
  const { a, b, c, gid } = await trio();
  const { admin } = a.app.groups;
  // Whoever leaves tells her first what she has missed.
  await c.stop();
  await sayIn(a, gid, "Dinner?");
  await a.clock.jump(hours(48));
  await a.disk.fill();
  // A refused change has to be reported as false and leave an error behind, and the same goes for
  // leaving below.
  expect(await admin.groupRename(groupChat(a, gid), "Pirates")).toBe(false);
  expect(admin.lastGroupError).toBeDefined();
  expect(await admin.groupLeave(groupChat(a, gid))).toBe(false);
  expect(admin.lastGroupError).toBeDefined();
  await a.disk.free();
  await a.clock.skip(seconds(15));
  // Had either change slipped through, the epoch would be 2 here. It is checked at b as well,
  // since a change that was told but not stored would split the group.
  for (const phone of [a, b])
    expect(groupChat(phone, gid).group).toMatchObject({ name: "Sailors", epoch: 1 });
});

test("a full disk at the start, when a group's old changes can go, doesn't have the others forget theirs", async () => {
  const [a, b] = await phones(2, { registered: true });
  const make = async (name: string) => {
    const gid = await makeGroup(a, [b]);
    await a.app.groups.admin.groupRename(groupChat(a, gid), name);
    // The wait lets the others hear of the rename. A state that is still untold counts as open
    // whatever its age, and then the old group would never be dropped.
    await a.clock.skip(seconds(15));
    return gid;
  };
  await make("Old");
  // Eight days are 192 hours, more than the 7 days for which `Courses` keeps a state. At the next
  // start the first group therefore has nothing open, while the second is only seconds old.
  await a.clock.jump(hours(24 * 8));
  const gid = await make("New");
  await a.stop();
  a.disk.fill();
  await a.start();
  // Dropping the old course needs a write, which the full disk refuses. That failure must not end
  // the loop in `storeOpened`, or the course of the new group would be missing from memory.
  expect(a.app.groups.courses.all).toEqual([gid]);
});

test("the lock takes groups out of memory, and what changed behind it is adopted afterwards", async () => {
  const { a, b, gid } = await trio();
  // With the chat gone, the notice of the rename is the only one that can be found at the end.
  await b.app.conversations.deleteConversation(groupChat(b, gid));
  await b.app.storeBoot.closeStore();
  // While the store is closed the group mustn't be readable from memory, so the rename that
  // follows meets a device that can't apply it yet.
  expect(b.app.groups.groupOf(gid)).toBeUndefined();
  await a.app.groups.admin.groupRename(groupChat(a, gid), "Pirates");
  await a.clock.settle();
  await b.app.storeBoot.initStore();
  await b.clock.settle();
  expect(await noticesAt(b, gid)).toEqual([expect.stringContaining("renamed the group to “Pirates”")]);
});

test("whoever leaves last, and deletes the chat before the wire is back, has left on their tablet too", async () => {
  const { a, b, c, gid } = await trio();
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  // After these two removals a is the last member, so leaving empties the group and no other
  // member is left to pass it on. Only the user's own tablet remains to be told.
  for (const member of [b, c]) await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(member));
  await a.clock.skip(seconds(15));
  a.wire.cut();
  await a.app.groups.admin.groupLeave(groupChat(a, gid));
  await a.app.conversations.deleteConversation(groupChat(a, gid));
  a.wire.mend();
  await a.clock.skip(seconds(60));
  expect(groupChat(tablet, gid).group.members).toEqual([]);
  // The leave must reach the tablet although the chat was deleted before it could be sent, and
  // having sent it must not bring the group's record back on this device.
  expect(await a.app.messageStore.loadGroups()).toEqual(new Map());
});

test("a change that waits until this device has read what came before doesn't keep the window busy", async () => {
  const { a, b, c, gid } = await trio();
  const stranger = await a.beside();
  await stranger.register();
  a.wire.cut();
  // Made while the wire is cut, so the removal is still to be sent when the stranger's state
  // arrives and holds up the reading.
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  // It takes a key to read this, for which the relay lets the device wait.
  const release = a.relay.test.holdRequests(`/api/keys/${idOf(stranger)}`);
  await sendBody(b, a, stateBody(stranger, { ...groupAt(b, gid), epoch: 9 }, "rename"));
  a.wire.mend();
  while (!a.app.connection.channelJoined) await a.clock.skip(seconds(1));
  await a.clock.skip(seconds(7));
  release();
  await a.clock.skip(seconds(30));
  // Asked of b, not of a: it proves that the removal has left the device once the held request was
  // let go.
  expect(groupAt(b, gid).members).toEqual([idOf(a), idOf(b)]);
});

test("a group's photo that couldn't be fetched comes with a later connection", async () => {
  const { a, b, gid } = await trio();
  // Once for each of the others.
  a.relay.test.answer("/api/b", 503, {}, { times: 2 });
  await a.app.groups.admin.groupSetAvatar(groupChat(a, gid), png(8, 8));
  await a.clock.settle();
  const { group } = groupChat(b, gid);
  // The change itself carries the blob's id and key, so b knows of the photo at once. The path
  // appears only when the copy has been fetched and written.
  expect([group.photo !== undefined, group.avatarPath]).toEqual([true, undefined]);
  // A new connection makes `GroupPhotos` look for lacking photos again. That works only if the 503
  // counts as passing, since a blob that failed for good stays in `#settled` and is skipped.
  b.relay.test.close(idOf(b));
  await b.clock.skip(minutes(1));
  // The object taken before the reconnect can be asked again, because a group's record is changed
  // in place.
  expect(group.avatarPath).toBeDefined();
});

test("the relay keeps a group's photo for whoever comes after years, as long as a member is there", async () => {
  const { a, gid } = await trio();
  await a.app.groups.admin.groupSetAvatar(groupChat(a, gid), png(8, 8));
  // Each call moves the clock on and restarts, which is what triggers the look for old copies. It
  // gives the time until which the relay will keep the one blob there is.
  const untilAfter = async (age: number) => {
    await a.clock.jump(days(age));
    await a.restart();
    await a.clock.settle();
    return a.relay.store.get<{ until: number }>("SELECT until FROM blobs")?.until;
  };
  // To ask each day would tell the relay whose groups they are.
  const first = await untilAfter(0);
  expect(await untilAfter(100)).toBe(first);
  // The copy is 200 days old by now, past the 180 after which it is fetched again, and that fetch
  // extends the relay's time. At 100 days it was too young, so the time hadn't moved.
  expect(await untilAfter(100)).toBeGreaterThan(a.clock.now() + hours(300 * 24));
});

test("a group's photo is still there half a year after the data folder was moved, and comes again once it was lost", async () => {
  const { a, b, gid } = await trio();
  await a.app.groups.admin.groupSetAvatar(groupChat(a, gid), png(8, 8));
  await a.clock.settle();
  await b.stop();
  const folder = join(await emptyFolder(), "moved");
  await rename(b.folder, folder);
  const moved = await switchOn(b.relay, b.clock, {}, folder);
  const photo = async () => {
    await moved.restart();
    await moved.clock.settle();
    const { avatarPath = "", photo } = groupChat(moved, gid).group;
    return moved.app.storage.readSealed(avatarPath, photo?.key);
  };
  // At 200 days the copy is due to be fetched again, while the group's record still has the path
  // from before the move. Old and new path lead to the same file, so comparing them as plain text
  // would delete the copy just written.
  await moved.clock.jump(days(200));
  expect(await photo()).toEqual(png(8, 8));
  // The record still names a copy, so only a look at the disk can tell that the file is gone and
  // has to be fetched.
  await moved.app.storage.deleteSealed(groupChat(moved, gid).group.avatarPath);
  expect(await photo()).toEqual(png(8, 8));
});

test("a member who deletes the chat keeps the group with its photo, until they are removed", async () => {
  const { a, b, gid } = await trio();
  const { admin } = a.app.groups;
  const chat = groupChat(a, gid);
  const photoAt = ({ app }: Phone) => {
    const path = app.groups.groupOf(gid)?.avatarPath ?? "";
    return app.storage.readSealed(path, app.storage.avatarKeyFor(path));
  };
  const files = async ({ app, platform }: Phone) =>
    (await platform.files.list(app.storage.dirFor("profile"))).filter(({ name }) =>
      name.startsWith("group_"),
    );
  // The second photo gets a file name of its own, as the name is made from the blob's id. Finding
  // one file later shows that the first copy was deleted.
  for (const size of [8, 16]) {
    await admin.groupSetAvatar(chat, png(size, size));
    await a.clock.settle();
  }
  await b.app.conversations.deleteConversation(groupChat(b, gid));
  await b.restart();
  await a.clock.settle();
  // Deleting the chat takes away the conversation but not the membership: the group is still found
  // by `groupOf`, and its members still count as fellows.
  expect(b.app.groups.groupConvo(gid)).toBeUndefined();
  expect(b.app.groups.isFellow(idOf(a))).toBe(true);
  for (const phone of [a, b]) {
    expect(await photoAt(phone)).toEqual(png(16, 16));
    expect(await files(phone)).toHaveLength(1);
  }

  await admin.groupRename(chat, "Pirates");
  await a.clock.settle();
  expect(await noticesAt(b, gid)).toEqual([expect.stringContaining("renamed the group to “Pirates”")]);
  // The rename has brought the chat back, so it is deleted once more. The removal then meets a
  // group without a chat, and has to clear the record and the photo's file too.
  await b.app.conversations.deleteConversation(groupChat(b, gid));
  await admin.groupRemoveMember(chat, idOf(b));
  await a.clock.settle();
  expect([b.app.groups.groupOf(gid), await b.app.messageStore.loadGroups(), await files(b)]).toEqual([
    undefined,
    new Map(),
    [],
  ]);
  expect(b.app.gate.admits(idOf(a), "member")).toBe(false);
});

test("whoever comes back with their words alone reads on in a group as soon as a friend has seen them", async () => {
  const { a, b, gid } = await chainedTrio();
  await a.app.contacts.addContact("", "", idOf(b));
  const laptop = await backWithWords(b);
  // The friend sees them as soon as they are back, and is gone again before they have caught up.
  await a.restart();
  a.app.presence.polls.refreshAllPresence();
  await a.clock.skip(seconds(2));
  expect(a.app.peerDevices.peerDevices.get(idOf(laptop))).toHaveLength(2);
  await a.restart();
  await a.clock.skip(minutes(1));
  // From then on, each knows that the other reads chains.
  await say(a, laptop, "Are you back?");
  await a.clock.skip(minutes(1));
  await say(laptop, a, "With a new laptop");
  await a.clock.skip(minutes(1));
  await sayIn(a, gid, "Welcome back");
  await a.clock.skip(minutes(1));
  expect(await textsAt(laptop, gid)).toEqual(["Welcome back"]);
});

test("whoever was removed while a friend was away doesn't hear from that friend that they are still in the group", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await b.app.contacts.addContact("", "", idOf(c));
  await b.clock.skip(seconds(30));
  // b stops before the removal and so comes back with a group that still lists c, which it might
  // pass on to the laptop.
  await b.stop();
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await a.clock.skip(minutes(1));
  const laptop = await backWithWords(c);
  await b.start();
  b.app.presence.polls.refreshAllPresence();
  await a.clock.skip(minutes(2));
  expect(groupChat(b, gid).group.members).toEqual([idOf(a), idOf(b)]);
  expect(laptop.app.groups.groupConvo(gid)).toBeUndefined();
});

/** The old device is lost, and nothing but the words comes to the new one. */
async function backWithWords(lost: Phone): Promise<Phone> {
  // Read while the phone still runs, as the words come from its app.
  const words = lost.app.onboarding.recoveryPhrase.join(" ");
  await lost.stop();
  const laptop = await lost.beside();
  expect(await laptop.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  laptop.app.onboarding.completeOnboarding();
  await laptop.clock.skip(minutes(1));
  return laptop;
}

test.each(["a friend", "somebody whom the user lets in then"])(
  "a group that was begun while somebody was away for 40 days is whole for them with the first text in it, by %s",
  async (who) => {
    const [a, b, c] = await phones(3, { registered: true });
    // In the other case c knows neither of them, and the group has to wait for the user's consent.
    if (who === "a friend") await befriendAll(c, a, b);
    await a.clock.skip(minutes(2));
    const members = [a, b, c].map(idOf);
    await c.stop();
    const gid = (await a.app.groups.admin.createGroup("Sailors", members.slice(1)))?.group?.id ?? "";
    await a.clock.skip(minutes(1));
    b.app.groups.welcome.admit(gid);
    // Far beyond the 7 days for which recent states are kept, so c can't be given the changes one
    // by one and has to get the group from its signed state.
    await a.clock.jump(hours(40 * 24));
    await c.start();
    await a.clock.skip(minutes(10));
    await sayIn(b, gid, "Dinner?");
    await a.clock.skip(seconds(10));
    await c.app.requests.acceptRequest(groupChat(c, gid));
    await a.clock.skip(seconds(3));
    expect(groupChat(c, gid).group).toMatchObject({ name: "Sailors", members });
    await sayIn(c, gid, "Yes!");
    await a.clock.skip(minutes(1));
    for (const phone of [a, b, c]) expect(await textsAt(phone, gid)).toEqual(["Dinner?", "Yes!"]);
  },
);

test.each(["was made an admin", "runs the group since its admin has left"])(
  "whoever is back after 40 days hears from any member what somebody has changed who %s meanwhile",
  async (how) => {
    const [ann, bob, cem, di] = await phones(4, { registered: true });
    const eve = await ann.beside();
    await eve.register();
    const gid = await makeGroup(ann, [bob, cem, di]);
    await cem.stop();
    const { admin } = ann.app.groups;
    // Either way this is epoch 2, and cem, who stopped at epoch 1, doesn't know that bob may now
    // change the group.
    if (how === "was made an admin") await admin.groupPromote(groupChat(ann, gid), idOf(bob));
    else await admin.groupLeave(groupChat(ann, gid));
    await ann.clock.skip(minutes(2));
    await bob.app.groups.admin.groupAddMembers(groupChat(bob, gid), [idOf(eve)]);
    await ann.clock.skip(minutes(2));
    await ann.clock.jump(hours(40 * 24));
    // Only di is left to tell cem, and di has made none of the changes. The state of epoch 3 is
    // signed by bob, so di must also hand over what put bob in charge at epoch 2, or cem would
    // have no reason to believe it.
    for (const other of [ann, bob, eve]) await other.stop();
    await cem.start();
    await cem.clock.skip(minutes(2));
    expect(groupAt(cem, gid)).toMatchObject({ members: groupAt(di, gid).members, epoch: 3 });
  },
);
