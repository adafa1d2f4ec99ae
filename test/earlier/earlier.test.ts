/*
 * Starts the people whom `write.ts` packed, with the code as it is now, and checks that nothing of
 * theirs is lost. Each archive in this folder gives one test, which unpacks it, takes up its clock
 * and relay, and starts each person from the folder of that name. What it first expects mirrors
 * what `write.ts` did, so the two must change together. After that the people go on writing, back
 * up, restore, block and enlarge their group, and one of them comes back weeks later.
 */
import { readdirSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { extract } from "tar";
import { expect, test } from "vitest";
import type { BackupPlace } from "#features/backup/places/place.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { backsUpToFolder, shareDownloads } from "#test/backups.ts";
import { days, minutes, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { chatOf, say, storedAt } from "#test/friends.ts";
import { groupChat, sayIn, textsAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, switchOn } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { startRelay } from "#test/relay.ts";
import { sendPicture } from "#test/send-media.ts";

/**
 * The name without its ending names the test and finds the archive again: "1a2b3c4d.tgz" gives
 * "1a2b3c4d".
 */
const versions = readdirSync(import.meta.dirname)
  .filter((name) => name.endsWith(".tgz"))
  .map((name) => basename(name, ".tgz"));

/** The people of `write.ts`, at the moment at which they stopped. `start` has one of their computers updated. */
async function peopleOf(version: string) {
  const folder = await emptyFolder();
  await extract({ file: join(import.meta.dirname, `${version}.tgz`), cwd: folder });
  // The clock goes on from the packed moment. With today's time, all the time since the packing
  // would seem to have passed for these people.
  const clock = new TestClock(Number(await readFile(join(folder, "now"), "utf8")));
  const relay = await startRelay({ clock, folder: join(folder, "relay") });
  // Nobody runs until `start` is called with a name, which is what lets Dan stay away until the
  // end.
  return { clock, start: (name: string) => switchOn(relay, clock, {}, join(folder, name)) };
}

test.each(versions)(
  "whoever had version %s keeps everything, and goes on",
  { timeout: 180_000 },
  async (version) => {
    const { clock, start } = await peopleOf(version);
    // Messages that come within a minute may be in any order, so two minutes between them keep the
    // lists below predictable.
    const pass = () => clock.skip(minutes(2));
    const ann = await start("ann");
    const tablet = await start("tablet");
    const ben = await start("ben");
    const cleo = await start("cleo");
    await pass();

    const gid = ann.app.conversations.all.find(({ group }) => group)?.group?.id ?? "";
    // System entries are left out, so that only what people wrote is compared.
    const texts = async (at: Phone, other: Phone) =>
      (await storedAt(at, other)).flatMap(({ system, text }) => (system ? [] : text));
    const before = ["Shall we sail?", "On Sunday", "The boat", "Are you there?"];
    // Soft checks let the test run on, so one run shows everything that an update has lost. "Are
    // you there?" was sent while this computer was off, so it has to come from the relay now.
    expect.soft(await texts(ann, ben)).toEqual(before);
    const photo = (await storedAt(ann, ben)).find(({ mediaKind }) => mediaKind === "image");
    expect.soft(photo && (await ann.app.media.files.mediaBytes(photo))).toEqual(png(400, 300));
    expect.soft(ann.app.home.drafts.get(chatOf(ann, ben).contact.id)?.text).toBe("And bring");
    for (const phone of [ann, tablet, ben, cleo]) {
      // One from each of the four who wrote in the group. Dan's is here although he isn't running.
      expect.soft(await textsAt(phone, gid)).toEqual(["Ahoy", "Ahoy", "Ahoy", "Ahoy"]);
      expect.soft(await widthOfPicture(phone, gid)).toBe(64);
      // Given in seconds: 90 days are 7,776,000,000 ms, thus 7,776,000.
      expect.soft(phone.app.disappearing.disappearForId(`g:${gid}`)).toBe(days(90) / 1000);
      expect.soft(phone.app.losses.has("missed_chats")).toBe(false);
    }
    const { backups, blocks, recovery } = ann.app;
    // Only calls from Cleo were blocked, so her messages must still come through.
    expect.soft([blocks.blocksAudio(idOf(cleo)), blocks.blocksMessages(idOf(cleo))]).toEqual([true, false]);
    expect.soft([...blocks.blockedPeers]).toEqual([...tablet.app.blocks.blockedPeers]);
    // The stranger, whom the tablet blocked while this computer was off. Ann's computer has to
    // learn of it from there.
    expect.soft(blocks.blockedPeers.size).toBe(1);
    // Ben, Cleo and Dan got their pieces only after Ann's computer was off.
    expect.soft(recovery.pieces.stillHolding).toHaveLength(3);

    await say(ann, ben, "Here I am");
    await pass();
    await say(ben, ann, "At last");
    await pass();
    await sendPicture(ben, ann, { caption: "The sea" });
    await pass();
    const all = [...before, "Here I am", "At last", "The sea"];
    // From here on failures end the test. The tablet has to show what Ann sent from her computer
    // as well as what Ben sent.
    expect([await texts(ann, ben), await texts(tablet, ben), await texts(ben, ann)]).toEqual([all, all, all]);
    await ann.app.groups.admin.groupSetAvatar(groupChat(ann, gid), png(80, 80));
    await pass();
    // The packed picture was 64 wide, so 80 proves that the new one has arrived.
    for (const phone of [ann, tablet, ben, cleo]) expect(await widthOfPicture(phone, gid)).toBe(80);

    // The folder of the backups lies elsewhere now, so the user chooses it anew.
    await shareDownloads(ann, ben);
    const folder = await ann.platform.backupFolders.passFor("downloads");
    const place = await backups.places.renew(backups.places.backupPlaces[0] as BackupPlace, { ...folder });
    expect(await backups.run.backupNow()).toBe(true);
    const kept = await backups.restore.backupsIn(await backups.places.destinationOf(place));
    // Ben's backup lies in the same folder and is of another account. Ann's new one doesn't show
    // up as a third.
    expect(kept.map(({ isOfAccount }) => isOfAccount)).toEqual([true, false]);

    // The backup above was made before this, so the desktop that restores below must not end up
    // without the block.
    await blocks.setBlocked(idOf(cleo), true);
    await pass();
    await ann.restart();
    const desktop = await ann.another();
    const there = await backsUpToFolder(desktop, ann);
    // The first of the list is taken as the newest. If the list is empty nothing is restored, and
    // the comparison below has to show it.
    const [newest] = await desktop.app.backups.restore.backupsIn(there);
    if (newest) await desktop.app.backups.restore.restoreFrom(there, newest);
    await pass();
    // What friends send it again may come before the backup.
    expect(new Set(await texts(desktop, ben))).toEqual(new Set(all));
    await say(cleo, ann, "Why don’t you answer?");
    await pass();
    for (const phone of [ann, tablet, desktop]) {
      expect(phone.app.blocks.isBlocked(idOf(cleo))).toBe(true);
      // Cleo never wrote to Ann alone before, so an empty chat means that the blocked message was
      // dropped on all three.
      expect(await texts(phone, cleo)).toEqual([]);
    }

    // Dan has been away all the time, and updates only as he returns.
    const eve = await ann.beside();
    await eve.register();
    await ann.app.contacts.addContact("Eve", "", idOf(eve));
    await eve.app.contacts.addContact("Ann", "", idOf(ann));
    // Eve joins while Dan is off, so his packed state knows nothing of her.
    await ann.app.groups.admin.groupAddMembers(groupChat(ann, gid), [idOf(eve)]);
    await pass();
    await sayIn(ben, gid, "Where is Dan?");
    // Timers that fell due in these weeks run once each. The 42 days stay below the 90 after which
    // messages disappear, so Ben's question must still be there for Dan.
    await clock.jump(days(42));
    await pass();
    const dan = await start("dan");
    await clock.skip(minutes(10));
    expect(await textsAt(dan, gid)).toContain("Where is Dan?");
    await sayIn(dan, gid, "Back from the sea");
    await pass();
    // Eve is among them: somebody added during Dan's absence must get what he writes too.
    for (const phone of [ann, tablet, desktop, ben, eve])
      expect(await textsAt(phone, gid)).toContain("Back from the sea");
  },
);

async function widthOfPicture(phone: Phone, gid: string): Promise<number | undefined> {
  // The group keeps its picture sealed in a file, with the key beside it in `photo`. Without
  // readable bytes or a known picture header the width is undefined, which fails the checks.
  const { avatarPath = "", photo } = groupChat(phone, gid).group;
  const bytes = await phone.app.storage.readSealed(avatarPath, photo?.key);
  return bytes && readPictureHeader(bytes)?.width;
}
