/*
 * Checks that changes made to messages after they were sent, such as reactions, edits, payments
 * and opened view-once texts, reach the user's other device by a transfer or a sync. Friends and
 * groups are set up first, then the clock is moved far enough that a new or returning device lacks
 * the changes. After one run the texts and reactions are compared, and a second sync has to find
 * nothing left to give, which shows that the first was complete.
 */
import { expect, test } from "vitest";
import { decodePayRequest } from "#records/cards/pay-request.ts";
import type { Message } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn, writtenAt } from "#test/groups.ts";
import { linkedTo } from "#test/linked.ts";
import type { Phone } from "#test/phone.ts";
import { syncLine } from "./sync-line.ts";

const idOf = ({ app }: Phone) => app.devices.deviceId ?? "";

/**
 * Both take the giving or asking device first and return once the exchange is over, so a test can
 * pick one by its name.
 */
const ways = {
  async transfer(from: Phone, to: Phone) {
    await from.app.linking.transfer.startHistorySend(idOf(to));
    await to.app.until(() => to.app.linking.transfer.invite !== undefined);
    await to.app.linking.transfer.acceptTransferInvite();
    await to.app.until(() => to.app.linking.transfer.engine?.isOver === true);
  },
  async sync(from: Phone, to: Phone) {
    const [asks, accepts] = [from, to].map(({ app }) => app.linking.sync);
    await asks?.startLinkedSync(idOf(to), "Tablet");
    await to.app.until(() => accepts?.syncInvite !== undefined);
    // Not awaited yet, because the clock has to move on while the sync runs.
    const going = accepts?.acceptSyncInvite();
    await from.clock.skip(seconds(1));
    await going;
  },
};

test.each(["transfer", "sync"] as const)(
  "a new device gets the reactions of before, also to texts that it has already (%s)",
  async (way) => {
    const { a, b } = await friends();
    const gid = await makeGroup(a, [b]);
    const react = async (phone: Phone, chat: ReturnType<typeof chatOf>, emoji: string) => {
      // System lines are passed over, so the reaction goes to the last text that somebody wrote.
      const last = chat.messages.findLast(({ system }) => !system);
      if (last) await phone.app.messages.react(chat, last, emoji);
      await phone.clock.settle();
    };
    await sayIn(a, gid, "ahoy");
    for (const [phone, emoji] of [
      [a, "👍"],
      [b, "🙏"],
    ] as const)
      await react(phone, groupChat(phone, gid), emoji);
    // After this gap the new device doesn't get the earlier texts by itself: the check below finds
    // just the one that is said next.
    await a.clock.skip(minutes(20));
    // The friend sends this one to the new device as well.
    await say(b, a, "just now");
    await react(a, chatOf(a, b), "😂");
    const device = await linkedTo(a);
    await a.app.devices.refreshDevices();
    expect(chatOf(device, b).messages.map(({ text }) => text)).toEqual(["just now"]);
    // The group is known there by now, and what was said in it isn't.
    await device.app.until(() => device.app.groups.groupConvo(gid) !== undefined);

    // The new device has "just now" already but not its reaction, and of the group it lacks the
    // text as well. So this covers both a change to a known message and a message that comes with
    // its reactions.
    await ways[way](a, device);
    await a.clock.settle();
    expect(chatOf(device, b).messages.at(-1)?.reaction).toBe("😂");
    const inGroup = groupChat(device, gid).messages.find(({ text }) => text === "ahoy");
    expect([...(inGroup?.reactionsBy.values() ?? [])].sort()).toEqual(["👍", "🙏"]);

    await ways.sync(a, device);
    const { deviceSync } = device.app.linking.sync;
    expect(deviceSync && syncLine(deviceSync)).toBe("Done — both devices already had everything.");
  },
);

test("a sync brings edits and payments to a computer that was off for over a month, and uses up there what was opened here", async () => {
  const { a, atA, atB, b } = await friends();
  const gid = await makeGroup(a, [b]);
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  const mine = await say(a, b, "Kpet");
  const theirs = await say(b, a, "Teh end");
  const inGroup = [await sayIn(a, gid, "Kpet"), await sayIn(b, gid, "Teh end")] as const;
  await say(b, a, "As it was");
  await b.app.cards.payments.sendPayRequest(atB, "Rent", "b@okbank", 150);
  for (const chat of [atB, groupChat(b, gid)])
    await b.app.outgoing.sendMessage(chat, "Read once", { viewOnce: true });
  await a.clock.skip(minutes(1));
  // The tablet stops after it could get the first wording and before the edits, the payments and
  // the opening of the view-once texts. What it knows from here on is out of date.
  await tablet.stop();
  for (const request of atA.messages.filter(({ mediaKind }) => mediaKind === "pay"))
    await a.app.cards.payments.markPaid(atA, request);
  await a.app.messages.editMessage(atA, mine, "Kept");
  await a.app.messages.editMessage(groupChat(a, gid), inGroup[0], "Kept");
  await b.app.messages.editMessage(atB, theirs, "The end");
  await b.app.messages.editMessage(groupChat(b, gid), inGroup[1], "The end");
  await a.clock.skip(minutes(1));
  for (const chat of [atA, groupChat(a, gid)])
    for (const message of chat.messages.filter(({ viewOnce }) => viewOnce))
      await a.app.messages.burnViewOnce(chat, message);
  await a.clock.skip(minutes(1));
  // Thirty-five days, so that the changes no longer wait for the tablet when it starts.
  await a.clock.jump(hours(35 * 24));
  // The friend tells nobody any more.
  b.wire.cut();
  await tablet.start();
  await a.clock.skip(minutes(10));

  await ways.sync(tablet, a);
  await a.clock.settle();
  // A payment request is compared by whether it is paid, as its text is an encoded card.
  const textOf = ({ mediaKind, text }: Message) =>
    mediaKind === "pay" ? `paid: ${decodePayRequest(text).paid}` : text;
  const textsOf = (messages: readonly Message[]) => messages.map(textOf).sort();
  // The empty text is the view-once message that was opened on the phone. It stays as an entry,
  // but its words are gone.
  expect(textsOf(await storedAt(tablet, b))).toEqual(["", "As it was", "Kept", "The end", "paid: true"]);
  expect(textsOf(await writtenAt(tablet, gid))).toEqual(["", "Kept", "The end"]);
  // Looks at the open chat as well, since a sync that changed just the stored messages would leave
  // the old wording on the screen.
  expect(textsOf(chatOf(tablet, b).messages)).toEqual(["", "As it was", "Kept", "The end", "paid: true"]);

  await ways.sync(tablet, a);
  const { deviceSync } = tablet.app.linking.sync;
  expect(deviceSync && syncLine(deviceSync)).toBe("Done — both devices already had everything.");
});
