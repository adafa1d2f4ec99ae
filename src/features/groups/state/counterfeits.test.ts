/*
 * Sends phones states of a group that clash with the real one, and checks which group each phone
 * ends up with. Most tests copy a group as one phone holds it, change members, admins or epoch,
 * and have a phone send the result under its own name, so the sender vouches for it without a
 * signature. The real changes go through the admin calls. Order and clock steps matter, since a
 * state is judged against what the receiving phone has heard before.
 */
import { expect, test } from "vitest";
import { callOnly } from "#records/group.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { groupAt, stateBody } from "#test/group-states.ts";
import { groupChat, makeGroup, noticesAt, sayIn, sendBody, textsAt, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";

const days = (count: number) => hours(24 * count);

test.for([Number.MAX_SAFE_INTEGER, 900])(
  "whoever was removed writes to the real group once its admin adds them, whatever a member has told them before: epoch %d",
  async (epoch) => {
    const { a, b, c, gid } = await trio();
    await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
    await a.clock.settle();
    // The phone being added has to come last in the members, because an "add" is read as adding
    // whoever stands at the end.
    const forged = { ...groupAt(b, gid), members: [idOf(b), idOf(c)], admins: [idOf(b)], ended: true, epoch };
    await sendBody(b, c, stateBody(b, forged, "add"));
    const isIn = groupAt(c, gid).members.includes(idOf(c));
    // The largest epoch is refused as ahead of the time, while 900 is a leap that a former member
    // still accepts.
    expect(isIn).toBe(epoch === 900);
    if (isIn) expect((await noticesAt(c, gid)).at(-1)).toMatch(/ added you to “Sailors” · 2 members/);
    // This "add" has a far lower epoch than 900 and wins all the same. The record of how c went is
    // kept when b, who was no admin then, lets them in, so a's word needs an epoch above that
    // exit, not above 900.
    await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(c)]);
    await a.clock.settle();
    expect(groupAt(c, gid)).toEqual(groupAt(a, gid));
    await sayIn(c, gid, "Thanks");
    for (const phone of [a, b]) expect(await textsAt(phone, gid)).toEqual(["Thanks"]);
  },
);

test.for(["the last one", "the time"])(
  "an admin can be removed whatever epoch they name: %s",
  async (named) => {
    const { a, b, c, gid } = await trio();
    await a.app.groups.admin.groupPromote(groupChat(a, gid), idOf(b));
    await a.clock.skip(minutes(2));
    // Above the largest safe integer, adding one no longer gives reliable distinct numbers, so a
    // removal can't simply count on from there.
    const epoch = named === "the time" ? a.clock.now() + hours(24) : Number.MAX_SAFE_INTEGER;
    const last = { ...groupAt(b, gid), name: "Mine", epoch };
    for (const phone of [a, c]) await sendBody(b, phone, stateBody(b, last, "rename"));
    await a.clock.skip(minutes(2));
    await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(b));
    await a.clock.skip(minutes(2));
    await sayIn(c, gid, "Without him");
    expect([await textsAt(a, gid), await textsAt(b, gid)]).toEqual([["Without him"], []]);
    for (const phone of [a, c]) expect(groupAt(phone, gid).members).toEqual([a, c].map(idOf));
  },
);

test("a contact's group takes the place of a stranger's who was quicker, and nobody's takes that of a contact", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  for (const contact of [a, d]) await c.app.contacts.addContact("", "", idOf(contact));
  const gid = await makeGroup(a, [b, d]);
  const forge = (by: typeof b) => {
    // Epoch 90 is well above the real group's, so the outcome has to rest on who is a contact and
    // not on the higher number.
    const forged = { ...groupAt(b, gid), members: [idOf(by), idOf(c)], admins: [idOf(by)], epoch: 90 };
    return sendBody(by, c, stateBody(by, forged, "add"));
  };
  await forge(b);
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(c)]);
  await a.clock.settle();
  await forge(d);
  expect(groupAt(c, gid)).toEqual(groupAt(a, gid));
});

test("nobody comes before the first state of a group that began with a text", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [b]);
  await sendBody(a, c, { grp: { id: gid, e: 5 }, mid: "w1", text: "Ahoy" });
  const group = { ...groupAt(a, gid), members: [a, b, c].map(idOf), epoch: 5 };
  await sendBody(a, c, stateBody(a, group, "add"));
  const forged = { ...group, members: [d, c].map(idOf), admins: [idOf(d)], epoch: 3 };
  // Once the "add" is settled at epoch 5, 3 is out of date at once. 6 gets past that check, but d
  // is neither admin nor member of the settled group.
  for (const epoch of [3, 6]) await sendBody(d, c, stateBody(d, { ...forged, epoch }, "rename"));
  expect(groupAt(c, gid)).toMatchObject({ members: group.members, admins: [idOf(a)], epoch: 5 });
});

test("what a group is for is settled by its first state, and one that only holds a call takes no messages", async () => {
  const { a, b, gid } = await trio();
  const hidden = { flags: callOnly + 1, echo: { hd: "sailors", k: "key", tp: [] } };
  await sendBody(a, b, stateBody(a, { ...groupAt(a, gid), ...hidden, epoch: 2 }, "polls"));
  // The epoch moves to 2 and the 1 in the flags stays, so the later state counts while its
  // call-only part and its echo are dropped.
  expect(groupAt(b, gid)).toMatchObject({ epoch: 2, flags: 1, echo: undefined });
  const call = { ...groupAt(a, gid), id: "call", flags: callOnly };
  await sendBody(a, b, stateBody(a, call, "create"));
  await sendBody(a, b, { grp: { id: "call", e: 1 }, mid: "w1", text: "Unseen" });
  expect(await textsAt(b, "call")).toEqual([]);
  // A text that has begun a group stays where it can be deleted.
  await sendBody(a, b, { grp: { id: "text", e: 1 }, mid: "w2", text: "Seen" });
  // The same state made a call-only group above; here the text came first, so the flags end up as
  // 0.
  await sendBody(a, b, stateBody(a, { ...call, id: "text" }, "create"));
  expect(groupAt(b, "text")).toMatchObject({ epoch: 1, flags: 0 });
});

test("a takeover holds at the admin who was away, and at a newcomer once another member passes it on", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [b, c]);
  await sayIn(a, gid, "Farewell");
  await a.clock.jump(days(20));
  await a.clock.skip(minutes(1));
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(d)]);
  await a.clock.skip(seconds(30));
  await sayIn(d, gid, "Thanks");
  a.wire.cut();
  await a.clock.jump(days(12));
  await a.clock.skip(minutes(1));
  const { admin } = b.app.groups;
  expect(await admin.groupClaimAdmin(groupChat(b, gid))).toBe(true);
  await admin.groupRename(groupChat(b, gid), "Pirates");
  await a.clock.skip(minutes(1));
  // The newcomer's chat reaches back 12 days, too short to show a's silence, so neither the
  // takeover nor the rename built on it counts there yet. Both are kept, as b is a member.
  expect(groupAt(d, gid).name).toBe("Sailors");
  // Once c passes the takeover on, d weighs the same state again, since a claim that wasn't
  // believed isn't treated as already heard.
  await sayIn(c, gid, "Ahoy");
  a.wire.mend();
  await a.clock.skip(minutes(2));
  for (const phone of [a, c, d])
    expect(groupAt(phone, gid)).toMatchObject({ name: "Pirates", admins: [idOf(a), idOf(b)] });
});
