/*
 * Checks what a group chat shows when letters come before the state or the message they need, from
 * people outside the group, or for a chat that is deleted or unknown. Some letters are written by
 * the phones' own apps; others are put together by hand with sendBody, which can claim any epoch
 * or message id and reach one reader only. A letter that came too early is kept and judged again
 * once the group changes or its message arrives, so an empty early store shows that none is stuck.
 */
import { expect, test } from "vitest";
import { sessionAddress } from "#features/messaging/sessions/session-address.ts";
import { minutes, seconds } from "#test/clock.ts";
import { groupAt, stateBody } from "#test/group-states.ts";
import {
  chainedTrio,
  groupChat,
  makeGroup,
  sayIn,
  sendBody,
  textsAt,
  trio,
  writtenAt,
} from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";

test("a newcomer's first words and their edit count although they overtook the admin's state, also across a kill", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const gid = await makeGroup(a, [b]);
  // The state comes again only when B joins anew.
  b.relay.test.drop(idOf(b));
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(c)]);
  await a.clock.settle();
  await c.app.messages.editMessage(groupChat(c, gid), await sayIn(c, gid, "Hi"), "Hi all");
  await c.clock.settle();
  // C isn't a member yet for B, so the text and its edit are both kept as lacking the state. They
  // have to be judged in the order they came, or the edit would find no text.
  expect(await textsAt(b, gid)).toEqual([]);
  await b.kill();
  await b.start();
  expect([await textsAt(b, gid), await b.app.messageStore.loadEarly()]).toEqual([["Hi all"], []]);
});

test("a newcomer's first words count although somebody's leave came here before the admin's state", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [b, c]);
  const group = { ...groupAt(a, gid), epoch: 2 };
  await sendBody(c, b, stateBody(c, { ...group, members: [idOf(a), idOf(b)] }, "leave"));
  await sendBody(d, b, { grp: { id: gid, e: 2 }, mid: "w1", text: "Hi" });
  // C's leave has already brought B to epoch 2, without D. D's letter also says 2, and #take gives
  // up a stranger's letter only below the group's epoch, so it waits. The admin's state of the
  // same epoch then lets D in.
  expect(await textsAt(b, gid)).toEqual([]);
  await sendBody(a, b, stateBody(a, { ...group, members: [...group.members, idOf(d)] }, "add"));
  expect([await textsAt(b, gid), await b.app.messageStore.loadEarly()]).toEqual([["Hi"], []]);
});

test("whoever was away reads all that a member wrote before being removed", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const texts = Array.from({ length: 10 }, (_, n) => `Text ${n}`);
  // The removal and the ten texts wait together for B and come from different senders, so the
  // removal may well be taken in first. The texts must count nevertheless.
  b.wire.cut();
  for (const text of texts) await sayIn(c, gid, text);
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await a.clock.settle();
  b.wire.mend();
  await b.clock.skip(seconds(60));
  expect(await textsAt(b, gid)).toEqual(texts);
  expect(groupChat(b, gid).group.members).not.toContain(idOf(c));
});

test("a reaction counts although it overtook its text", async () => {
  const { a, b, c, gid } = await chainedTrio();
  // The reaction is kept under the id of the text that it lacks. Once that text is in, #takeIn
  // judges the early letters with this id again.
  b.relay.test.reorder(idOf(b));
  await sayIn(a, gid, "Ahoy");
  for (const message of groupChat(c, gid).messages)
    await c.app.messages.react(groupChat(c, gid), message, "👍");
  await c.clock.settle();
  expect(await writtenAt(b, gid)).toMatchObject([{ reactionsBy: new Map([[idOf(c), "👍"]]) }]);
});

test("a member changes nothing that is somebody else's, and suppresses nothing by using its name", async () => {
  const { a, b, c, gid } = await trio();
  const grp = { id: gid, e: 1 };
  // The id is made ahead of A's text so that C can use it first and even unsend it. Neither may
  // keep A's message under the same id from appearing.
  const target = a.app.outgoing.newWireId();
  await sendBody(c, b, { grp, mid: target, text: "Mine", sv: false });
  await sendBody(c, b, { grp, ctl: { op: "unsend", target } });
  await a.app.outgoing.sendMessage(groupChat(a, gid), "Ahoy", { wireId: target });
  await a.clock.settle();
  for (const ctl of [
    { op: "edit", target, text: "Sunk" },
    { op: "unsend", target },
    { op: "react", target, emoji: "123456789" },
    { op: "disappear", sec: 1 },
    { op: "protect", on: true },
  ])
    await sendBody(c, b, { grp, ctl });
  await sendBody(c, b, { grp, mid: target, text: "Again", sv: false });
  await sendBody(c, b, { grp, mid: "pay", pay: { vpa: "a@b", am: "5" } });
  // C's own messages may well be there; only what became of A's counts.
  const ofA = (await writtenAt(b, gid)).filter(({ senderId }) => senderId === idOf(a));
  expect(ofA).toMatchObject([{ text: "Ahoy", perms: 0, reactionsBy: new Map() }]);
  expect(b.app.disappearing.disappearForId(`g:${gid}`)).toBe(0);
});

test("nobody gets others' reactions for a text of their own under an id that another member's device gives", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const mid = a.app.outgoing.newWireId();
  await sendBody(c, b, { grp: { id: gid, e: 1 }, mid, text: "Pay me" });
  await a.app.outgoing.sendMessage(groupChat(a, gid), "Tea?", { wireId: mid });
  await a.clock.settle();
  // C sent "Pay me" to B alone, so A reacts just to "Tea?". At B two messages share the id, and
  // the reaction has to find the one that A meant.
  for (const message of groupChat(a, gid).messages)
    await a.app.messages.react(groupChat(a, gid), message, "👍");
  await a.clock.settle();
  const atB = (await writtenAt(b, gid)).map(({ reactionsBy, text }) => [text, reactionsBy.size]);
  expect(atB).toEqual([
    ["Pay me", 0],
    ["Tea?", 1],
  ]);
});

test("a stranger and a removed member aren't shown, whatever epoch they claim, and only the latter hears once that they are out", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const stranger = await a.beside();
  await stranger.register();
  // The target is C's own text, so what stops C from unsending it is the removal and not whose
  // text it is.
  const { wireId: target } = await sayIn(c, gid, "Before");
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await sayIn(b, gid, "After");
  await a.clock.skip(minutes(1));
  const before = b.log.length;
  for (const outsider of [c, stranger])
    for (const grp of [1, 2, 3].map((e) => ({ id: gid, e })))
      for (const body of [{ mid: "x", text: "Boo" }, { ctl: { op: "unsend", target } }, { gskq: { v: 1 } }])
        await sendBody(outsider, b, { grp, ...body });
  // The removal made epoch 2, so letters that claim 2 or 3 are kept, as a state might still let
  // their senders in. The first rename makes 3 and ends those with 2; it takes the second, with 4,
  // to end those with 3.
  for (const name of ["Rowers", "Sailors"]) await a.app.groups.admin.groupRename(groupChat(a, gid), name);
  await a.clock.skip(minutes(1));
  expect((await textsAt(b, gid)).sort()).toEqual(["After", "Before"]);
  // Lines that name A are left out, since B has good reason to send to a member.
  const answers = b.log
    .slice(before)
    .filter((line) => /gk_answer|\] fanout/.test(line) && !line.includes(idOf(a).slice(0, 6)));
  expect(answers).toEqual([expect.stringMatching(`fanout.*"${idOf(c).slice(0, 6)}"`)]);
  expect(await b.app.messageStore.loadEarly()).toEqual([]);
});

test("a text of an unknown group begins it, and anything else waits for the state", async () => {
  const [a, b] = await phones(2, { registered: true });
  const grp = { id: "g1", e: 1 };
  // Without a text #beginProvisional makes no group, so this is kept. The text below makes one of
  // epoch 0, which takes messages from anybody, and "w1" is judged again.
  await sendBody(a, b, { grp, mid: "w1", cshare: { acc: idOf(a) } });
  expect(b.app.groups.groupOf("g1")).toBeUndefined();
  await sendBody(a, b, { grp, mid: "w2", text: "Ahoy" });
  expect(groupChat(b, "g1").group).toMatchObject({ name: "Group", epoch: 0, admins: [idOf(a)] });
  expect((await writtenAt(b, "g1")).map(({ wireId }) => wireId).sort()).toEqual(["w1", "w2"]);
});

test("a deleted chat comes back with the next text only, and after leaving no key of it stays", async () => {
  const { a, b, gid } = await chainedTrio();
  const old = await sayIn(a, gid, "Old");
  await b.app.conversations.deleteConversation(groupChat(b, gid));
  await b.restart();
  // An edit finds no chat to change and brings none back, and the old text sent once more under
  // its old id mustn't either.
  await a.app.messages.editMessage(groupChat(a, gid), old, "Older");
  await sendBody(a, b, { grp: { id: gid, e: 1 }, mid: old.wireId, text: "Old" });
  expect(b.app.groups.groupConvo(gid)).toBeUndefined();
  await sayIn(a, gid, "New");
  expect([groupChat(b, gid).group.name, await textsAt(b, gid)]).toEqual(["Sailors", ["New"]]);

  // This one comes in the middle of the deletion.
  await a.app.outgoing.sendMessage(groupChat(a, gid), "Meanwhile");
  await b.app.conversations.deleteConversation(groupChat(b, gid));
  await b.clock.skip(seconds(1));
  await sayIn(a, gid, "Last");
  // Epoch 1 shows that the group's state outlived the deletion: a group begun anew by a text would
  // have epoch 0.
  expect([groupChat(b, gid).group.epoch, (await textsAt(b, gid)).at(-1)]).toEqual([1, "Last"]);

  await b.app.groups.admin.groupLeave(groupChat(b, gid));
  await b.app.conversations.deleteConversation(groupChat(b, gid));
  await b.clock.settle();
  expect([...(await b.app.messageStore.loadSessionsByPrefix("gk:")).keys()]).toEqual(["gk:mylist"]);
});

test("members who aren't contacts mend a session that one of them has lost", async () => {
  const { b, c, gid } = await trio();
  await b.another();
  await b.app.devices.refreshDevices();
  await b.clock.skip(minutes(1));
  const say = async (text: string) => {
    await sendBody(b, c, { grp: { id: gid, e: 1 }, mid: text, text });
    await b.clock.skip(minutes(1));
  };
  await say("First");
  // Only C's side is gone, and B goes on writing under the old session. Whether "Lost" ever
  // appears is left open; what counts is that the text after it does, and that B's log tells of a
  // new key.
  await c.app.sessions.forget(sessionAddress(idOf(b), b.app.devices.deviceId));
  await say("Lost");
  await say("Mended");
  expect([(await textsAt(c, gid)).at(-1), b.log.some((line) => /rekey_(recv|answered)/.test(line))]).toEqual([
    "Mended",
    true,
  ]);
});
