/*
 * Takes backups from one test device to another and checks what arrives, what is left alone and
 * what is refused. They travel as an exported file, as one exported chat, or as a chain of parts
 * in a folder. An import gives the number of messages that are new to the device, so many tests
 * import the same file again and expect 0. Failures show as undefined or as a text, with the
 * reason also in importError. Cutting the wire or stopping a device makes sure that something can
 * only have come out of the backup.
 */
import { copyFile, rename } from "node:fs/promises";
import { expect, test } from "vitest";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { newMessage } from "#records/message.ts";
import { backsUpToFolder, backupOf, importFile, permitFor, shareDownloads } from "#test/backups.ts";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { armLock, digestOf, filesAt, noise, receiveMedia, uploaded } from "#test/media.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { UserHome } from "#test/user-home.ts";
import { BackupChain } from "../chains/backup-chain.ts";
import { BackupNames } from "../places/backup-names.ts";

/**
 * Sorted, because two devices may hold the same messages in a different order. Duplicates stay in
 * the list, so a message restored twice would show.
 */
const textsAt = async (phone: Phone, other: Phone) =>
  (await storedAt(phone, other)).map(({ text }) => text).sort();

test("a file brings chats and media to a new installation, and nothing twice", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  await say(b, a, "hello yourself");
  const bytes = noise(100_000);
  const photo = await receiveMedia(b, a, { ...(await uploaded(b, bytes)), contentType: "image/jpeg" });
  await a.clock.settle();
  const path = await a.app.backups.archives.exportBackupToFile();

  // What was written just before it joined, its friends send it by themselves.
  await a.clock.skip(minutes(20));
  const fresh = await a.another();
  // Two texts and the photo. The photo has no text, hence the empty string in the next check.
  expect(await importFile(fresh, path)).toBe(3);
  expect(await textsAt(fresh, b)).toEqual(["", "hello", "hello yourself"]);
  // The photo is looked up by its wire id, which is the same on both devices, and then read with
  // the key that the restored message holds.
  const there = (await storedAt(fresh, b)).find(({ wireId }) => wireId === photo.wireId);
  const read = await fresh.app.storage.readSealed(there?.mediaPath ?? "", there?.mediaKey);
  expect(digestOf(read)).toBe(digestOf(bytes));
  const files = await filesAt(fresh);
  expect(await importFile(fresh, path)).toBe(0);
  expect(chatOf(fresh, b).messages).toHaveLength(3);
  // The second import must not leave another copy of the photo behind. Names with "picked" in them
  // are left out on both sides.
  expect((await filesAt(fresh)).filter((name) => !name.includes("picked"))).toEqual(
    files.filter((name) => !name.includes("picked")),
  );
  // A file that got lost meanwhile comes back with it.
  await fresh.app.storage.deleteSealed(there?.mediaPath);
  await importFile(fresh, path);
  expect(
    await fresh.app.storage.hasSealed(
      (await storedAt(fresh, b)).find(({ id }) => id === there?.id)?.mediaPath,
    ),
  ).toBe(true);
});

test("friends who aren't there have their :Handles again after a restore", async () => {
  const { a, b } = await friends();
  await b.app.handles.setHandle("Lighthouse");
  await say(b, a, "hello");
  const path = await a.app.backups.archives.exportBackupToFile();
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  // With b stopped before the restore, it can't tell its :Handle again. The name has to come out
  // of the backup.
  await b.stop();
  await a.kill();
  const fresh = await a.beside();
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  await importFile(fresh, path);
  const [friend] = fresh.app.conversations.chatConversations.filter(({ messages }) =>
    messages.some(({ text }) => text === "hello"),
  );
  expect(friend && fresh.app.contacts.contactDisplay(friend.contact)).toBe(":Lighthouse");
});

test("a file for which the disk has no room isn't taken for a bad one", async () => {
  const [{ app, disk }] = await phones(1, { registered: true });
  const content = new Blob([new Uint8Array(1000)]);
  const file = { name: "a.velmura", type: "", size: 1000, content, read: async () => new Uint8Array() };
  // The disk is full before the import begins, so the failure comes from bringing the file in and
  // not from what is in it.
  disk.fill();
  expect(await app.backups.restore.importChosenFile(file)).toBeUndefined();
  expect(app.backups.restore.importError).toBe("This device has no room to bring the backup down.");
  disk.free();
  // Whatever had been written before the room ran out must be gone again.
  expect(await app.program.platform.files.list(app.storage.dirFor("tmp"))).toEqual([]);
});

test("a restore that the lock cuts off at its end doesn't pass for a whole one", async () => {
  const [a] = await phones(1, { registered: true });
  const fresh = await a.another();
  const bob = a.app.conversations.create({ id: "c1", nickname: "Bob", handle: "", online: false });
  await a.app.conversations.add(bob, newMessage("m1", true, "for Bob", 1000));
  await a.app.chatSettings.starred.put("c1", true);
  const path = await a.app.backups.archives.exportBackupToFile();
  const { app } = fresh;
  await armLock(fresh);
  // Set up before the import starts. The lock falls as soon as the chat exists, which is after the
  // restore has begun to write and before it is through.
  const locked = app
    .until(() => app.conversations.byId("c1") !== undefined)
    .then(() => app.appLock.lockNow());
  expect(await importFile(fresh, path)).toBeUndefined();
  await locked;
  await app.appLock.tryUnlockWithPin("739184");
  // Zero shows that the message had already arrived the first time. The star had not, or not for
  // certain, and an import that had been reported as whole would have given nobody a reason to
  // repeat it.
  expect(await importFile(fresh, path)).toBe(0);
  expect(app.chatSettings.starred.has("c1")).toBe(true);
});

test("chats that friends begin while a backup comes in get what it has of them", async () => {
  const [a] = await phones(1, { registered: true });
  const { chatSettings, conversations } = a.app;
  const friendly = Array.from({ length: 200 }, (_, n) => `friend-${n}`);
  for (const accountId of friendly) {
    const chat = { id: conversations.newChatId(), nickname: accountId, handle: "", online: false, accountId };
    await conversations.add(conversations.create(chat), newMessage("m1", true, accountId, 1000));
    await chatSettings.starred.put(chat.id, true);
  }
  const path = await a.app.backups.archives.exportBackupToFile();
  // With the wire cut, what the new device knows of these chats comes from the file or from the
  // calls below.
  a.wire.cut();
  const fresh = await a.another();
  const { app } = fresh;
  // Not awaited here, so that the loop runs while the restore does. The pause of a millisecond
  // after each friend gives the restore its turns, and some chats are begun by the friend's side
  // while others are made by the restore.
  const restored = importFile(fresh, path);
  for (const accountId of friendly) {
    app.incoming.connectedConversationFor(accountId);
    await new Promise((resolve) => setTimeout(resolve, 1));
  }
  // All 200 messages count as new, whichever side made the chat first.
  expect(await restored).toBe(friendly.length);
  await fresh.clock.settle();
  const chats = app.conversations.all.filter((chat) => chat.contact.accountId?.startsWith("friend"));
  // Each chat holds its own friend's text, once. Both lists are sorted as strings, where friend-10
  // comes before friend-2, so their orders agree.
  expect(chats.map((chat) => chat.messages[0]?.text).sort()).toEqual(friendly.toSorted());
  expect(chats.filter((chat) => !app.chatSettings.starred.has(chat.contact.id))).toEqual([]);
  const restoredAs = chats.filter((chat) => chat.contact.id.startsWith("c9"));
  // In the backup each nickname equals the account id, so comparing the two shows that the name
  // was taken over as well.
  expect(restoredAs.map(({ contact }) => contact.nickname)).toEqual(
    restoredAs.map(({ contact }) => contact.accountId),
  );
});

test("a single chat that was exported comes back with its timer, and a message that hadn't left can be sent", async () => {
  const { a, b, atA } = await friends();
  await a.app.disappearing.put(atA.contact.id, 3600);
  // Cut before sending, so that the message is still waiting to leave when the chat is exported.
  a.wire.cut();
  await a.app.outgoing.sendMessage(atA, "hello");
  const path = await a.app.chatExport.exportChatArchive(atA);
  a.wire.mend();
  const fresh = await a.beside();
  await fresh.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "));
  fresh.app.onboarding.completeOnboarding();
  expect(await importFile(fresh, path)).toBe(1);
  const { disappearing, outbox } = fresh.app;
  expect(disappearing.disappearForId(chatOf(fresh, b).contact.id)).toBe(3600);
  const [message] = chatOf(fresh, b).messages;
  // The restored message counts as stuck, which is what lets the user send it again.
  expect(message && outbox.outboxStuck(message)).toBe(true);
  // For all that this device knows, it has left long ago. So it stays no longer than if it had.
  await fresh.clock.jump(hours(1));
  await fresh.clock.skip(minutes(1));
  // The chat is empty by then, and importing the file once more gives 0: a message whose time has
  // run out doesn't return.
  expect([chatOf(fresh, b).messages, await importFile(fresh, path)]).toEqual([[], 0]);
});

test("a message that hadn't left can be sent again, also when its restore was killed at the last moment", async () => {
  const { a, b, atA } = await friends();
  a.wire.cut();
  await a.app.outgoing.sendMessage(atA, "hello");
  const path = await a.app.backups.archives.exportBackupToFile();
  const fresh = await a.beside();
  await fresh.app.recovery.restoreFromPhrase(a.app.onboarding.recoveryPhrase.join(" "));
  fresh.app.onboarding.completeOnboarding();
  const { archives } = fresh.platform;
  // Bound to its object, because the replacement below calls it as a plain function.
  const restore = archives.restore.bind(archives);
  const killed = new Promise<void>((resolve) => {
    archives.restore = async (job) => {
      const restored = await restore(job);
      // Resolving with the promise of the kill makes "await killed" last until the kill is
      // complete. It strikes when the archive has been restored but before the app gets the
      // result, so whatever the app does with that result is left undone.
      resolve(fresh.kill());
      return restored;
    };
  });
  // Nobody waits for this import, as the device it runs on is killed on the way and its promise
  // may stay open.
  void importFile(fresh, path);
  await killed;
  await fresh.start();
  const [message] = chatOf(fresh, b).messages;
  expect(message && fresh.app.outbox.outboxStuck(message)).toBe(true);
});

test("whatever other devices send comes in one after the other", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  const path = (await a.app.backups.archives.exportBackupToFile()) ?? "";
  const fresh = await a.another();
  const { restore } = fresh.app.backups;
  const copies = await Promise.all([1, 2, 3].map(() => fresh.app.storage.newScratchFile("device.velmura")));
  for (const copy of copies) await copyFile(path, copy);
  const { signal } = new AbortController();
  // All three start at once with the same content. Were they to overlap, more than one could find
  // the message missing and count it. One after the other, the first brings it and the rest find
  // it there.
  expect(await Promise.all(copies.map((copy) => restore.importFromDevice(copy, signal)))).toEqual([1, 0, 0]);
});

test("a chain brings back friends, groups and strangers as they were, and they write on", async () => {
  const { a, b, atA } = await friends();
  await a.app.contacts.renameContact(atA, "Bea");
  const stranger = await b.beside();
  const blocked = await b.beside();
  // Two further accounts that a never added write to a. One stays a stranger with a waiting
  // request, the other gets blocked, and the restore must keep them apart.
  for (const phone of [stranger, blocked]) {
    await phone.register();
    await phone.app.contacts.addContact("", "", idOf(a));
    await say(phone, a, "who are you?");
  }
  await a.app.blocks.setBlocked(idOf(blocked), true);
  const gid = await makeGroup(a, [b]);
  await sayIn(a, gid, "sailors!");
  // Padding hides what is small, and a chain ends when its changes weigh half of its beginning.
  await receiveMedia(b, a, { ...(await uploaded(b, noise(1_500_000))), contentType: "image/jpeg" });

  await backsUpToFolder(a);
  const { backups } = a.app;
  expect(await backups.run.backupNow()).toBe(true);
  const edited = await say(a, b, "first");
  await a.clock.skip(minutes(1));
  expect(await backups.run.backupNow()).toBe(true);
  // An edit of a message that the previous part already holds, so the last part must change
  // something and not only add to it.
  await a.app.messages.editMessage(chatOf(a, b), edited, "first, mended");
  await say(b, a, "second");
  expect(await backups.run.backupNow()).toBe(true);
  // Lines without a match give an empty list, which flatMap drops. What remains are the modes of
  // the three backups in the order they were made.
  const modes = a.log.flatMap((line) => /place_ok.*"mode":"(\w+)"/.exec(line)?.[1] ?? []);
  expect(modes).toEqual(["base", "delta", "delta"]);

  const fresh = await a.another();
  const destination = await backsUpToFolder(fresh, a);
  const { restore } = fresh.app.backups;
  // Three parts lie in the folder, but the chain is listed as one backup.
  const [found, ...others] = await restore.backupsIn(destination);
  expect(others).toEqual([]);
  // Not when it was copied into this folder.
  expect(found?.created).toBe(BackupNames.timeOf(found?.name ?? ""));
  expect(found && (await restore.restoreFrom(destination, found))).toBeGreaterThan(5);
  await fresh.clock.skip(minutes(2));
  // Whoever isn't a friend hears neither of their message nor of the user's name.
  for (const phone of [stranger, blocked]) {
    // The status is still "sent", so the restored device has given neither of them a receipt.
    expect((await storedAt(phone, fresh)).map(({ status }) => status)).toEqual(["sent"]);
    expect(phone.app.handles.peerHandles.get(idOf(a))).toBeUndefined();
  }

  // This also covers the edit: the text must be "first, mended" here, as it is on the old device.
  expect(await textsAt(fresh, b)).toEqual(await textsAt(a, b));
  expect(fresh.app.contacts.contactDisplay(chatOf(fresh, b).contact)).toBe(":Bea");
  expect(groupChat(fresh, gid).group.members).toEqual(groupChat(a, gid).group.members);
  expect(fresh.app.requests.isRequest(idOf(stranger))).toBe(true);
  expect(fresh.app.blocks.isBlocked(idOf(blocked))).toBe(true);
  // Messages go both ways, in the chat and in the group, since a restored chat could well be
  // complete to look at and yet be unable to send or receive.
  await say(fresh, b, "I'm back");
  await say(b, fresh, "welcome");
  await sayIn(fresh, gid, "all hands");
  await sayIn(b, gid, "aye");
  expect(await textsAt(b, fresh)).toContain("I'm back");
  expect(await textsAt(fresh, b)).toContain("welcome");
  expect(groupChat(b, gid).messages.map(({ text }) => text)).toContain("all hands");
  expect(groupChat(fresh, gid).messages.map(({ text }) => text)).toContain("aye");

  // The list begins with the newest part, so the third is the base that both deltas build on.
  const [, , base] = await destination.list();
  if (!base || !found) throw new Error("the chain has three parts");
  await destination.delete(base, permitFor(a, base));
  // Without the base there is nothing to apply the deltas to, so the restore fails as a whole
  // instead of bringing part of it.
  expect(await restore.restoreFrom(destination, found)).toBeUndefined();
  expect(restore.importError).toContain("one of its parts is missing");
});

test("a group is heard after a restore although its maker is no contact any more, and a stranger's goes on waiting", async () => {
  const [a, former, stranger] = await phones(3, { registered: true });
  await a.app.contacts.addContact("", "", idOf(former));
  const makers = [former, stranger];
  const ids: string[] = [];
  // One group after the other, so that the ids stand in the same order as their makers and the
  // index can be used for both later.
  for (const { app } of makers)
    ids.push((await app.groups.admin.createGroup("Sailors", [idOf(a)]))?.group?.id ?? "");
  await a.clock.skip(minutes(1));
  // Deleted only after the group has arrived. The backup then has the group from former, but no
  // contact for its maker.
  await a.app.conversations.deleteConversation(chatOf(a, former));
  const path = await a.app.backups.archives.exportBackupToFile();
  a.wire.cut();
  const fresh = await a.another();
  await importFile(fresh, path);
  await a.clock.skip(minutes(1));
  fresh.screen.allowed = true;
  for (const [index, maker] of makers.entries()) await sayIn(maker, ids[index] ?? "", `Text ${index}`);
  await a.clock.skip(minutes(1));
  // Both groups are called Sailors, and only the number in the text tells them apart: 0 is from
  // the former contact, 1 from the stranger.
  expect(fresh.screen.texts).toEqual(["::Sailors: Text 0"]);
  expect(ids.map((id) => fresh.app.requests.waits(groupChat(fresh, id)))).toEqual([false, true]);
});

test("a chain that lacks a part comes back up to there, and stays until the rest has come back too", async () => {
  const { a, b } = await friends();
  const destination = await backsUpToFolder(a);
  // Each long text is 300,000 characters, the hex of three times 50,000 random bytes. Such weight
  // in the base leaves room for the small deltas after it, so that no new chain is begun.
  const long = () => Array.from({ length: 3 }, () => Buffer.from(noise(50_000)).toString("hex")).join("");
  const texts = [long(), "one", "two", "three"];
  await say(a, b, long());
  for (const text of texts) {
    await say(a, b, text);
    await a.clock.skip(minutes(1));
    expect(await a.app.backups.run.backupNow()).toBe(true);
  }
  // Turned round so that the base comes first. The first run takes in both long texts, and "one",
  // "two" and "three" get a delta each.
  const parts = (await destination.list()).toReversed();
  expect(new Set(parts.map(({ name }) => BackupChain.chainOf(name))).size).toBe(1);

  const fresh = await a.another();
  await shareDownloads(a, fresh);
  const there = await backsUpToFolder(fresh);
  const { restore, run, schedule } = fresh.app.backups;
  // With only one backup to keep, an old chain would soon be cleared away. That makes the check at
  // the end of this test a strict one.
  await schedule.setBackupPlan({ ...schedule.backupPlan, keep: 1 });
  const [, one, two, newest] = parts;
  if (!one || !two || !newest) throw new Error("each text has its part");
  const at = `${new UserHome(a).home}/Downloads/${two.name}`;
  // Listed, and out of reach: a Mac that needed room has left it in iCloud alone.
  const placeholder = at.replace(two.name, `.${two.name}.icloud`);
  await rename(at, placeholder);
  // Three messages: the two long ones from the base, and "one". The part with "two" can't be read,
  // so "three" behind it is left out too, although its own part is there.
  expect(await restore.restoreFrom(there, newest)).toBe(3);
  // The time given is that of the last part that was applied, which tells the user how far the
  // restore got.
  expect(restore.restoredAsOf).toBe(BackupNames.timeOf(one.name));
  // Now the part isn't even listed any more. The outcome must be the same as before, with 0
  // because those three messages are already here.
  await rename(placeholder, `${at}-away`);
  expect(await restore.restoreFrom(there, newest)).toBe(0);
  expect(restore.restoredAsOf).toBe(BackupNames.timeOf(one.name));
  await a.stop();
  // Long after, the device backs up for itself, which is when old backups may be cleared away. The
  // chain that it has only partly restored must outlast this.
  await fresh.clock.jump(hours(300 * 24));
  expect(await run.backupNow()).toBe(true);
  await rename(`${at}-away`, at);
  // With the part back in place, "two" and "three" arrive, and restoredAsOf is empty as nothing is
  // lacking any more.
  expect(await restore.restoreFrom(there, newest)).toBe(2);
  expect(restore.restoredAsOf).toBeUndefined();
});

test("a chat whose id is somebody else's here stays apart, with its timer, star and circle", async () => {
  const [a] = await phones(1, { registered: true });
  const fresh = await a.another();
  // Both devices use this same chat id and, below, the same message id, for two different people.
  // Ids alone would therefore merge Bob into Alice.
  const person = (nickname: string) => ({ id: "c1000", nickname, handle: "velmura:new…id", online: false });
  const note = (text: string) => newMessage("m1001", true, text, 1000);
  const atA = a.app.conversations.create(person("Bob"));
  await a.app.conversations.add(atA, note("for Bob"));
  await a.app.disappearing.put("c1000", 3600);
  await a.app.chatSettings.starred.put("c1000", true);
  const friendly = await a.app.circles.createCircle("Friends");
  await a.app.circles.assignCircle(atA, friendly?.id);
  a.app.zidure.v4.finishOnboarding("private", ["food"]);
  await a.app.zidure.inbox.blockEchoKey("their key", "@rude");
  a.app.zidure.met.markFromEchoes("their account", "@ana");
  const alice = fresh.app.conversations.create(person("Alice"));
  await fresh.app.conversations.add(alice, note("for Alice"));
  const path = await a.app.backups.archives.exportBackupToFile();

  // The second round expects the same chats with 0 new messages. Bob got another id in the first
  // one, and the import has to find him under it again and not make a second Bob.
  for (const added of [1, 0]) {
    expect(await importFile(fresh, path)).toBe(added);
    const { chatSettings, circles, conversations, disappearing, messageStore, zidure } = fresh.app;
    expect([zidure.v4.onboarded, zidure.v4.topics]).toEqual([true, ["food"]]);
    expect(zidure.inbox.blockedEchoKeys.get("their key")).toBe("@rude");
    expect(zidure.met.echoesNameOf("their account")).toBe("@ana");
    const chats = await Promise.all(
      conversations.all
        .filter(({ contact }) => !contact.accountId)
        .map(async ({ contact: { id, nickname } }) => [
          nickname,
          (await messageStore.loadAllMessages(id)).map(({ text }) => text),
          disappearing.disappearForId(id),
          chatSettings.starred.has(id),
          circles.circleForContact(id)?.name,
        ]),
    );
    // A set leaves the order of the chats open but still counts them, because each row is an array
    // of its own. A doubled Bob would make three rows and fail.
    expect(new Set(chats)).toEqual(
      new Set([
        ["Alice", ["for Alice"], 0, false, undefined],
        ["Bob", ["for Bob"], 3600, true, "Friends"],
      ]),
    );
  }
});

test("pictures, recordings and notebooks come back, and none of them replaces what is here", async () => {
  const { a, b, atA } = await friends();
  await b.app.avatars.setMyAvatar(png(8, 8));
  await b.clock.skip(minutes(1));
  const sent = await say(a, b, "keep this");
  const notebook = await a.app.reruv.createFocus("Ideas");
  await a.app.reruv.addToFocus(notebook?.contact.id ?? "", atA, sent);
  const recording = { key: "k", ms: 1, video: false, noExport: true };
  // Three recordings are entered with times 1, 2 and 3, but only the first two get a file. The
  // third has an entry and nothing behind it.
  for (const [at, name] of ["one.m4a", "two.m4a", "gone.m4a"].entries())
    await a.app.calls.recordings.add(name, { ...recording, ts: at + 1 });
  const pathOf = ({ app }: Phone, name: string) => app.storage.sealedBlobPath("recordings", name);
  for (const name of ["one.m4a", "two.m4a"]) await a.platform.files.write(pathOf(a, name), utf8(name));
  const path = await a.app.backups.archives.exportBackupToFile();

  const fresh = await a.another();
  // The new device already has a file of this name with other content, put there before the
  // import.
  await fresh.platform.files.write(pathOf(fresh, "two.m4a"), utf8("another"));
  await importFile(fresh, path);
  await fresh.clock.settle();
  const { avatars, calls, reruv } = fresh.app;
  const picture = avatars.peerAvatarPathFor(idOf(b)) ?? "";
  expect((await avatars.files.read(picture))?.length).toBeGreaterThan(0);
  const ideas = fresh.app.conversations.all.find(({ contact }) => contact.nickname === "Ideas");
  expect(ideas && (await reruv.entriesOf(ideas)).map(({ text }) => text)).toEqual(["keep this"]);
  // The newest comes first, so time 2 stands before time 1. The recording without a file isn't
  // brought back.
  expect(calls.recordings.names).toEqual(["two.m4a", "one.m4a"]);
  expect(calls.recordings.get("one.m4a")).toMatchObject({ ...recording, ts: 1 });
  const read = async (name: string) => fromUtf8(await fresh.platform.files.read(pathOf(fresh, name)));
  // The missing file was written with its content, while the one that was there kept its own.
  expect([await read("one.m4a"), await read("two.m4a")]).toEqual(["one.m4a", "another"]);
});

test("a group keeps its picture although it is fetched while the backup that has it comes in", async () => {
  const [a, b] = await phones(2, { registered: true });
  const gid = await makeGroup(a, [b]);
  await a.app.groups.admin.groupSetAvatar(groupChat(a, gid), png(8, 8));
  const path = await a.app.backups.archives.exportBackupToFile();
  // Cut before the restore, so the picture can't be fetched from anywhere and must come out of the
  // backup.
  a.wire.cut();
  const fresh = await a.another();
  await importFile(fresh, path);
  await fresh.clock.settle();
  // Checks the file and not just the path, since a group could point to a picture that has been
  // cleared away.
  expect(await fresh.app.storage.hasSealed(groupChat(fresh, gid).group.avatarPath)).toBe(true);
});

test("a backup that isn't whole is told apart from one of other words, and changes nothing", async () => {
  const [a, other] = await phones(2, { registered: true });
  const chat = {
    contacts: [{ id: "c1", nickname: "Ann" }],
    messages: { c1: [{ id: "m1", text: "x", mk: 1 }] },
  };
  // The entry promises 9 bytes. In the case that uses it, only 8 follow, so the content ends
  // inside the file.
  const media = [{ c: "c1", id: "m1", cat: "media", n: "a.enc", len: 9 }];
  const cases: [what: string, path: string, why: string][] = [
    ["other words", await backupOf(other, chat), "different 12 words"],
    ["cut inside a file", await backupOf(a, { ...chat, media }, [noise(8)]), "damaged"],
    ["a delta alone", await backupOf(a, { ...chat, chain: { id: "0a1b2c3d", seq: 1 } }), "not whole"],
    ["a length that is no number", await backupOf(a, { ...chat, media: [{ len: "9" }] }), "damaged"],
  ];
  const before = [await filesAt(a), a.app.conversations.all.length];
  for (const [what, path, why] of cases)
    expect([what, await importFile(a, path)]).toEqual([what, expect.stringContaining(why)]);
  const after = (await filesAt(a)).filter((name) => !name.includes("picked"));
  // Neither files nor chats have been added by the four attempts, including the one that ends in
  // the middle of its media.
  expect([after, a.app.conversations.all.length]).toEqual(before);
});

test("names in a backup lead nowhere, and take the place of no file", async () => {
  const [a] = await phones(1, { registered: true });
  const own = noise(20);
  const theirs = noise(20);
  const { files } = a.platform;
  await files.write(a.app.storage.sealedBlobPath("media", "a.enc"), own);
  // A name already taken here, the folder above, a path that leads out of the folder, and no name
  // at all.
  const names = ["a.enc", "..", "../../x", ""];
  const messages = names.map((_, index) => ({ id: `m${index}`, text: "", t: index + 1, mk: 1, mkey: "k" }));
  const path = await backupOf(
    a,
    {
      contacts: [{ id: "c1", nickname: "Ann" }],
      messages: { c1: messages },
      media: names.map((n, index) => ({ c: "c1", id: `m${index}`, cat: "media", n, len: 20 })),
    },
    names.map(() => theirs),
  );
  // All four messages come in. A name that can't be used costs a message its file, not its text.
  expect(await importFile(a, path)).toBe(4);
  const paths = (await a.app.messageStore.loadAllMessages("c1")).map(({ mediaPath }) => mediaPath);
  const folder = a.app.storage.dirFor("media");
  // The taken name gets a prefix in front, and "../../x" has its slashes turned into underscores,
  // which leaves ".._.._x" as a plain name inside the folder. For ".." and the empty name no
  // usable one is left, so those messages have no path.
  expect(paths).toEqual([
    expect.stringMatching(new RegExp(`^${folder}/y\\d+-\\d+-a.enc$`)),
    undefined,
    `${folder}/.._.._x`,
    undefined,
  ]);
  // Both files exist side by side: the one from before with its old content, and the restored one
  // under the longer name.
  expect(digestOf(await files.read(`${folder}/a.enc`))).toBe(digestOf(own));
  expect(digestOf(await files.read(paths[0] ?? ""))).toBe(digestOf(theirs));
});
