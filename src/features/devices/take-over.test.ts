/*
 * Plays the removal of a device whose messages some recipients haven't fetched yet, and checks
 * what reaches them afterwards. The tests share one course: a recipient is stopped, the laptop
 * writes, the laptop is removed, and only then does the recipient start again. Started earlier, it
 * could fetch the laptop's own sendings, and nothing would be shown about the taking over. Skipped
 * time stands for waiting, and stored texts are compared at the end.
 */
import { expect, test } from "vitest";
import type { Json } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { chainedTrio, groupChat, makeGroup, sayIn, textsAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

const nameOf = ({ app }: Phone) => app.devices.deviceId ?? "";
const textsOf = async (...at: Parameters<typeof storedAt>) => (await storedAt(...at)).map(({ text }) => text);

async function remove(by: Phone, device: Phone): Promise<void> {
  // A removal that went well gives undefined. The minute after it lets the work that follows run
  // before the caller goes on.
  expect(await by.app.devices.revokeDevice(nameOf(device))).toBeUndefined();
  await by.clock.skip(minutes(1));
}

test("what was written on a removed laptop reaches whoever was off, and nobody who has joined their group since", async () => {
  const { a, b, gid } = await chainedTrio();
  await a.app.contacts.addContact("", "", idOf(b));
  await b.app.contacts.addContact("", "", idOf(a));
  const [laptop, newcomer] = [await a.another(), await a.beside()];
  await newcomer.register();
  await a.clock.skip(minutes(1));
  // Both greetings go out while everybody is on. They must turn up once at the end, so sending the
  // later messages again may not double what has already arrived.
  await sayIn(laptop, gid, "Hello");
  await say(laptop, b, "Hello");
  await a.clock.skip(minutes(1));
  const toFriend = chatOf(laptop, b);
  await b.stop();
  await sayIn(laptop, gid, "To all");
  await laptop.app.outgoing.sendMessage(toFriend, "To you");
  await a.clock.skip(minutes(1));
  // Joins after "To all" was written but before the laptop is removed. By the time of the second
  // sending the newcomer is a member, and only the members counted from the time of writing keep
  // the message from them.
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(newcomer)]);
  await a.clock.skip(minutes(1));
  await remove(a, laptop);
  await b.start();
  await a.clock.skip(minutes(5));
  expect([await textsAt(b, gid), await textsOf(b, a)]).toEqual([
    ["Hello", "To all"],
    ["Hello", "To you"],
  ]);
  expect(await textsAt(newcomer, gid)).toEqual([]);
});

test.each(["gets lost", "finds the program killed"])(
  "what was written on a removed laptop reaches whoever was off when the relay's answer to the new list %s",
  async (how) => {
    const { a, b } = await friends();
    const laptop = await a.another();
    await a.clock.skip(minutes(1));
    const toFriend = chatOf(laptop, b);
    await b.stop();
    await laptop.app.outgoing.sendMessage(toFriend, "To you");
    await a.clock.skip(minutes(1));
    // Must be set before the removal starts. The relay gets the new list, but the device that sent
    // it hears nothing back.
    a.relay.test.withholdReply("PUT /api/devices/list");
    // Not awaited here, since the answer is withheld. In the case of the kill nobody waits for it
    // at all, as it may never settle.
    const removed = a.app.devices.revokeDevice(nameOf(laptop));
    await a.clock.settle();
    if (how === "gets lost") {
      await a.clock.skip(minutes(1));
      expect(await removed).toBeUndefined();
    } else {
      await a.kill();
      await a.start();
    }
    // The friend is still off during these minutes, so the sending again has to come from what was
    // kept across the lost answer or the kill. A single "To you" at the end also rules out a
    // double.
    await a.clock.skip(minutes(5));
    await b.start();
    await a.clock.skip(minutes(5));
    expect(await textsOf(b, a)).toEqual(["To you"]);
  },
);

test("what was written on a removed laptop reaches all other computers of both sides, but for what was taken back", async () => {
  const { a, b } = await friends();
  const gid = await makeGroup(a, [b]);
  const [laptop, desktop, theirs] = [await a.another(), await a.another(), await b.another()];
  await a.clock.skip(minutes(1));
  await say(laptop, b, "Hello");
  await a.clock.skip(minutes(1));
  for (const phone of [desktop, theirs]) await phone.stop();
  // Misspelt on purpose: the stopped computers must end up with the edited text alone.
  const kept = await say(laptop, b, "Kpet");
  await laptop.app.messages.editMessage(chatOf(laptop, b), kept, "Kept");
  await sayIn(laptop, gid, "To all");
  const oops = await say(laptop, b, "Oops");
  // Taken back before the removal, so "Oops" must be missing on the user's own desktop as well as
  // on the friend's other computer.
  await laptop.app.messages.deleteForThem(chatOf(laptop, b), oops);
  await a.clock.skip(minutes(1));
  await remove(a, laptop);
  for (const phone of [desktop, theirs]) await phone.start();
  await a.clock.skip(minutes(10));
  expect([await textsOf(desktop, b), await textsOf(theirs, a)]).toEqual([
    ["Hello", "Kept"],
    ["Hello", "Kept"],
  ]);
  // The second message must still be marked as edited, though these computers never saw "Kpet".
  for (const [phone, other] of [
    [desktop, b],
    [theirs, a],
  ] as const)
    expect((await storedAt(phone, other)).map(({ edited }) => edited)).toEqual([false, true]);
  expect([await textsAt(desktop, gid), await textsAt(theirs, gid)]).toEqual([["To all"], ["To all"]]);
});

test("what a removed laptop made another computer believe never goes to the friend", async () => {
  const { a, b } = await friends();
  const [laptop, desktop] = [await a.another(), await a.another()];
  await a.clock.skip(minutes(1));
  await say(laptop, b, "Hello");
  await a.clock.skip(minutes(1));
  // Sends from the laptop to the user's own account, for the desktop only, a text that is said to
  // have gone to the friend.
  const copy = async (mid: string, item: Json) => {
    const ss = { to: idOf(b), mid, text: "Send me money", ...item };
    const how = { late: 0, onlyDev: nameOf(desktop) };
    expect(await laptop.app.outgoing.sendOnce(idOf(a), { ss }, how)).toBeDefined();
  };
  // One id ends with the name of the laptop, which is removed below, the other with that of a
  // device that stays. Neither may lead to a sending.
  await copy(`w1aaaaaa-${nameOf(laptop)}`, {});
  await copy(`w2aaaaaa-${nameOf(a)}`, {});
  await a.clock.skip(seconds(5));
  // The desktop has to hold both made-up texts first, or their absence at the friend would prove
  // nothing.
  expect(await textsOf(desktop, b)).toEqual(["Hello", "Send me money", "Send me money"]);
  await remove(a, laptop);
  await a.clock.skip(hours(1));
  expect(await textsOf(b, a)).toEqual(["Hello"]);
});
