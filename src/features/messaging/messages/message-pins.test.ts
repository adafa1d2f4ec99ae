/*
 * Pins messages on simulated phones and checks which of them show after a restart, a deletion, an
 * emptied chat or a withdrawal in a group. A user's pin is kept under a name made of author and
 * wire id, or under the local id where there is no wire id, and several tests make such names
 * clash. What a group has pinned is known by the wire id alone. Messages further back than the
 * loaded ones are found only after `readOlder`, so it runs before the pins are looked at.
 */
import { expect, test } from "vitest";
import { newGroup } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import { friends } from "#test/friends.ts";
import { groupChat, sayIn, sendBody, trio } from "#test/groups.ts";
import { heard } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { phoneWith } from "#test/one-chat.ts";
import { phones } from "#test/phone.ts";

test("pins stay with their chat until it is emptied", async () => {
  const { a, atA } = await friends();
  const { outgoing } = a.app;
  for (const text of ["one", "two"]) await outgoing.sendMessage(atA, text);
  outgoing.insertSystemNotice(atA, "notice");
  const [one, two, notice] = atA.messages as [Message, Message, Message];
  // `two` is toggled twice and ends up without a pin. The notice is pinned first although it
  // stands last, so the expected order is that of the chat, not that of pinning.
  for (const message of [notice, two, one, two]) await a.app.messagePins.togglePin(atA, message);
  expect(a.app.messagePins.pinnedIn(atA)).toEqual([one, notice]);
  await a.restart();

  const { conversations, messagePins, secureStore } = a.app;
  const chat = conversations.byId(atA.contact.id);
  if (!chat) throw new Error("no chat");
  expect(messagePins.pinnedIn(chat).map(({ text }) => text)).toEqual(["one", "notice"]);
  // `two` has no pin any more but still gets its preview, because `pinnedPreview` searches by wire
  // id and doesn't ask for the user's pins. "elsewhere" matches no message and gets the neutral
  // words.
  const previews = [two.wireId ?? "", "elsewhere"].map((wire) => messagePins.pinnedPreview(chat, wire));
  expect(previews).toEqual(["two", "Pinned message"]);
  for (const message of chat.messages) message.viewOnce = true;
  expect(messagePins.pinnedPreview(chat, two.wireId ?? "")).toBe("Pinned message");
  await conversations.clearChat(chat);
  // The size counts chats, so an emptied chat mustn't leave an empty set behind.
  expect((await secureStore.pins.read()).size).toBe(0);
});

test("a pin is shown however much came after it, and no longer once its message has gone", async () => {
  const old = heard("old", 1);
  // Without a wire id the pin is stored under the message's own id.
  const notice = heard("notice", 2, { wireId: undefined });
  const later = Array.from({ length: 100 }, (_, n) => heard(`later${n}`, 10 + n));
  const [{ app }, chat] = await phoneWith([old, notice, ...later]);
  const pinned = async () => {
    await app.messagePins.readOlder(chat);
    return app.messagePins.pinnedIn(chat).map(({ text }) => text);
  };
  for (const message of [later[99] as Message, notice, old]) await app.messagePins.togglePin(chat, message);
  expect(await pinned()).toEqual(["old", "notice", "later99"]);
  // The message is deleted in the store directly. `pinned` reads the history again, and that
  // replaces what `readOlder` had found before.
  await app.messageStore.deleteMessage(chat.contact.id, old.id, 1);
  expect(await pinned()).toEqual(["notice", "later99"]);
});

test("a new note doesn't take over the pin of one that was deleted before a restart", async () => {
  const [phone] = await phones(1, { registered: true });
  const id = (await phone.app.reruv.createFocus("Notes"))?.contact.id ?? "";
  // The notebook is looked up on each call, because a restart lies between the two.
  const write = async (text: string) => {
    const { conversations, outgoing } = phone.app;
    const notebook = conversations.byId(id);
    if (!notebook) throw new Error("no notebook");
    await outgoing.sendMessage(notebook, text);
    return [notebook, notebook.messages.at(-1) as Message] as const;
  };
  const [notebook, old] = await write("old");
  await phone.app.messagePins.togglePin(notebook, old);
  await phone.app.messages.deleteForMe(notebook, old);
  // What ends the program here leaves the deletion to the next start.
  await phone.restart();
  const [reopened] = await write("new");
  // If the new note got the id of the deleted one while the old pin was still stored, `isPinned`
  // would take it for pinned.
  expect(phone.app.messagePins.pinnedIn(reopened)).toEqual([]);
});

test("whoever reuses the wire id of a pinned message isn't pinned by that, and doesn't speak for the group", async () => {
  const ann = heard("Ann's", 1, { senderId: "ann", wireId: "w1" });
  // The two share a wire id but not a name: "ann|w1" and "eve|w1". Eve's comes after the hundred
  // others and Ann's before them, so both are known only once the older ones have been read.
  const eve = heard("Eve's", 500, { senderId: "eve", wireId: "w1" });
  const later = Array.from({ length: 100 }, (_, n) => heard(`later${n}`, 10 + n));
  const [{ app }, chat] = await phoneWith([ann, ...later, eve]);
  const { messagePins } = app;
  chat.group = { ...newGroup("g", "Sailors", [], [], 1, "ann"), pins: ["w1"] };
  await messagePins.readOlder(chat);
  // A group's pin doesn't say whose "w1" is meant. With two candidates neither is quoted.
  expect.soft(messagePins.pinnedPreview(chat, "w1")).toBe("Pinned message");

  await messagePins.togglePin(chat, ann);
  await messagePins.readOlder(chat);
  expect(messagePins.pinnedIn(chat).map(({ text }) => text)).toEqual(["Ann's"]);
});

test("a pin that was stored by its wire id alone shows, and can be taken off", async () => {
  const message = heard("one", 1, { wireId: "w1" });
  const [{ app }, chat] = await phoneWith([message]);
  // The stored set holds the bare wire id. `namesOf` gives both forms, so `isPinned` finds it, and
  // `togglePin` removes it instead of adding a second name.
  await app.secureStore.pins.save(new Map([[chat.contact.id, new Set(["w1"])]]));
  await app.messagePins.load();
  expect(app.messagePins.isPinned(chat, message)).toBe(true);
  await app.messagePins.togglePin(chat, message);
  expect((await app.secureStore.pins.read()).size).toBe(0);
});

test("what a group has pinned shows no longer once it was taken back, also to who came later", async () => {
  const { a, b, c, gid } = await trio();
  const d = await a.beside();
  await d.register();
  const atA = groupChat(a, gid);
  const kept = await sayIn(a, gid, "Harbour");
  const gone = await sayIn(a, gid, "At eight");
  for (const message of [kept, gone]) await a.app.groups.admin.groupPin(atA, message, true);
  // The newcomer joins after both texts were sent and pinned, and before one of them is taken
  // back.
  await a.app.groups.admin.groupAddMembers(atA, [idOf(d)]);
  await a.clock.settle();
  await a.app.messages.unsend(atA, gone);
  // A member who has taken back nothing can't hide the other.
  await sendBody(c, d, { grp: { id: gid, e: 9 }, ctl: { op: "unsend", target: kept.wireId } });
  for (const phone of [a, b, d]) {
    const chat = groupChat(phone, gid);
    await phone.app.messagePins.readOlder(chat);
    // Where a message is lacking, a deletion marked `ahead` counts only if `hasGiven` agrees for
    // its author and wire id. The unsend from c therefore mustn't hide the pin that was kept.
    expect(phone.app.messagePins.pinnedForAll(chat)).toEqual([kept.wireId]);
  }
});
