/*
 * Plays changes to one group through on several phones that share a relay and a clock, and looks
 * at where everybody ends when the changes cross, are late or were made offline. Typically a wire
 * is cut or somebody's letters are held first, so that two people act on the same state without
 * knowing of each other. Then the wire is mended or the letters are released, and the clock runs
 * on until the phones have settled. `standing`, the texts and the notices are compared after that.
 * Cutting or holding later would let the other side hear of the change, and nothing would cross.
 */
import { expect, test, vi } from "vitest";
import type { Group } from "#records/group.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { groupAt, stateBody } from "#test/group-states.ts";
import { groupChat, makeGroup, noticesAt, sayIn, sendBody, textsAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { linkedTo } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { plantVaro } from "#test/zidure/varos.ts";

/** Ann and Bob run a group with the others. */
async function twoAdmins(): Promise<{ all: [Phone, Phone, Phone, Phone]; gid: string }> {
  // The order matters to the tests: the first phone makes the group and is its first admin, the
  // second is promoted.
  const all = await phones(4, { registered: true });
  const gid = await makeGroup(all[0], all.slice(1));
  await all[0].app.groups.admin.groupPromote(groupChat(all[0], gid), idOf(all[1]));
  // Lets the promotion arrive. Until Bob's own phone knows of it, his changes would be refused
  // there as those of a mere member.
  await all[0].clock.skip(seconds(10));
  return { all, gid };
}

const standing = (phone: Phone, gid: string): Partial<Group> => {
  // The epoch is left out on purpose: phones are to agree on what the group is, however many steps
  // it took.
  const { admins, description, members, name } = groupChat(phone, gid).group;
  return { admins, description, members, name };
};

test("a removal that was made offline holds, and so does what another admin has changed twice meanwhile", async () => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem, di] = all;
  const { admin } = bob.app.groups;
  const chat = groupChat(bob, gid);
  // Cut before the removal, so that it is made from a state that knows nothing of Bob's changes,
  // and he hears nothing of it.
  ann.wire.cut();
  await ann.app.groups.admin.groupRemoveMember(groupChat(ann, gid), idOf(cem));
  // Two changes against Ann's one raise Bob's epoch above hers, so her removal can't hold by
  // simply being the newer state. It has to be made again on top of his.
  for (const text of ["At sea", "In port"]) await admin.groupSetDescription(chat, text);
  await ann.clock.skip(hours(1));
  // The wish to remove him outlives the program.
  await ann.restart();
  ann.wire.mend();
  await ann.clock.skip(minutes(1));
  for (const phone of [ann, bob, di])
    expect(standing(phone, gid)).toMatchObject({
      members: [ann, bob, di].map(idOf),
      description: "In port",
    });
  // The member list alone wouldn't show to whom a phone really sends. Each of the three writes,
  // and nothing of it may turn up at Cem's.
  for (const phone of [ann, bob, di]) await sayIn(phone, gid, "Without him");
  expect(await textsAt(cem, gid)).toEqual([]);
  expect((await noticesAt(cem, gid)).at(-1)).toMatch(/ removed you$/);
});

test("a removal holds although the computer on which it was made offline stays off for eight days", async () => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem, di] = all;
  ann.wire.cut();
  await ann.app.groups.admin.groupRemoveMember(groupChat(ann, gid), idOf(cem));
  // Follows the removal at once, so what is made again eight days later must have been on the disk
  // when the call came back.
  await ann.kill();
  await bob.clock.jump(hours(8 * 24));
  // Bob acts after the eight days, still without a word of the removal, and again gets two epochs
  // further.
  for (const text of ["At sea", "In port"])
    await bob.app.groups.admin.groupSetDescription(groupChat(bob, gid), text);
  await bob.clock.skip(minutes(1));
  ann.wire.mend();
  await ann.start();
  await ann.clock.skip(minutes(1));
  for (const phone of [ann, bob, di])
    expect(standing(phone, gid)).toMatchObject({
      members: [ann, bob, di].map(idOf),
      description: "In port",
    });
});

test("whoever has left stays out, although the admin who had added them first hears of a change that knew of it", async () => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem, di] = all;
  // A friend can put him into a group again.
  await cem.app.contacts.addContact("", "", idOf(ann));
  // Taking Cem out and in again makes Ann the one who has added him. Her addition is the deed that
  // must not be made again once he has left by himself.
  await ann.app.groups.admin.groupRemoveMember(groupChat(ann, gid), idOf(cem));
  await ann.app.groups.admin.groupAddMembers(groupChat(ann, gid), [idOf(cem)]);
  await ann.clock.skip(minutes(2));
  // Lets Bob's new name, which already knows that Cem has left, reach Ann before Cem's own letter
  // does.
  ann.relay.test.reorder(idOf(ann), 2);
  await cem.app.groups.admin.groupLeave(groupChat(cem, gid));
  // Gives Bob the time to hear of the leaving, so that his next state is without Cem.
  await ann.clock.skip(seconds(1));
  await bob.app.groups.admin.groupRename(groupChat(bob, gid), "Pirates");
  await ann.clock.skip(minutes(1));
  for (const phone of [ann, bob, di])
    expect(standing(phone, gid)).toMatchObject({ members: [ann, bob, di].map(idOf), name: "Pirates" });
});

test("whoever was removed can be taken back in one step with others", async () => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem, di] = all;
  for (const one of [cem, di]) await ann.app.groups.admin.groupRemoveMember(groupChat(ann, gid), idOf(one));
  await ann.clock.skip(seconds(10));
  const group = groupAt(bob, gid);
  const members = [ann, bob, cem, di].map(idOf);
  // Built and sent by hand, because `groupAddMembers` takes former members back one by one and
  // would not bring both in a single state.
  await sendBody(bob, ann, stateBody(bob, { ...group, members, epoch: group.epoch + 1 }, "add"));
  await ann.clock.skip(seconds(30));
  expect(standing(ann, gid)).toMatchObject({ members });
});

test("of two admins who remove each other, one stays for everybody, and the other reads that they are out", async () => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem, di] = all;
  ann.relay.test.reorder(idOf(di), 2);
  // Both are held, so that neither hears of the other's removal before making their own.
  const releases = [ann, bob].map((phone) => ann.relay.test.hold(idOf(phone)));
  await Promise.all([
    ann.app.groups.admin.groupRemoveMember(groupChat(ann, gid), idOf(bob)),
    bob.app.groups.admin.groupRemoveMember(groupChat(bob, gid), idOf(ann)),
  ]);
  await ann.clock.settle();
  for (const release of releases) await release();
  await ann.clock.skip(minutes(1));
  // Di's letters were put in another order, and yet she has to come to the same result as Cem: who
  // stays must not depend on which removal is heard first.
  for (const phone of [ann, cem, di])
    expect(standing(phone, gid)).toMatchObject({
      members: [ann, cem, di].map(idOf),
      admins: [idOf(ann)],
    });
  expect(groupChat(bob, gid).group.members).not.toContain(idOf(bob));
  // The order counts too: Bob first reads that he is out, and then that his own removal of Ann has
  // come to nothing.
  expect((await noticesAt(bob, gid)).slice(-2)).toEqual([
    expect.stringMatching(/ removed you$/),
    "That didn't count: you were no longer an admin",
  ]);
});

test.for([
  ["was well ahead", minutes(2)],
  ["was answered only after she had heard of the other's", 0],
] as const)("an admin whose removal holds stays on her own device too: it %s", async ([, ahead]) => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem, di] = all;
  // Keeps Bob from learning that he is out, so that he still takes himself for an admin and
  // removes Ann.
  const release = ann.relay.test.hold(idOf(bob));
  // In this case Ann's own sending is still without its answer when Bob's removal comes in, and
  // she can't yet know that hers has arrived.
  if (ahead === 0) ann.relay.test.withholdReply("sealed:send");
  await ann.app.groups.admin.groupRemoveMember(groupChat(ann, gid), idOf(bob));
  // Two minutes in the first case let her removal be settled; zero in the second lets Bob's follow
  // directly.
  await ann.clock.skip(ahead);
  await bob.app.groups.admin.groupRemoveMember(groupChat(bob, gid), idOf(ann));
  await ann.clock.skip(seconds(30));
  await release();
  await ann.clock.skip(minutes(2));
  // Ann's own phone is the point here: it must not take Bob's removal of her for valid while the
  // others keep her.
  for (const phone of [ann, cem, di])
    expect(standing(phone, gid)).toMatchObject({ members: [ann, cem, di].map(idOf) });
});

test("whoever leaves offline is out, also for somebody who was added meanwhile, and reads nothing more", async () => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem] = all;
  // Eve has a phone but is not in the group yet. She comes in later through a state in which Cem
  // is still a member.
  const eve = await ann.beside();
  await eve.register();
  cem.wire.cut();
  await cem.app.groups.admin.groupLeave(groupChat(cem, gid));
  const { admin } = ann.app.groups;
  const chat = groupChat(ann, gid);
  // Three changes while Cem is away put the group well ahead of the epoch under which he has left.
  await admin.groupRename(chat, "Pirates");
  await admin.groupSetDescription(chat, "At sea");
  await admin.groupAddMembers(chat, [idOf(eve)]);
  await sayIn(ann, gid, "Ahoy");
  cem.wire.mend();
  await cem.clock.skip(minutes(1));
  for (const phone of [ann, bob, eve]) expect(groupChat(phone, gid).group.members).not.toContain(idOf(cem));
  await sayIn(eve, gid, "Thanks");
  // Covers both texts: the one sent while his wire was cut, when the others still counted him in,
  // and Eve's, sent after he was out.
  expect(await textsAt(cem, gid)).toEqual([]);
  // Ends with his own leaving, so no later notice tells him that somebody else had put him out.
  expect((await noticesAt(cem, gid)).at(-1)).toBe("You left the group");
});

test("a photo that crosses another change ends with everybody, also with whoever has set it", async () => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem] = all;
  // An earlier photo of another size, so that a phone which stays with the old picture is told
  // from one that has the new one.
  await ann.app.groups.admin.groupSetAvatar(groupChat(ann, gid), png(8, 8));
  await ann.clock.settle();
  // Bob doesn't hear of the new name, so his photo and Ann's name are made from the same state.
  const release = ann.relay.test.hold(idOf(bob));
  await ann.app.groups.admin.groupRename(groupChat(ann, gid), "Pirates");
  await bob.app.groups.admin.groupSetAvatar(groupChat(bob, gid), png(16, 16));
  await release();
  await ann.clock.skip(minutes(1));
  for (const { app } of [ann, bob, cem]) {
    const { avatarPath = "", name } = app.groups.groupOf(gid) ?? {};
    expect(name).toBe("Pirates");
    // Reads the picture itself and not just its path. A photo that is set again keeps the path
    // that the group has at that time, and the file must be fetched anew, also by Bob.
    expect(await app.storage.readSealed(avatarPath, app.storage.avatarKeyFor(avatarPath))).toEqual(
      png(16, 16),
    );
  }
});

test("a follower whom a Conductor lets in who has been removed hears that they are out", async () => {
  const [ann, bob, cem] = await phones(3, { registered: true });
  const gid = await plantVaro(ann.app, [idOf(bob)]);
  await ann.clock.settle();
  const { admin } = ann.app.groups;
  const chat = groupChat(ann, gid);
  await admin.groupPromote(chat, idOf(bob));
  await ann.clock.settle();
  // Bob goes on believing that he is an admin, which is what allows him to let Cem in.
  const release = ann.relay.test.hold(idOf(bob));
  await admin.groupRemoveMember(chat, idOf(bob));
  // Goes through `change` directly, as `GroupAdmin` has no method of its own for this deed.
  await bob.app.groups.admin.change(groupChat(bob, gid), ["letFollow", idOf(cem)]);
  await cem.clock.settle();
  // Makes sure that Cem was in at first; otherwise the last line would hold even if nobody had
  // ever let him in.
  expect(groupChat(cem, gid).group.members).toContain(idOf(cem));
  await release();
  await ann.clock.skip(minutes(1));
  expect(groupChat(cem, gid).group.members).not.toContain(idOf(cem));
});

test("whoever was let in again while they were offline stays, although they hear first of what came after that", async () => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem] = all;
  // The two become contacts of each other, as in the test above where a former member is taken
  // back by a friend.
  await cem.app.contacts.addContact("", "", idOf(ann));
  await ann.app.contacts.addContact("", "", idOf(cem));
  await cem.app.groups.admin.groupLeave(groupChat(cem, gid));
  await cem.clock.skip(seconds(10));
  cem.wire.cut();
  // The chat between the two, not the group. Without one the loop below would send nothing, and
  // Ann's letters would have no delay.
  const chat = ann.app.conversations.byAccount(idOf(cem));
  // So that her letters take longer than Bob's.
  for (let count = 0; chat && count < 10; count++) await ann.app.outgoing.sendMessage(chat, "Come back");
  await ann.clock.skip(seconds(10));
  await ann.app.groups.admin.groupAddMembers(groupChat(ann, gid), [idOf(cem)]);
  await ann.clock.skip(seconds(10));
  // Bob has heard of the addition by now, so his state already includes Cem and is the later of
  // the two.
  await bob.app.groups.admin.groupRename(groupChat(bob, gid), "Pirates");
  await sayIn(bob, gid, "Ahoy");
  cem.wire.mend();
  await cem.clock.skip(minutes(1));
  // Compared with Ann's list and not a fixed one, so the order in which Cem comes back doesn't
  // matter.
  for (const phone of [ann, bob, cem])
    expect(standing(phone, gid)).toMatchObject({
      name: "Pirates",
      members: groupChat(ann, gid).group.members,
    });
  // Needed beside the comparison, which would also hold if all three agreed that Cem is out.
  expect(groupChat(cem, gid).group.members).toContain(idOf(cem));
});

test("a group that comes from an old backup is over for whoever has been removed or has left since", async () => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem, di] = all;
  // Real copies, taken while both are still members; they stand for what an old backup holds.
  const stored = [cem, di].map((phone) => structuredClone(groupChat(phone, gid).group));
  // The two ways out, one each: Cem is removed by an admin, Di leaves by herself. `stored` has
  // them in the same order as the loop below.
  await ann.app.groups.admin.groupRemoveMember(groupChat(ann, gid), idOf(cem));
  await ann.clock.skip(seconds(10));
  await di.app.groups.admin.groupLeave(groupChat(di, gid));
  await ann.clock.skip(seconds(10));
  for (const [place, phone] of [cem, di].entries()) {
    const { messageStore } = phone.app;
    await phone.app.conversations.deleteConversation(groupChat(phone, gid));
    // A computer on which only the backup is.
    const computer = await phone.another();
    computer.app.groups.welcome.admit(gid);
    await computer.app.groups.known.restore(stored[place] as Group);
    await ann.clock.skip(minutes(1));
    expect(await messageStore.loadGroups()).toEqual(new Map());
    expect(computer.app.groups.isFellow(idOf(bob))).toBe(false);
  }
});

test("whoever was put out learns only that they are out, once from each member, and can do the group no harm with it", async () => {
  const { all, gid } = await twoAdmins();
  const [ann, bob, cem, di] = all;
  // Written before the removal, so it carries the epoch that Cem knew as a member. It is sent
  // unchanged each time.
  const question = { grp: { id: gid, e: groupAt(cem, gid).epoch }, gskq: { v: 1 } };
  await ann.app.groups.admin.groupRemoveMember(groupChat(ann, gid), idOf(cem));
  await ann.clock.skip(minutes(2));
  // The spy records and still calls the real method, so Cem's phone goes on as usual while the
  // test sees what reaches it.
  const heard = vi.spyOn(cem.app.groups.adoption, "adoptGroupMeta");
  // Puts the recorded arguments back into the form of a letter, so that Cem can send on to Di just
  // what he was told.
  const answers = () => heard.mock.calls.map(([, grp, { meta, sig }]) => ({ grp, grp_meta: meta, sig }));
  for (const name of ["Pirates", "Smugglers"]) {
    await bob.app.groups.admin.groupRename(groupChat(bob, gid), name);
    for (const member of [ann, bob, di]) await sendBody(cem, member, question);
    await cem.clock.skip(seconds(10));
    const before = standing(di, gid);
    for (const answer of answers()) await sendBody(cem, di, answer);
    await di.clock.skip(minutes(2));
    // Di has received the answers from somebody who is out, and her group must be as it was
    // before.
    expect(standing(di, gid)).toEqual(before);
    // Restarted between the rounds, so that an answer given once isn't given again merely because
    // the program has forgotten it.
    for (const admin of [ann, bob]) await admin.restart();
    await ann.clock.skip(minutes(2));
  }
  // Cem hears the name that the group had when he was removed, and neither of the two it was given
  // since.
  const removal = { op: "remove", name: "Sailors", members: [ann, bob, di].map(idOf) };
  const words = [ann, bob]
    .map(idOf)
    .map((by) => ({ op: "create", name: "", by, members: [by], admins: [by] }));
  // Two rounds with three members make six questions, but three answers are expected: two that
  // name nobody but the admin they come from, and the removal itself.
  expect(answers().map(({ grp_meta }) => grp_meta)).toEqual(
    [...words, removal].map((told) => expect.objectContaining(told)),
  );
});

test.each([
  ["an admin whom they know", 0],
  ["that one", 1],
  ["a member", 2],
])(
  "whoever was put out by somebody who became an admin while they were away hears so from %s",
  async (_, teller) => {
    const [ann, bob, cem, di] = await phones(4, { registered: true });
    const gid = await makeGroup(ann, [bob, cem, di]);
    const removed = idOf(cem);
    // Stopped before Bob's promotion, so as far as Cem knows Ann is the only admin and Bob has no
    // right to remove him.
    await cem.stop();
    await ann.app.groups.admin.groupPromote(groupChat(ann, gid), idOf(bob));
    await ann.clock.skip(seconds(10));
    await bob.app.groups.admin.groupRemoveMember(groupChat(bob, gid), removed);
    // Forty days, so that Cem can't count on finding the letters about it still waiting for him.
    await ann.clock.jump(hours(40 * 24));
    // `teller` is a place in this list, 0 for Ann, 1 for Bob and 2 for Di. The other two are
    // stopped, so the news can come from that one alone.
    for (const [place, other] of [ann, bob, di].entries()) if (place !== teller) await other.stop();
    await cem.start();
    await cem.clock.skip(minutes(2));
    await cem.app.outgoing.sendMessage(groupChat(cem, gid), "I am back!");
    await cem.clock.skip(minutes(1));
    expect(groupChat(cem, gid).group.members).not.toContain(removed);
  },
);

test("whoever has left offline isn't in the group on a device that is linked later either", async () => {
  const [ann, bob, cem] = await phones(3, { registered: true });
  const gid = await makeGroup(ann, [bob, cem]);
  cem.wire.cut();
  await cem.app.groups.admin.groupLeave(groupChat(cem, gid));
  // Two new names put Ann's epoch ahead of the one under which Cem leaves.
  for (const name of ["Pirates", "Smugglers"])
    await ann.app.groups.admin.groupRename(groupChat(ann, gid), name);
  cem.wire.mend();
  await cem.clock.skip(minutes(1));
  // Linked after everything is settled: the laptop never was in a position to see Cem leave and
  // has to get the result from Ann.
  const laptop = await linkedTo(ann);
  expect(groupChat(laptop, gid).group.members).toEqual([ann, bob].map(idOf));
});

test("an addition that was lost in a crossing can be repeated at once, together with another one", async () => {
  const [ann, bob, cem, di] = await phones(4, { registered: true });
  const gid = await makeGroup(ann, [bob, cem, di]);
  const { admin } = ann.app.groups;
  const chat = groupChat(ann, gid);
  await admin.groupPromote(chat, idOf(bob));
  // Makes both former members, whom `groupAddMembers` takes back one at a time.
  for (const one of [cem, di]) await admin.groupRemoveMember(chat, idOf(one));
  await ann.clock.skip(minutes(2));
  ann.wire.cut();
  await admin.groupAddMembers(chat, [idOf(cem)]);
  // Twice again, so that Ann's single addition is behind and is lost when she hears of Bob's
  // changes.
  for (const name of ["Pirates", "Smugglers"])
    await bob.app.groups.admin.groupRename(groupChat(bob, gid), name);
  ann.wire.mend();
  const isIn = () => groupChat(ann, gid).group.members.includes(idOf(cem));
  // Goes in steps of half a second, for 50 seconds at most, to stop in the short time between the
  // loss of the addition and its being made again.
  for (let tries = 0; isIn() && tries < 100; tries++) await ann.clock.skip(seconds(1) / 2);
  expect(isIn()).toBe(false);
  // The lost addition of Cem may be made again just before this one. The user then repeats what is
  // already done, which must count as success and not as a refusal.
  expect(await admin.groupAddMembers(groupChat(ann, gid), [cem, di].map(idOf))).toBe(true);
  // The exact list shows that Cem has come in once, although two additions of him were under way.
  expect(groupChat(ann, gid).group.members).toEqual([ann, bob, cem, di].map(idOf));
});

test.each(["was away for longer than the relay keeps that", "has blocked its only admin, and they them,"])(
  "whoever was put out and %s hears so from the others, and nothing of who has come since",
  async (why) => {
    const [ann, bob, cem, eve] = await phones(4, { registered: true });
    const gid = await makeGroup(ann, [bob, cem]);
    const { admin } = ann.app.groups;
    const others = [ann, bob].map(idOf);
    const removed = idOf(cem);
    // The words of the title choose the case, so changing them above also changes what is tested.
    const isAway = why.startsWith("was away");
    if (isAway) await cem.stop();
    else
      for (const [one, other] of [
        [ann, cem],
        [cem, ann],
      ] as const)
        await one.app.blocks.setBlocked(idOf(other), true);
    await admin.groupRemoveMember(groupChat(ann, gid), removed);
    await ann.clock.skip(minutes(2));
    // Eve comes in after Cem is out, so what he is told must be older than her.
    await admin.groupAddMembers(groupChat(ann, gid), [idOf(eve)]);
    await ann.clock.skip(minutes(2));
    if (isAway) {
      await ann.clock.jump(hours(40 * 24));
      // With Ann stopped, Bob is the one left who can tell him, and he is no admin.
      await ann.stop();
      await cem.start();
    }
    // Whoever is back after so long asks by themselves.
    else await sayIn(cem, gid, "I am back!");
    await cem.clock.skip(minutes(2));
    expect((await noticesAt(cem, gid)).at(-1)).toMatch(/ removed you$/);
    // Ann and Bob without Eve: the list as it was at the removal, not as it is now.
    expect(groupChat(cem, gid).group.members).toEqual(others);
  },
);
