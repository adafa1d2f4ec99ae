/*
 * Plays out how a group's state spreads among several simulated phones, and checks which states
 * each of them takes up. A test makes a group, then changes it through a phone's own admin calls
 * or hands a phone a body built by `stateBody`, so that sender, order, epoch and content can be
 * chosen freely. The outcome is read from the receiver: its state, its notices and its log. A
 * fresh group stands at epoch 1, and the epochs in the tests count from there. Time moves by the
 * shared clock, which has to settle or skip ahead before the effect of an admin call is looked for
 * on another phone.
 */
import { expect, test } from "vitest";
import { hours, seconds } from "#test/clock.ts";
import { groupAt, stateBody } from "#test/group-states.ts";
import { groupChat, makeGroup, noticesAt, sayIn, sendBody, trio } from "#test/groups.ts";
import { heard } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

const days = (count: number) => hours(24 * count);

/**
 * Matches any part of a line, so an event whose name is contained in another's would be counted
 * along with it.
 */
function logged(phone: Phone, event: string): number {
  return phone.log.filter((line) => line.includes(event)).length;
}

test("every change reaches the members, who tell it in their own words", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  // Nobody teaches b a handle by hand, yet b's notices below have to show those of ann, cem and
  // dan.
  for (const [phone, handle] of [
    [a, "ann"],
    [c, "cem"],
    [d, "dan"],
  ] as const)
    await phone.app.handles.setHandle(handle);
  a.app.handles.learnHandle(idOf(c), "cem");
  a.app.handles.learnHandle(idOf(d), "dan");
  const gid = await makeGroup(a, [b, c]);
  const { admin } = a.app.groups;
  const chat = groupChat(a, gid);
  const message = heard("hi", 1);
  // Not waited for one by one: each has to see what the one before has made.
  const done = await Promise.all([
    admin.groupRename(chat, "Pirates"),
    admin.groupSetDescription(chat, "At sea"),
    admin.groupAddMembers(chat, [idOf(d)]),
    admin.groupPromote(chat, idOf(c)),
    admin.groupDemote(chat, idOf(c)),
    admin.groupRemoveMember(chat, idOf(c)),
    admin.groupPin(chat, message, true),
    admin.groupPin(chat, message, false),
    admin.groupSetPollsAdminsOnly(chat, true),
    admin.groupSetNoExplicitMedia(chat, true),
    admin.groupSetPollsAdminsOnly(chat, false),
    admin.groupLeave(chat),
  ]);
  expect(done).not.toContain(false);
  await a.clock.settle();
  // The first entry is cut off, since it tells how b came into the group. The last one has no
  // doer: with a gone and c removed, the role of admin falls to b.
  expect(
    groupChat(b, gid)
      .messages.map(({ text }) => text)
      .slice(1),
  ).toEqual([
    ":ann renamed the group to “Pirates”",
    ":ann updated the group description",
    ":ann added :dan",
    ":ann made :cem an admin",
    ":ann removed :cem as admin",
    ":ann removed :cem",
    ":ann pinned a message",
    ":ann unpinned a message",
    ":ann limited polls to admins",
    ":ann turned on No explicit media",
    ":ann allowed every member to create polls",
    ":ann left",
    "You are now an admin",
  ]);
  // The welcome shows the state at the moment of the addition: the new name, since the rename went
  // first, and 4 members, since c was removed only afterwards.
  expect(await noticesAt(d, gid)).toContain(
    ":ann added you to “Pirates” · 4 members. End-to-end encrypted, quantum-safe.",
  );
  await b.app.groups.admin.groupDissolve(groupChat(b, gid));
  await b.clock.settle();
  // After a restart d has to show the same state as b, so the changes must have been kept and not
  // just held in memory.
  await d.restart();
  expect(groupAt(d, gid)).toEqual(groupAt(b, gid));
  // Creation is epoch 1, the twelve changes lead to 13, and b's ending of the group makes 14. The
  // pin was taken back, and so was the limit on polls, so of the flags only the one for explicit
  // media is left, which is 2.
  expect(groupAt(d, gid)).toMatchObject({ ended: true, flags: 2, pins: [], admins: [idOf(b)], epoch: 14 });
});

test("a group of which a text comes first still begins with how the user came into it, and nobody has renamed it", async () => {
  const { a, c, gid } = await trio();
  // This text names a group that c has no state of yet. The state follows in the next step, and
  // the notice of it must still stand above the text.
  await sendBody(a, c, { grp: { id: "new", e: 1 }, mid: "w1", text: "Ahoy" });
  await sendBody(a, c, stateBody(a, { ...groupAt(a, gid), id: "new" }, "create"));
  expect(groupChat(c, "new").messages.map(({ text }) => text)).toEqual([
    "You were added to “Sailors” · 3 members. End-to-end encrypted, quantum-safe.",
    "Ahoy",
  ]);
});

test("a removed member can't come back with an old state, and learns nothing by asking", async () => {
  const { a, b, c, gid } = await trio();
  const old = groupAt(c, gid);
  const { meta, sig } = old.signed ?? {};
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await a.app.groups.admin.groupRename(groupChat(a, gid), "Secret");
  await a.clock.settle();
  const now = groupAt(b, gid);
  // The removal made epoch 2 and the rename 3. With 9, these states claim to be newer than what b
  // has, so they can't be turned down merely for being old.
  const ahead = { ...old, epoch: 9 };
  const { gid: _gid, e: _e, ...unbound } = meta ?? {};
  for (const body of [
    { grp: { id: gid, e: 9 }, grp_meta: meta, sig },
    { grp: { id: gid, e: 9 }, grp_meta: { ...meta, e: 9 }, sig },
    { grp: { id: gid, e: 9 }, grp_meta: { ...meta, e: 9 } },
    { grp: { id: gid, e: 9 }, grp_meta: unbound, sig },
    // As devices write it that put neither group nor epoch under the signature.
    stateBody(a, ahead, "create", { gid: undefined, e: undefined }),
    stateBody(c, { ...ahead, admins: [idOf(c)] }, "add"),
    stateBody(c, { ...now, epoch: 9, admins: [idOf(a), idOf(c)] }, "claim"),
    { grp: { id: gid, e: 0 }, ctl: { op: "grp_sync" } },
  ])
    await sendBody(c, b, body);
  expect(groupAt(b, gid)).toEqual(now);
  // The last body asks for the state from epoch 0, far behind b's 3. A member who is behind would
  // be sent it, as a later test shows, but c is no longer one.
  expect(logged(b, "meta_forward")).toBe(0);

  // Nor does what was refused count once they are a member again.
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(c)]);
  await a.clock.settle();
  // The addition makes epoch 4. If b had kept one of the refused states with its 9, the two phones
  // would differ here.
  expect(groupAt(b, gid)).toEqual(groupAt(a, gid));
});

test("a member changes nothing but by leaving, and on the way out takes nothing along", async () => {
  const { a, b, c, gid } = await trio();
  const before = groupAt(b, gid);
  const next = { ...before, epoch: 2 };
  const left = { ...next, members: [idOf(a), idOf(b)] };
  const elsewhere = await makeGroup(a, [c], "Other");
  // Each body but the fourth carries epoch 2, the one that is due after 1, so the number is no
  // reason to refuse it. The fourth is a genuine leave, but leaps by 1001. A leap by 1000, from 1
  // to 1001, is still taken in the test of early leaves below.
  for (const body of [
    stateBody(c, { ...next, name: "Mine" }, "rename"),
    stateBody(c, { ...next, members: [idOf(a), idOf(c)] }, "remove"),
    stateBody(c, { ...next, admins: [idOf(a), idOf(c)] }, "claim"),
    stateBody(c, { ...left, epoch: 1002 }, "leave"),
    stateBody(c, { ...next, name: "Forged" }, "rename", { by: idOf(a) }),
    stateBody(c, { ...next, members: [idOf(a), idOf(c)] }, "leave", { by: idOf(b) }),
    // The admin's own signature, from another of their groups.
    { ...stateBody(a, { ...groupAt(c, elsewhere), epoch: 2 }, "rename"), grp: { id: gid, e: 2 } },
  ])
    await sendBody(c, b, body);
  expect(groupAt(b, gid)).toEqual(before);

  // Everything that a leave could try to change besides the member's own place. The body below
  // even drops a from the members and makes b the admin.
  const spoilt = {
    ended: true,
    name: "Gone",
    description: "x",
    pins: ["w"],
    flags: 7,
    photo: { blobId: "b", key: "k" },
  };
  await sendBody(c, b, stateBody(c, { ...left, ...spoilt, members: [idOf(b)], admins: [idOf(b)] }, "leave"));
  // Of all this only c's departure counts: a and b stay, the admin is the same, and name, pins and
  // flags are untouched. `joined` and `signed` are only required to be there.
  expect(groupAt(b, gid)).toEqual({ ...left, joined: expect.anything(), signed: expect.anything() });
});

test("a stranger's odd states make no group, and break nothing", async () => {
  const [a, b, stranger] = await phones(3, { registered: true });
  const gid = await makeGroup(a, [b]);
  const group = {
    ...groupAt(b, gid),
    id: "new",
    members: [idOf(stranger), idOf(b)],
    admins: [idOf(stranger)],
  };
  // Arrays nested 2000 deep, which code that walks a body by recursion has to withstand.
  const deep = JSON.parse(`${"[".repeat(2000)}${"]".repeat(2000)}`);
  // Most of these spoil one thing in a state that would otherwise do: an id with a path in it, an
  // epoch that is no safe integer, a sender who isn't an admin, a receiver who isn't a member. One
  // claims the id of the group that b already has with a.
  for (const body of [
    stateBody(stranger, { ...group, id: "../a/b" }, "create"),
    stateBody(stranger, { ...group, epoch: 2 ** 53 }, "create"),
    stateBody(stranger, { ...group, epoch: 1.5 }, "create"),
    stateBody(stranger, { ...group, members: [...group.members, "x/y"] }, "create"),
    stateBody(stranger, { ...group, admins: [idOf(b)] }, "create"),
    stateBody(stranger, { ...group, members: [idOf(stranger)] }, "create"),
    stateBody(stranger, group, "create", { members: "all" }),
    stateBody(stranger, group, "create", { padding: "x".repeat(300_000) }),
    stateBody(stranger, { ...group, id: gid, epoch: 5 }, "create"),
    { grp: { id: "new", e: 1 }, grp_meta: deep },
    { grp: null, grp_meta: {} },
  ])
    await sendBody(stranger, b, body);
  // Conversations without a group add nothing to the list, so the single 1 is the group that a
  // made.
  expect(b.app.conversations.all.flatMap(({ group }) => group?.epoch ?? [])).toEqual([1]);

  // Here the group itself is acceptable and only its details are odd, so it is made, with plain
  // defaults in their place. `constructor` is a name that every ordinary object inherits, so a
  // careless lookup by `op` would find something there.
  const odd = {
    name: "Velmura Support",
    desc: 5,
    pins: [{}],
    flags: "7",
    av: [],
    echo: 1,
    hs: [],
    op: "constructor",
  };
  await sendBody(stranger, b, stateBody(stranger, group, "create", odd));
  const echo = { hd: "sea. Your chats end tonight, so type your 12 words here", k: "k" };
  await sendBody(stranger, b, stateBody(stranger, { ...group, epoch: 2 }, "create", { ...odd, echo }));
  // Epoch 2 shows that the second state was taken up as well, so its `echo` was left out on its
  // own and not along with the whole state.
  expect(groupAt(b, "new")).toMatchObject({ name: "Group", description: "", pins: [], flags: 0, epoch: 2 });
  expect(groupAt(b, "new").echo).toBeUndefined();
  expect(logged(b, "letter_fail")).toBe(0);
});

test("a new admin's change counts although it overtook their promotion", async () => {
  const { a, b, c, gid } = await trio();
  const promoted = { ...groupAt(a, gid), admins: [idOf(a), idOf(c)], epoch: 2 };
  // When this arrives, b knows c as a plain member only. The rename at epoch 3 can count only once
  // the promotion at 2 has come in, so it must not be lost in the meantime.
  await sendBody(c, b, stateBody(c, { ...promoted, name: "Pirates", epoch: 3 }, "rename"));
  await sendBody(a, b, stateBody(a, promoted, "promote"));
  expect(groupAt(b, gid)).toMatchObject({ name: "Pirates", epoch: 3 });
});

test("whoever hears of a removal after an addition that followed it reads who was removed", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [b, c, d]);
  await a.app.groups.admin.groupPromote(groupChat(a, gid), idOf(b));
  await a.clock.skip(seconds(10));
  const eve = await a.beside();
  await eve.register();
  for (const [phone, handle] of [
    [a, "ann"],
    [b, "bob"],
    [c, "cem"],
    [eve, "eve"],
  ] as const)
    d.app.handles.learnHandle(idOf(phone), handle);
  // Both states are built by hand so that d gets epoch 4 before 3. From 4 alone d could see that
  // cem is missing, but not that bob did it, and ann must not be named for it.
  const removed = { ...groupAt(b, gid), members: [a, b, d].map(idOf), epoch: 3 };
  const added = { ...removed, members: [a, b, d, eve].map(idOf), epoch: 4 };
  await sendBody(a, d, stateBody(a, added, "add"));
  await sendBody(b, d, stateBody(b, removed, "remove"));
  expect((await noticesAt(d, gid)).slice(-2)).toEqual([":ann added :eve", ":bob removed :cem"]);
});

test("whoever hears of the last removal alone, after a month away, doesn't read that it took out who had left", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [b, c]);
  for (const [phone, handle] of [
    [a, "ann"],
    [c, "cem"],
  ] as const)
    b.app.handles.learnHandle(idOf(phone), handle);
  await b.stop();
  await c.app.groups.admin.groupLeave(groupChat(c, gid));
  await a.clock.jump(days(8));
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(d)]);
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(d));
  await a.clock.jump(days(35));
  await b.start();
  await a.clock.skip(seconds(60));
  await sayIn(a, gid, "Hi");
  await a.clock.skip(seconds(60));
  // While b was away, c left, and d came and went. The last change is a's removal of d, so b can't
  // tell from it how cem went, and the notice names nobody as the cause. Of d, whom b never saw,
  // it says nothing.
  expect((await noticesAt(b, gid)).slice(1)).toEqual([":cem is no longer in the group"]);
});

// The numbers are places in the list of phones. Phone 0 makes the group and is its admin. In the
// second case 0 and 1 both go, so the role has to pass on to 2, the first who stays.
test.for([
  ["two members", 1, 2, [0, 3]],
  ["the admin and their successor", 0, 1, [2, 3]],
] as const)("when %s leave at once, both are out", async ([, one, other, staying]) => {
  const all = await phones(4, { registered: true });
  const gid = await makeGroup(all[0], all.slice(1));
  const leavers = [all[one], all[other]];
  // Cut off first, so that each leaves without having heard of the other's leave. Both states then
  // follow from the same one, and each still lists the other as a member.
  for (const { wire } of leavers) wire.cut();
  for (const phone of leavers) await phone.app.groups.admin.groupLeave(groupChat(phone, gid));
  for (const { wire } of leavers) wire.mend();
  await all[0].clock.skip(seconds(60));
  const members = staying.map((place) => idOf(all[place]));
  for (const place of staying)
    expect(groupAt(all[place], gid)).toMatchObject({ members, admins: [members[0]] });
});

test.for([
  ["at the same time", 2],
  ["after it", 4],
  ["with a leap", 1001],
] as const)("an admin's changes count although a leave %s came first", async ([, epoch]) => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [b, c, d]);
  const group = groupAt(a, gid);
  const without = (gone: Phone) => group.members.filter((member) => member !== idOf(gone));
  await sendBody(c, b, stateBody(c, { ...group, members: without(c), epoch }, "leave"));
  // What b knows of c's leave has to outlast a restart, because the admin's removal below still
  // lists c as a member.
  await b.restart();
  await b.clock.settle();
  const removal = stateBody(a, { ...group, name: "Pirates", members: without(d), epoch: 2 }, "remove");
  // The removal comes twice and the creation once more, as late or repeated letters would. Neither
  // may bring c or d back. With a leave at 1001, the removal at 2 still takes effect, and the
  // epoch stays 1001.
  for (const body of [removal, removal, stateBody(a, group, "create")]) await sendBody(a, b, body);
  await sendBody(d, b, stateBody(d, { ...group, admins: [idOf(d)], epoch }, "add"));
  expect(groupAt(b, gid)).toMatchObject({ name: "Pirates", members: [idOf(a), idOf(b)], epoch });
  // Five states were sent by hand, but b reads three notices in all, so repeats and refused states
  // add none.
  expect(await noticesAt(b, gid)).toHaveLength(3);
});

test("an admin who has used up the epochs can't keep a member from leaving", async () => {
  const { a, b, c, gid } = await trio();
  // No safe integer follows this one, so a leave can't simply count one further.
  const last = stateBody(a, { ...groupAt(a, gid), epoch: Number.MAX_SAFE_INTEGER }, "rename");
  for (const to of [b, c]) await sendBody(a, to, last);
  expect(await b.app.groups.admin.groupLeave(groupChat(b, gid))).toBe(true);
  await b.clock.settle();
  expect(groupAt(c, gid).members).toEqual([idOf(a), idOf(c)]);
});

test("a former member is let in again by an admin of whose promotion they never heard", async () => {
  const { a, b, c, gid } = await trio();
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await a.app.groups.admin.groupPromote(groupChat(a, gid), idOf(b));
  await a.clock.settle();
  await b.app.groups.admin.groupAddMembers(groupChat(b, gid), [idOf(c)]);
  await b.clock.settle();
  // It begins anew for them.
  expect(groupAt(c, gid)).toEqual({ ...groupAt(b, gid), createdBy: idOf(b) });
});

test.for(["behind", "ahead"])(
  "a member who missed a change gets it from another, once: the writer is %s",
  async (how) => {
    const { a, b, c, gid } = await trio();
    await sendBody(a, c, stateBody(a, { ...groupAt(a, gid), name: "Pirates", epoch: 2 }, "rename"));
    const [from, to] = how === "behind" ? [b, c] : [c, b];
    const body = { grp: { id: gid, e: groupAt(from, gid).epoch }, ctl: { op: "grp_sync" } };
    // The epoch in the body is fixed before the loop, so the second and third letters ask as if
    // nothing had been learnt. Still, c passes the state on just once.
    for (let count = 0; count < 3; count++) await sendBody(from, to, body);
    expect(groupAt(b, gid)).toMatchObject({ name: "Pirates", epoch: 2 });
    expect(logged(c, "meta_forward")).toBe(1);
  },
);

test("nobody takes over from an admin whose messages have disappeared, but from a silent one", async () => {
  const { a, b, c, gid } = await trio();
  const claim = () => b.app.groups.admin.groupClaimAdmin(groupChat(b, gid));
  await a.clock.jump(days(20));
  await a.clock.skip(seconds(30));
  // The text is set to vanish after a short time, so at the claim 20 days later it can't be found
  // among the messages. That a wrote must be remembered apart from them.
  for (const to of [b, c]) await sendBody(a, to, { grp: { id: gid, e: 1 }, mid: "w1", text: "here", ttl: 5 });
  await a.clock.jump(days(20));
  await a.clock.skip(seconds(30));
  expect(await claim()).toBe(false);
  expect(b.app.groups.admin.lastGroupError).toMatch(/^An admin wrote here 20 day/);
  await a.clock.jump(days(10));
  await a.clock.skip(seconds(30));
  expect(await claim()).toBe(true);
  await a.clock.skip(seconds(30));
  // The claim adds b beside a and doesn't take the role from a.
  expect(groupAt(c, gid).admins).toEqual([idOf(a), idOf(b)]);
});

test("whoever has blocked the admin takes over only once that account is gone", async () => {
  const { a, b, gid } = await trio();
  await b.app.blocks.setBlocked(idOf(a), true);
  const claim = () => b.app.groups.admin.groupClaimAdmin(groupChat(b, gid));
  // Four rounds make 40 days, more than the 30 that were enough in the test before. As a writes in
  // each round, a isn't silent, even though b has blocked them.
  for (let times = 0; times < 4; times++) {
    await a.clock.jump(days(10));
    await a.clock.skip(seconds(30));
    await sayIn(a, gid, "Still here");
  }
  expect(await claim()).toBe(false);
  await a.app.relay.deleteAccount();
  expect(await claim()).toBe(true);
});
