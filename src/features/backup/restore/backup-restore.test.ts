import { copyFile, writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { digestOf, noise, receiveMedia, uploaded } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { UserHome } from "#test/user-home.ts";

/** What a user does with a backup that lies somewhere on their computer. */
async function importFile({ app }: Phone, path: string | undefined): Promise<number | undefined> {
  if (!path) throw new Error("no file");
  const copy = await app.storage.newScratchFile("picked.velmura");
  await copyFile(path, copy);
  return app.backups.restore.importBackupFromFile(copy);
}

/** A folder of the phone's user, as a place for backups. */
async function folderOf({ app, platform }: Phone) {
  const folder = await platform.backupFolders.passFor("downloads");
  return app.backups.places.addBackupPlace("folder", { ...folder });
}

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

  const fresh = await a.another();
  expect(await importFile(fresh, path)).toBe(3);
  expect(await textsAt(fresh, b)).toEqual(["", "hello", "hello yourself"]);
  const there = (await storedAt(fresh, b)).find(({ wireId }) => wireId === photo.wireId);
  const read = await fresh.app.storage.readSealed(there?.mediaPath ?? "", there?.mediaKey);
  expect(digestOf(read)).toBe(digestOf(bytes));
  expect(await importFile(fresh, path)).toBe(0);
  expect(chatOf(fresh, b).messages).toHaveLength(3);
});

test("a chain brings back friends, groups and strangers as they were, and they write on", async () => {
  const { a, b } = await friends();
  const [stranger, blocked] = [await b.beside(), await b.beside()];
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

  const place = await folderOf(a);
  const { backups } = a.app;
  expect(await backups.run.backupNow()).toBe(true);
  const edited = await say(a, b, "first");
  await a.clock.skip(minutes(1));
  expect(await backups.run.backupNow()).toBe(true);
  await a.app.messages.editMessage(chatOf(a, b), edited, "first, mended");
  await say(b, a, "second");
  expect(await backups.run.backupNow()).toBe(true);
  expect(
    a.log.filter((line) => line.includes("place_ok")).map((line) => /"mode":"(\w+)"/.exec(line)?.[1]),
  ).toEqual(["base", "delta", "delta"]);

  const fresh = await a.another();
  const home = new UserHome(a);
  await folderOf(fresh);
  for (const name of await home.saved())
    await writeFile(`${new UserHome(fresh).home}/${name}`, await home.read(name));
  const { places, restore } = fresh.app.backups;
  const destination = await places.destinationOf(places.backupPlaces[0] ?? place);
  const [found, ...others] = await restore.backupsIn(destination);
  expect(others).toEqual([]);
  expect(found && (await restore.restoreFrom(destination, found))).toBeGreaterThan(5);

  expect(await textsAt(fresh, b)).toEqual(await textsAt(a, b));
  expect(groupChat(fresh, gid).group.members).toEqual(groupChat(a, gid).group.members);
  expect(fresh.app.requests.isRequest(idOf(stranger))).toBe(true);
  expect(fresh.app.blocks.isBlocked(idOf(blocked))).toBe(true);
  await say(fresh, b, "I'm back");
  await say(b, fresh, "welcome");
  await sayIn(fresh, gid, "all hands");
  await sayIn(b, gid, "aye");
  expect(await textsAt(b, fresh)).toContain("I'm back");
  expect(await textsAt(fresh, b)).toContain("welcome");
  expect(groupChat(b, gid).messages.map(({ text }) => text)).toContain("all hands");
  expect(groupChat(fresh, gid).messages.map(({ text }) => text)).toContain("aye");
});
