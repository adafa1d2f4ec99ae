import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes, type KeyPair, randomBytes, x25519Pair } from "#crypto/primitives/primitives.ts";
import { bucketPrefix } from "#features/backup/places/org-backup-rule.ts";
import { beginning } from "#storage/archive/container.ts";
import { seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { groupChat, sayIn, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { archiveKey, backupWith, bea, ownStorage, putUnderRules } from "#test/orgs.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { sendPicture } from "#test/send-media.ts";
import { bucket, bucketKey } from "#test/servers/bucket.ts";
import type { OrgRules } from "../records/rules.ts";

async function archiveIn(
  storage: { url: string },
  admin: Phone,
): Promise<{ backup: KeyPair; rules: OrgRules }> {
  const rules = {
    ...ownStorage({ endpoint: storage.url, bucket: "backups", ...bucketKey }),
    archive: true,
  };
  await putUnderRules(admin, rules, { role: "admin" });
  const backup = x25519Pair(randomBytes(32));
  admin.app.orgs.duties.backupPair = backup;
  return { backup, rules };
}

async function filesOf({ platform }: Phone): Promise<string[]> {
  const found = await readdir(platform.files.support, { recursive: true, withFileTypes: true });
  return found.filter((one) => one.isFile()).map(({ name, parentPath }) => join(parentPath, name));
}

test("an admin reads what both devices of a member have backed up, and keeps none of it", async () => {
  const { a: member, b: friend } = await friends();
  const admin = await friend.beside();
  await admin.register();
  const storage = await bucket();
  const { backup, rules } = await archiveIn(storage, admin);
  const second = await member.another();
  await second.app.contacts.addContact("Ann", "", friend.app.relayAccountId ?? "");
  await say(member, friend, "From the first");
  const photo = png(40, 30);
  await member.clock.skip(seconds(1));
  await sendPicture(member, friend, { bytes: photo, caption: "The harbour" });
  await member.clock.skip(seconds(1));
  await say(second, friend, "From the second");
  await member.clock.skip(seconds(1));
  await say(friend, member, "To both");
  for (const device of [member, second]) {
    await device.app.orgs.keepArchiveKey(archiveKey);
    await putUnderRules(device, rules);
    expect(await device.app.backups.run.backupNow()).toBe(true);
  }
  const before = await filesOf(admin);

  const steps: string[] = [];
  const person = bea(member.app.orgs.myMark64 ?? "", backup);
  const onProgress = (done: number, total: number) => steps.push(`${done}/${total}`);
  const { archive, error } = await admin.app.orgs.archives.openArchive(person, { onProgress });
  if (!archive) throw new Error(error);
  expect(steps).toEqual(["0/2", "1/2", "2/2"]);
  const chat = archive.chats.find(({ id }) => id === friend.app.relayAccountId);
  const messages = await archive.messages(chat?.id ?? "");
  expect(messages.filter(({ text }) => text).map(({ mine, text }) => [mine, text])).toEqual([
    [true, "From the first"],
    [true, "The harbour"],
    [true, "From the second"],
    [false, "To both"],
  ]);
  const shown = messages.find(({ kind }) => kind === "photo");
  expect(shown && (await archive.photo(shown))).toEqual(photo);
  await archive.close();

  expect(await filesOf(admin)).toEqual(before);
  for (const path of before)
    expect([path, (await readFile(path)).includes("From the first")]).toEqual([path, false]);
  expect(chatOf(member, friend).messages.length).toBeGreaterThan(0);
});

test("an admin reads who wrote what a member has filed, and what stands in their groups", async () => {
  const { a: member, b, c, gid } = await trio();
  const admin = await member.beside();
  await admin.register();
  const { backup, rules } = await archiveIn(await bucket(), admin);
  const { contacts, orgs, reruv } = member.app;
  await contacts.addContact("Ben", "", idOf(b));
  const notebook = (await reruv.createFocus("Notes"))?.contact.id ?? "";
  await sayIn(member, gid, "Mine");
  await sayIn(b, gid, "A contact's");
  await sayIn(c, gid, "A stranger's");
  const written = groupChat(member, gid).messages.filter(({ system }) => !system);
  for (const message of written) await reruv.addToFocus(notebook, groupChat(member, gid), message);
  await orgs.keepArchiveKey(archiveKey);
  await putUnderRules(member, rules);
  expect(await member.app.backups.run.backupNow()).toBe(true);

  const person = bea(orgs.myMark64 ?? "", backup);
  const { archive, error } = await admin.app.orgs.archives.openArchive(person);
  const writersIn = async (chat: string) =>
    Object.fromEntries((await archive?.messages(chat))?.map(({ text, writer }) => [text, writer]) ?? []);
  expect(await writersIn(`g:${gid}`), error).toEqual({
    Mine: undefined,
    "A contact's": "Ben",
    "A stranger's": idOf(c).slice(0, 6),
  });
  expect(await writersIn(notebook)).toEqual({
    Mine: undefined,
    "A contact's": contacts.groupSenderLabel(idOf(b)),
    "A stranger's": contacts.groupSenderLabel(idOf(c)),
  });
  await archive?.close();
});

test("what a hostile member has written is skipped or harmless, and the rest of their archive opens", async () => {
  const [admin] = await phones(1, { registered: true });
  const storage = await bucket();
  const { backup } = await archiveIn(storage, admin);
  const person = bea("bea", backup);
  const put = (second: number, bytes: Uint8Array) =>
    storage.objects.set(
      `${bucketPrefix("bea")}velmura-backup-2026010509300${second}.velmura`,
      Buffer.from(bytes),
    );
  const open = async (onProgress?: () => void) => {
    const watching = onProgress ? { onProgress } : {};
    const { archive, error } = await admin.app.orgs.archives.openArchive(person, watching);
    const chats = archive?.chats ?? [];
    const messages = await Promise.all(chats.map(({ id }) => archive?.messages(id) ?? []));
    await archive?.close();
    return (
      error ?? messages.flat().map(({ file, text, time }) => [text.length, time, file?.at !== undefined])
    );
  };
  expect(await open()).toEqual([]);
  const tooLong = beginning(1);
  tooLong.fill(0xff, -4);
  put(1, concatBytes(tooLong, new Uint8Array(99)));
  put(2, utf8("VLMB1\n and more"));
  put(3, await backupWith("[1, 2"));
  expect(await open()).toBe("Their backups could not be opened with the key the organisation holds.");

  const row = { id: "m1", text: "x".repeat(1 << 20), t: 1e300, bid: "b", ct: "image/png" };
  const media = [{ c: "__proto__", id: "m1", len: 5 }, { c: "c" }, { c: "c", id: "m2", len: 5 }];
  const endless = "c".repeat(1 << 20);
  const chats = `{"${endless}":[{"id":"m1"}],"e":[{"id":"${endless}"}],"__proto__":[${JSON.stringify(row)},7,null,{"id":"m3","sys":true}],"c":[{"id":"m2","text":"b","t":5}],"d":3}`;
  put(4, await backupWith(`{"contacts":[4,{"id":{}}],"messages":${chats},"media":${JSON.stringify(media)}}`));
  expect(await open()).toEqual([
    [1, 5, false],
    [1 << 16, 0, true],
  ]);
  // What the storage says while they are read isn't taken for the relay's word.
  expect(await open(() => storage.objects.clear())).toBe("That backup is not on your storage any more.");

  await putUnderRules(admin, {}, { role: "member" });
  expect(await open()).toBe("Only an admin can do that.");
});
