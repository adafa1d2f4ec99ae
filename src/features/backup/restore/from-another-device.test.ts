/*
 * Checks what a second computer shows after chats have come to it from another one, either by a
 * move or by a sync. `ways` holds both as functions with the same parameters, so one test body can
 * run for each. Their `meanwhile` callback runs between packing and arrival, which lets a test
 * change messages whose old state is already on its way. The tests then compare the receiving side
 * with the sending one, or with fixed texts, and look at the `missed_chats` loss, which has to go
 * once the chats have arrived.
 */
import { expect, test } from "vitest";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { importFile } from "#test/backups.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn } from "#test/groups.ts";
import { linkedTo } from "#test/linked.ts";
import type { Phone } from "#test/phone.ts";

const idOf = ({ app }: Phone) => app.devices.deviceId ?? "";

/** How chats come to another device. `meanwhile`, they are packed already. */
const ways = {
  // The invite has to have reached `to` before `meanwhile` runs, and is accepted only afterwards.
  // What the callback does thus falls between the offer and the transfer.
  async move(from: Phone, to: Phone, meanwhile = async () => {}) {
    await from.app.linking.transfer.startHistorySend(idOf(to));
    await to.app.until(() => to.app.linking.transfer.invite !== undefined);
    await meanwhile();
    await to.app.linking.transfer.acceptTransferInvite();
    await to.app.until(() => to.app.linking.transfer.engine?.phase === "done");
  },
  // Accepting is started but not awaited at first, since the steps after it have to run while it
  // is pending. `holdsFiles` is set on the sender once it is sealing, and lifted after
  // `meanwhile`, so that the file can't arrive before the changes are made.
  async sync(from: Phone, to: Phone, meanwhile = async () => {}) {
    await from.app.linking.sync.startLinkedSync(idOf(to), "New");
    await from.clock.settle();
    const syncing = to.app.linking.sync.acceptSyncInvite();
    await from.app.until(() => from.app.linking.sync.deviceSync?.stage === "sealing");
    from.rtc.holdsFiles = true;
    await from.clock.skip(seconds(2));
    await meanwhile();
    from.rtc.holdsFiles = false;
    await from.clock.skip(seconds(5));
    await syncing;
  },
};

/** Changes and takes back what the user has written there, and opens what the other one has sent for one look. */
async function changeAll({ app }: Phone, chat: Conversation): Promise<void> {
  // Both sides write the same texts into each chat, so the text alone would be ambiguous: `mine`
  // picks the side. The cast hides a missing message, so the texts must be there before this is
  // called.
  const find = (wanted: string, mine = true) =>
    chat.messages.find((message) => message.mine === mine && message.text === wanted) as Message;
  await app.messages.editMessage(chat, find("edited"), "new words");
  await app.messages.unsend(chat, find("unsent"));
  await app.messages.burnViewOnce(chat, find("one look", false));
}

test.each(["move", "sync"] as const)(
  "what is taken back, edited or opened once during a %s isn't as before on the new computer",
  {
    timeout: 90_000,
  },
  async (way) => {
    const { a: old, b: friend } = await friends();
    const gid = await makeGroup(old, [friend]);
    await old.clock.skip(minutes(1));
    // A direct chat is looked up by the person at the other end: for the friend that is `old`, for
    // `old` and `fresh` it is the friend.
    const chatsOf = (phone: Phone) => [chatOf(phone, phone === friend ? old : friend), groupChat(phone, gid)];
    for (const phone of [old, friend])
      for (const chat of chatsOf(phone)) {
        // Two phones write four messages into each of two chats, 16 in all, so each kind of change
        // is tried on both sides, in a direct chat and in a group.
        for (const text of ["edited", "unsent", "stays"]) await phone.app.outgoing.sendMessage(chat, text);
        await phone.app.outgoing.sendMessage(chat, "one look", { viewOnce: true });
      }
    await old.clock.skip(minutes(20));
    const fresh = await linkedTo(old);
    await old.clock.skip(minutes(1));

    await ways[way](old, fresh, async () => {
      for (const phone of [old, friend]) for (const chat of chatsOf(phone)) await changeAll(phone, chat);
      await old.clock.skip(seconds(10));
    });
    await old.clock.skip(minutes(1));
    // System lines are left out, and after a sync the messages for one look too, so `viewed` on
    // those is compared only for a move. The direct chat comes before the group on either phone,
    // which keeps the two lists in the same order.
    const storedOn = async (phone: Phone) => {
      const chats = chatsOf(phone).map(({ contact }) => phone.app.messageStore.loadAllMessages(contact.id));
      return (await Promise.all(chats))
        .flat()
        .filter(({ system, viewOnce }) => !system && !(viewOnce && way === "sync"))
        .map(({ edited, mine, text, viewed }) => ({ edited, mine, text, viewed }));
    };
    expect(await storedOn(fresh)).toEqual(await storedOn(old));
  },
);

test.each(["move", "sync"] as const)(
  "a computer that was only linked says that the others have more, until a %s has brought it",
  async (way) => {
    const { a: old, b: friend } = await friends();
    await say(friend, old, "before");
    const fresh = await linkedTo(old);
    const isMissing = () => fresh.app.losses.has("missed_chats");
    // Checked before anything is brought over, or the false at the end would also pass if the loss
    // had never been noted.
    expect(isMissing()).toBe(true);
    await ways[way](old, fresh);
    await old.clock.settle();
    expect([isMissing(), chatOf(fresh, friend).messages.length]).toEqual([false, 1]);
  },
);

test("whoever is back with their words and a backup is told that their other computer has what came since", async () => {
  const { a: broken, b: friend } = await friends();
  const other = await broken.another();
  await broken.clock.skip(minutes(1));
  // Exported before the friend writes "since", so the backup can't contain that message.
  const path = await broken.app.backups.archives.exportBackupToFile();
  const words = broken.app.onboarding.recoveryPhrase.join(" ");
  await broken.stop();
  await say(friend, other, "since");
  await other.clock.skip(minutes(30));
  const fresh = await broken.beside();
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  await importFile(fresh, path);
  await fresh.clock.skip(minutes(1));
  // The chat is back but empty: "since" reached the account after the export, and the import alone
  // must not clear the loss.
  expect([fresh.app.losses.has("missed_chats"), chatOf(fresh, friend).messages.length]).toEqual([true, 0]);
  await ways.sync(other, fresh);
  expect([fresh.app.losses.has("missed_chats"), chatOf(fresh, friend).messages.length]).toEqual([false, 1]);
});

test("what a friend takes back during a move stays away from a computer that has had it already, although they are off", async () => {
  const { a: old, b: friend, atA, atB } = await friends();
  const gid = await makeGroup(old, [friend]);
  await old.clock.skip(minutes(1));
  const fresh = await linkedTo(old);
  const unsent = [await say(friend, old, "unsent"), await sayIn(friend, gid, "unsent")] as const;
  await old.clock.skip(minutes(1));
  // A chat that doesn't exist gives undefined rather than an empty list, so the last check fails
  // if a whole chat is gone instead of just its message.
  const textsThere = () =>
    [fresh.app.conversations.byAccount(atA.contact.accountId ?? ""), groupChat(fresh, gid)].map((chat) =>
      chat?.messages.flatMap(({ system, text }) => (system ? [] : text)),
    );
  expect(textsThere()).toEqual([["unsent"], ["unsent"]]);
  await ways.move(old, fresh, async () => {
    await friend.app.messages.unsend(atB, unsent[0]);
    await friend.app.messages.unsend(groupChat(friend, gid), unsent[1]);
    // Gives `fresh` time to hear of it before the older copy arrives. The friend is stopped next
    // and can't be asked again, so what `fresh` already knows has to be enough.
    await old.clock.skip(minutes(1));
    await friend.stop();
  });
  expect(textsThere()).toEqual([[], []]);
});

test("a new computer hears too what was taken back while the old one was off for weeks", async () => {
  const { a: old, b: friend, atA, atB } = await friends();
  const unsent = await say(friend, old, "unsent");
  await say(friend, old, "stays");
  await old.clock.skip(minutes(1));
  await old.stop();
  await friend.app.messages.unsend(atB, unsent);
  // Five rounds of a week each, about 35 days, pass while `old` is off.
  for (let week = 0; week < 5; week++) {
    await friend.clock.skip(minutes(1));
    await friend.clock.jump(hours(24 * 7));
  }
  // The friend is off before `old` starts and comes back only after the move, so the two are never
  // on together until `fresh` has the chats.
  await friend.stop();
  await old.start();
  const fresh = await linkedTo(old);
  await ways.move(old, fresh);
  await friend.start();
  await old.clock.skip(minutes(2));
  const there = fresh.app.conversations.byAccount(atA.contact.accountId ?? "");
  expect(there?.messages.map(({ text }) => text)).toEqual(["stays"]);
});

test.each(["move", "sync"] as const)(
  "after a %s each group begins once, above its messages, and the chats are in their order",
  async (way) => {
    const { a: old, b: friend } = await friends();
    const groups = [await makeGroup(friend, [old], "Sailors"), await makeGroup(friend, [old], "Divers")];
    await old.clock.skip(minutes(1));
    // A minute between the groups gives them distinct times: "Divers" is newer than "Sailors", and
    // the direct chat written to afterwards is the newest.
    for (const gid of groups) {
      await sayIn(friend, gid, "from a friend");
      await old.clock.skip(minutes(1));
    }
    await say(friend, old, "last of all");
    await old.clock.skip(minutes(20));
    const fresh = await linkedTo(old);
    await old.clock.skip(minutes(1));
    await ways[way](old, fresh);
    // Each row is a chat's name followed by its texts from the top. System lines stay in, so one
    // that came twice or in the wrong place makes the rows differ.
    const listed = ({ app }: Phone) =>
      app.conversations.chatConversations
        .filter(({ contact }) => !app.contacts.isOfficial(contact.accountId))
        .map(({ contact: { nickname }, messages }) => [nickname, ...messages.map(({ text }) => text)]);
    // Taken before the restart, to see what is shown right after the transfer. Sorted, because the
    // order of the chats is compared only after both have restarted; the order within each chat
    // still counts here.
    const atOnce = listed(fresh).sort();
    for (const phone of [old, fresh]) await phone.restart();
    expect(listed(fresh)).toEqual(listed(old));
    expect(atOnce).toEqual(listed(old).sort());
  },
);
