/*
 * Checks how a new device learns the people and groups of its account from the devices that are
 * already on it. Phones are linked or given the words, questions are lost on the way, and groups
 * are changed by devices that can't sign or by people who leave. Each test then looks at what the
 * new device holds after a while. The last one needs no phones, and calls the functions that cut
 * and read the lists directly.
 */
import { expect, test } from "vitest";
import { noLimit } from "#net/channel/relay-item.ts";
import { befriendAll } from "#test/calls/group-calls.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { groupChat, makeGroup, trio } from "#test/groups.ts";
import { linkedTo, scan } from "#test/linked.ts";
import { phones } from "#test/phone.ts";
import { pagesOf, partsOf, readPage } from "./roster-pages.ts";

/**
 * The id of the account, so that two devices of one user give the same.
 */
const idOf = ({ app }: { app: { relayAccountId: string | undefined } }) => app.relayAccountId ?? "";

test("a new device knows the account's people and groups as they are on the others, and no stranger", async () => {
  const [a, b, c, stranger] = await phones(4, { registered: true });
  await befriendAll(a, b, c);
  const gid = await makeGroup(a, [b, c]);
  const atA = a.app.conversations.byAccount(idOf(b));
  if (atA) await a.app.contacts.renameContact(atA, "Bea");
  await a.app.blocks.setBlocked(idOf(c), true);
  await stranger.app.contacts.addContact("", "", idOf(a));
  const request = stranger.app.conversations.byAccount(idOf(a));
  if (request) await stranger.app.outgoing.sendMessage(request, "let me in");
  await a.clock.settle();
  // Checked first, since the stranger's absence on the new device shows nothing unless a really
  // had the request.
  expect(a.app.requests.isRequest(idOf(stranger))).toBe(true);

  const device = await a.beside();
  // Scanned now but polled only further down. In between b writes to the account, and the new
  // device finds that message on its arrival.
  await scan(a, await device.app.linking.newDevice.beginDeviceLink());
  await a.clock.settle();
  // It waits at the relay, and begins a chat before the new device can ask for anything.
  const atB = b.app.conversations.byAccount(idOf(a));
  if (atB) await b.app.outgoing.sendMessage(atB, "first of all");
  await b.clock.settle();
  await device.app.linking.newDevice.pollDeviceLink();
  await device.clock.skip(seconds(5));

  const { blocks, contacts, conversations, groups, requests } = device.app;
  const chat = conversations.byAccount(idOf(b));
  expect(chat && contacts.contactDisplay(chat.contact)).toBe(":Bea");
  expect(chat?.messages.map(({ text }) => text)).toEqual(["first of all"]);
  // b's chat began with a message, before the list of people came. It must still count as one with
  // a known person, not as a request.
  expect([requests.isRequest(idOf(b)), blocks.isBlocked(idOf(c))]).toEqual([false, true]);
  expect(conversations.byAccount(idOf(stranger))).toBeUndefined();
  expect(groups.groupOf(gid)).toMatchObject({ name: "Sailors", epoch: 1 });
});

test("a new device whose question got lost asks once more", async () => {
  const [a, b] = await phones(2, { registered: true });
  await befriendAll(a, b);
  await makeGroup(a, [b]);
  const device = await a.beside();
  await scan(a, await device.app.linking.newDevice.beginDeviceLink());
  // Set after the scan, so that the link is made and the loss falls on what follows. After five
  // seconds there is no group yet; the second question brings it within the next forty.
  a.relay.test.drop(idOf(a), 3);
  await device.app.linking.newDevice.pollDeviceLink();
  await device.clock.skip(seconds(5));
  expect(device.app.groups.all).toEqual([]);
  await device.clock.skip(seconds(40));
  expect(device.app.groups.all).toHaveLength(1);
});

test("a chat that begins while the question is lost doesn't keep a device with the words from asking once more", async () => {
  const [a, b] = await phones(2, { registered: true });
  await befriendAll(a, b);
  await makeGroup(a, [b]);
  a.relay.test.drop(idOf(a), 3);
  const device = await a.another();
  // This gives the device a chat of its own before any answer, which must not be taken as a sign
  // that it already knows the account.
  await device.app.contacts.addContact("", "", idOf(b));
  expect(device.app.groups.all).toEqual([]);
  await device.clock.skip(seconds(40));
  expect(device.app.groups.all).toHaveLength(1);
});

test("a new device knows a group although a device without the words changed it last, and so couldn't sign", async () => {
  const { a, gid } = await trio();
  const laptop = await linkedTo(a);
  // The group was made at epoch 1, and this rename makes it 2. The laptop lacks the words, so the
  // new device has to accept that state without the account's signature.
  await laptop.app.groups.admin.groupRename(groupChat(laptop, gid), "Divers");
  await a.clock.skip(seconds(5));
  const tablet = await a.another();
  await a.clock.skip(seconds(20));
  expect(tablet.app.groups.groupOf(gid)).toMatchObject({ name: "Divers", epoch: 2 });
});

test("a new device knows groups whose last change was signed with earlier words, or made by somebody who left", async () => {
  const { a, b, c, gid } = await trio();
  const left = await makeGroup(a, [b, c], "Divers");
  await c.app.groups.admin.groupLeave(groupChat(c, left));
  expect(await a.app.accountPin.setVelmuraPin("246813")).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  const { newWords } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), "246813")).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(5));
  const { groups } = (await linkedTo(a)).app;
  // The first group still has its three members under the earlier words. The second has 3 - 1 = 2,
  // and its last change is by c, who is no longer in it.
  expect([gid, left].map((id) => groups.groupOf(id)?.members.length)).toEqual([3, 2]);
});

test("a linked device changes no group in the name of somebody else", async () => {
  const { a, b, c, gid } = await trio();
  const laptop = await linkedTo(b);
  const { group } = groupChat(laptop, gid);
  const members = group.members.filter((member) => member !== idOf(c));
  // A state that leaves out c and is far ahead at epoch 5000, yet names a as the one who made it.
  const { e, meta } = laptop.app.groups.states.forOwnDevice({ ...group, members, epoch: 5000 });
  expect(meta.by).toBe(idOf(a));
  const { linking, selfSync } = laptop.app;
  const told = { op: "roster_groups", i: 0, of: 1, list: [{ g: gid, e, meta }] };
  // Told in both ways open to a linked device: as an answer with groups, directly to b's phone,
  // and then as a change copied between own devices.
  await linking.signals.sendXf(b.app.devices.deviceId ?? "", told, { late: noLimit });
  await selfSync.selfSyncSent(idOf(a), { grp: { id: gid, e }, meta });
  await b.clock.skip(seconds(5));
  await a.app.groups.admin.groupRename(groupChat(a, gid), "Divers");
  await b.clock.skip(seconds(5));
  // Had b taken epoch 5000, a's real rename to epoch 2 would have come too late. Epoch 2 with all
  // the members shows that neither message was believed.
  expect(groupChat(b, gid).group).toMatchObject({ name: "Divers", epoch: 2, members: group.members });
});

test("people travel in pages and groups by size, and what can't be read is left out", () => {
  const people = Array.from({ length: 250 }, (_, n) => ({ a: `account${n}` }));
  expect(pagesOf(people).map(({ length }) => length)).toEqual([100, 100, 50]);
  expect(pagesOf([])).toEqual([[]]);
  const group = (length: number) => ({ g: "gid", e: 1, meta: { name: "x".repeat(length) }, sig: "" });
  const sizes = [60_000, 30_000, 10_000, 10_000].map(group);
  // A part holds up to 49,152 characters. The first group is longer, but a group is never cut, so
  // it goes alone. 30,000 and 10,000 fit together; another 10,000 would make over 50,000 and
  // begins the third part.
  expect(partsOf(sizes).map(({ length }) => length)).toEqual([1, 2, 1]);
  const list = [{ a: "../../x" }, { a: "account", n: "x".repeat(81), b: "yes" }, 7, ...people];
  expect(readPage({ list })?.slice(0, 2)).toEqual([{ a: "account" }, { a: "account0" }]);
  // The list is cut to 100 before it is read: three odd entries and 97 people. The bad account and
  // the 7 fall out, which leaves 98. A name of 81 characters costs only the name, not the entry.
  expect([readPage({ list })?.length, readPage({ list: "all" })]).toEqual([98, undefined]);
});
