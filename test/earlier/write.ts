// Packs what this version keeps of a few people, for `earlier.test.ts`:
//   npx vitest run --config test/earlier/write.config.ts
// It also runs in a clone at an earlier version into which this folder was copied.

import { execFileSync } from "node:child_process";
import { cp, readdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { create } from "tar";
import { expect, test } from "vitest";
import type { BackupPlace } from "#features/backup/places/place.ts";
import { blockAudio, blockVideo } from "#features/people/contacts/blocks.ts";
import { copyRelay } from "#relay/copies/copy.ts";
import { putBackRelay } from "#relay/copies/put-back.ts";
import { backsUpToFolder, shareDownloads } from "#test/backups.ts";
import { days, minutes } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { chatOf, say } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { startRelay } from "#test/relay.ts";
import { sendPicture } from "#test/send-media.ts";

/** What is large, or made anew by the next start. */
const needless = /[\\/](velmura_room|velmura_messages_b\.db|spare|set-aside-[^\\/]*|diagnostics|tmp)$/;

// Packing comes last, so a check that fails on the way leaves no new archive. What is said and set
// here is expected word for word in `earlier.test.ts`.
test("a few people use this version", async () => {
  const [ann, ben, cleo, dan] = await phones(4, { registered: true });
  const { clock } = ann;
  const tablet = await ann.another();
  // Is there only to be blocked by the tablet later. Her folder isn't packed.
  const stranger = await ann.beside();
  await stranger.register();
  // What comes within a minute may be in any order.
  const pass = () => clock.skip(minutes(2));

  const relayFolder = ann.relay.board.folder;
  // The phones know the relay by its address, so the one that is put back must listen on the same
  // port.
  const port = Number(new URL(ann.relay.url).port);
  const copies = await emptyFolder();
  // The copy is taken while the relay runs. It must have stopped before its folder is replaced,
  // and starts again only from what was put back.
  await copyRelay(relayFolder, copies);
  await ann.relay.stop();
  await putBackRelay(relayFolder, copies);
  const relay = await startRelay({ port, folder: relayFolder, clock });
  await pass();
  // Closed on both of Ann's devices, since the later test expects that neither shows it.
  for (const { app } of [ann, tablet]) await app.losses.close("missed_chats");
  await clock.jump(days(3));
  await pass();

  const friends = { Ben: ben, Cleo: cleo, Dan: dan };
  for (const [name, friend] of Object.entries(friends)) {
    // Ann and each friend add one another. The friends don't add each other, and meet only in the
    // group.
    await ann.app.contacts.addContact(name, "", idOf(friend));
    await friend.app.contacts.addContact("Ann", "", idOf(ann));
  }
  await say(ann, ben, "Shall we sail?");
  await pass();
  await say(ben, ann, "On Sunday");
  await pass();
  await sendPicture(ann, ben, { caption: "The boat" });
  // Set but never sent, so it must come back as a draft and not as a message.
  ann.app.home.drafts.set(chatOf(ann, ben).contact.id, { text: "And bring" });
  await pass();

  const gid = await makeGroup(ann, [ben, cleo, dan]);
  await ann.app.groups.admin.groupSetAvatar(groupChat(ann, gid), png(64, 64));
  await ann.app.disappearing.setDisappearing(groupChat(ann, gid), days(90) / 1000);
  await pass();
  // A pause after each keeps the four greetings from arriving together.
  for (const sailor of [ann, ben, cleo, dan]) {
    await sayIn(sailor, gid, "Ahoy");
    await pass();
  }
  // Blocks calls alone. Cleo's messages still arrive, and she doesn't count among the blocked
  // peers.
  await ann.app.blocks.setBlockFlag(idOf(cleo), blockAudio | blockVideo, true);

  await shareDownloads(ann, ben);
  // Ben's Downloads folder is a link to Ann's, so both backups land in one place, where
  // `lookAtPlace` then expects two.
  for (const phone of [ben, ann]) {
    await backsUpToFolder(phone);
    expect(await phone.app.backups.run.backupNow()).toBe(true);
    await pass();
  }
  await lookAtPlace(ann);

  // Ann's computer is off when her friends get their pieces, when Ben writes, and when her tablet blocks somebody.
  for (const { wire } of Object.values(friends)) wire.cut();
  // The wires are cut before the pieces go out, and mended only once Ann has stopped. In another
  // order her computer could hear from her friends before it is packed.
  const holders = Object.values(friends).map((friend) => chatOf(ann, friend));
  expect(await ann.app.recovery.pieces.setupTrustedContacts(holders, 2)).toBeUndefined();
  await pass();
  await ann.stop();
  for (const { wire } of Object.values(friends)) wire.mend();
  await pass();
  // Goes to Ann's account while only her tablet runs. Her computer is packed without this message
  // and without the block that follows.
  await say(ben, tablet, "Are you there?");
  await tablet.app.blocks.setBlocked(idOf(stranger), true);
  await pass();

  // Everybody stops before the relay does, and all before the packing, so no file changes while it
  // is copied.
  for (const phone of [tablet, ben, cleo, dan, stranger]) await phone.stop();
  await relay.stop();
  // A link to Ann's.
  await rm(join(ben.folder, "home/Downloads"));
  // These names become the folders by which `start` finds each person, and the time lets the later
  // clock go on from this very moment.
  await pack({ ann, tablet, ben, cleo, dan, relay: { folder: relayFolder } }, clock.now());
});

/** As its page does. An earlier version noted there whose backups it found. */
async function lookAtPlace({ app: { backups } }: Phone): Promise<void> {
  const destination = await backups.places.destinationOf(backups.places.backupPlaces[0] as BackupPlace);
  // Looked up by name because not every version has this method. Where it is missing the call is
  // skipped, and the same code runs in either.
  await Reflect.get(backups.deletion, "othersIn")?.call(backups.deletion, destination);
  expect(await backups.restore.backupsIn(destination)).toHaveLength(2);
}

async function pack(folders: Record<string, { folder: string }>, now: number): Promise<void> {
  const all = await emptyFolder();
  // The pattern must match at the end of a path. A folder "ann/tmp" is left out with all that lies
  // in it, while "ann/tmp.txt" is kept.
  const filter = (path: string) => !needless.test(path);
  for (const [name, { folder }] of Object.entries(folders))
    await cp(folder, join(all, name), { recursive: true, preserveTimestamps: true, filter });
  await writeFile(join(all, "now"), `${now}`);
  // The archive bears the name of the current commit. Changes that aren't committed don't show in
  // it, and a second run at the same commit overwrites the first.
  const version = execFileSync("git", ["rev-parse", "--short=8", "HEAD"], { encoding: "utf8" }).trim();
  const file = join(import.meta.dirname, `${version}.tgz`);
  // The entries are named relative to `all`, so "ann", "relay" and "now" lie at the top of the
  // archive, where the later test looks for them.
  await create({ cwd: all, file, gzip: true, portable: true }, await readdir(all));
}
