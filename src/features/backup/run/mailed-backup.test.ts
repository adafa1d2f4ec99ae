/*
 * Backs up one chat to a mail server, and to a cloud that fails, then imports the letters on a
 * second computer. The chat grows between three runs: first a text, then a photo of 15 MB, then
 * one of 5 MB. The server collects what it gets in `letters`, and each attachment goes through a
 * file in an empty folder into `importFile`, whose results show what that letter added.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { newMessage } from "#records/message.ts";
import { importFile } from "#test/backups.ts";
import { minutes } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { phones } from "#test/phone.ts";
import { mailServer } from "#test/servers/mail-server.ts";
import { BackupNames } from "../places/backup-names.ts";

test("a mailed backup comes back from its attachment, without media where that is too large", async () => {
  const { ca, letters, port } = await mailServer();
  const build = { dialler: { localhost: { address: "127.0.0.1", ca } } };
  const [a] = await phones(1, { registered: true, build });
  const { backups, clock, conversations, storage } = a.app;
  const contact = { id: "c1", nickname: "Ann", handle: "", online: false };
  const chat = conversations.create(contact);
  await conversations.add(chat, newMessage("m1", true, "Meet me at the lighthouse", clock.now(), {}));
  const cloud = await backups.places.addBackupPlace("cloud", { region: "eu" });
  const s = { host: "localhost", port: `${port}`, user: "ana@example.org", to: "box@example.org" };
  await backups.places.addBackupPlace("email", s, "pw");
  // A place that fails keeps no backup from the others.
  a.relay.test.answer("/cloud", 500);
  expect(await backups.run.backupNow()).toBe(true);
  expect(backups.places.isFailing(cloud.id)).toBe(true);

  // With the first photo, this server alone finds the letter too large, and with both, every server would.
  for (const [index, size] of [15_000_000, 5_000_000].entries()) {
    const piece = randomBytes(50_000);
    // Repeats 50,000 random bytes up to the full size, so that byte 50,001 is the first one again.
    const bytes = new Uint8Array(size).map((_, at) => piece[at % piece.length] ?? 0);
    const mediaPath = await storage.writeSealedBlob("media", `photo-${index}.enc`, bytes);
    const photo = { mediaKind: "image", mediaKey: "key", mediaPath } as const;
    await conversations.add(chat, newMessage(`photo-${index}`, true, "", clock.now(), photo));
    await a.clock.skip(minutes(1));
    expect(await backups.run.backupNow()).toBe(true);
  }

  const folder = await emptyFolder();
  const fresh = await a.another();
  const added: unknown[] = [];
  for (const { attachments } of letters) {
    const [file] = attachments;
    expect(BackupNames.isOurs(file?.filename ?? "")).toBe(true);
    // By the last letter 20 MB of photos are stored, so an attachment below 1 MB can't have them
    // in it.
    expect(file?.size).toBeLessThan(1_000_000);
    await writeFile(join(folder, "picked"), file?.content ?? "");
    added.push(await importFile(fresh, join(folder, "picked")));
  }
  // Three entries also mean three letters. The first brings the chat as it was then, and each
  // later one adds just the photo message of its round, since what is there already isn't counted
  // again.
  expect(added).toEqual([expect.any(Number), 1, 1]);
});
