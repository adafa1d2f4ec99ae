/*
 * Times the app's backup and restore next to plain work on the same data, and prints both. The
 * media half comes first and needs no page: one phone is filled with files, backs them up to a
 * folder, and a second phone restores them after the folder's files were copied over to it. The
 * message half drives the app in a real page while its host runs as a process of its own, and this
 * process reads the same database directly for the comparison. Functions given to page.evaluate
 * run inside the page, so they can use only the page's globals and their own arguments.
 */
import { createHash, randomBytes } from "node:crypto";
import { copyFile, mkdir, open, readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import type { AppState } from "#app/app-state.ts";
import type { Program } from "#app/program.ts";
import { databasesIn } from "#platform/node/database.ts";
import { messageToJson, newMessage } from "#records/message.ts";
import { loadAllMessages } from "#storage/history/chats.ts";
import { newPhone } from "../phone.ts";
import { report } from "../report.ts";
import { Person } from "../start.ts";
import { chatId } from "../window/conversation.ts";

/**
 * A backup of 1,000,000 messages against reading, encoding and hashing them, where at most 2 times is fine; the host may grow
 * by 500 MB meanwhile, and no frame may be later than 100 ms. Then 1 GB of media, there and back, each against a copy of it
 * that is safe on the disk: at most 3 times is fine.
 */
export async function benchBackups(relay: string, browser: Browser): Promise<void> {
  await benchFiles(relay);
  await benchMessages(relay, browser);
}

async function benchMessages(relay: string, browser: Browser): Promise<void> {
  const years = await Person.join(relay, browser, { messages: 1_000_000, chats: 1000 });
  await years.velmura.startHost();
  const page = await years.velmura.open();
  await page.waitForFunction(() => window.velmura?.app.storeBoot.isOpen);
  // The folder and the key come back to this process, so that readEncodeHash can open the very
  // database that the host uses.
  const { folder, key } = await page.evaluate(async () => {
    const { app, platform } = window.velmura as Program;
    await app.backups.places.addBackupPlace("folder", {
      ...(await platform.backupFolders.passFor("downloads")),
    });
    return { folder: platform.files.support, key: (await app.storeBoot.dbKeyFor()) ?? "" };
  });
  // Runs to its end before the backup begins, so that neither slows the other. Its memory is this
  // process's own and never counts as the host's growth.
  const bare = await readEncodeHash(folder, key);
  const host = await watchMemory(years.velmura.pid);
  const { latest, rest, took } = await page.evaluate(backUp);
  // Has to come before the host is stopped, since the figures are read from the running process.
  const grown = await host.end();
  report("a backup of 1,000,000 messages", ["to a folder", took], ["read, encoded and hashed", bare]);
  console.log(`meanwhile the host grew by ${grown} MB`);
  report("its latest frame", ["while backing up", latest], ["in ten seconds at rest", rest]);
  await restoreInWindow(page);
  await years.velmura.stop();
}

/** Runs in the page. */
async function backUp(): Promise<{ took: number; latest: number; rest: number }> {
  const { app } = window.velmura as Program;
  let latest = 0;
  let last = performance.now();
  let isOver = false;
  const watch = (now: number) => {
    // Counts only what goes beyond a sixtieth of a second: a frame 50 ms after the last one is
    // about 33 ms late. On a faster screen the difference is below zero, and the maximum stays as
    // it was.
    latest = Math.max(latest, now - last - 1000 / 60);
    last = now;
    if (!isOver) requestAnimationFrame(watch);
  };
  requestAnimationFrame(watch);
  await app.clock.sleep(10_000);
  // The same watcher serves both spans. What it found at rest is put aside and the maximum set
  // back to 0, or a late frame at rest would count against the backup.
  const rest = latest;
  latest = 0;
  const started = performance.now();
  const isDone = await app.backups.run.backupNow();
  const took = performance.now() - started;
  // Ends the watcher: the next frame still calls it, but it asks for no further one.
  isOver = true;
  if (!isDone) throw new Error([...app.backups.places.placeStatus.values()][0]?.err);
  return { took, latest, rest };
}

/** All of it is there already, so this shows what reading a backup costs. */
async function restoreInWindow(page: Page): Promise<void> {
  const took = await page.evaluate(async () => {
    const { backups } = (window.velmura as Program).app;
    const [place] = backups.places.backupPlaces;
    if (!place) throw new Error("no place");
    const destination = await backups.places.destinationOf(place);
    const [found] = await backups.restore.backupsIn(destination);
    const started = performance.now();
    if (found) await backups.restore.restoreFrom(destination, found);
    return performance.now() - started;
  });
  console.log(`restoring it where nothing is missing: ${(took / 1000).toFixed(0)} s`);
}

async function readEncodeHash(folder: string, key: string): Promise<number> {
  const db = databasesIn(folder).open("velmura_messages.db", key);
  const started = performance.now();
  for (const { id } of db.all<{ id: string }>("SELECT id FROM contacts")) {
    // Walks through a chat page by page. The time and id of a page's last message tell where the
    // next page begins, and an empty page ends the chat, at once if it has no messages.
    for (let page = loadAllMessages(db, id); page.length > 0; ) {
      for (const message of page)
        createHash("sha256")
          .update(JSON.stringify(messageToJson(message)))
          .digest("hex");
      const last = page.at(-1);
      page = last ? loadAllMessages(db, id, { at: last.ts, id: last.id }) : [];
    }
  }
  const took = performance.now() - started;
  db.close();
  return took;
}

/** Gives by how many megabytes a process has grown at most. */
async function watchMemory(pid = 0): Promise<{ end(): Promise<number> }> {
  // Linux gives the resident size in kB, so 512,000 there becomes 500 here. A status without that
  // line counts as 0.
  const now = async () =>
    Number(/VmRSS:\s+(\d+)/.exec(await readFile(`/proc/${pid}/status`, "utf8"))?.[1] ?? 0) / 1024;
  const before = await now();
  let most = before;
  const timer = setInterval(async () => {
    most = Math.max(most, await now());
  }, 100);
  return {
    async end() {
      // Without this the timer would go on reading ten times a second and keep the process from
      // ending.
      clearInterval(timer);
      return Math.round(most - before);
    },
  };
}

/**
 * 40 files of 25,000,000 bytes make the 1 GB.
 */
const count = 40;
const size = 25_000_000;

async function benchFiles(relay: string): Promise<void> {
  const from = await newPhone(relay);
  const files = await addMedia(from.app);
  // Copies the sealed files as they lie on the disk, before the backup starts, so the two never
  // share the disk.
  const copied = await copyAll(files, join(from.app.storage.root, "copies"));
  const home = (app: AppState) => join(app.program.platform.files.documents, "../home/Downloads");
  await addPlace(from.app);
  let started = performance.now();
  if (!(await from.app.backups.run.backupNow())) throw new Error("no backup");
  report("1 GB of media", ["backed up to a folder", performance.now() - started], ["copied", copied]);

  const to = await newPhone(relay);
  // The second phone takes on the first one's recovery phrase before it looks for a backup.
  await to.app.recovery.restoreFromPhrase(from.app.onboarding.recoveryPhrase.join(" "));
  await mkdir(home(to.app), { recursive: true });
  // Carries the backup over while no clock runs. copyFile takes files only, so the folder must
  // hold no folders.
  for (const name of await readdir(home(from.app)))
    await copyFile(join(home(from.app), name), join(home(to.app), name));
  const destination = await to.app.backups.places.destinationOf(await addPlace(to.app));
  const [found] = await to.app.backups.restore.backupsIn(destination);
  started = performance.now();
  const added = found && (await to.app.backups.restore.restoreFrom(destination, found));
  // Finding no backup, restoring nothing and restoring only 39 of the 40 all end here, so a time
  // is reported only for a whole restore.
  if (!added || added < count) throw new Error(`${added} came back: ${to.app.backups.restore.importError}`);
  report("1 GB of media", ["restored from a folder", performance.now() - started], ["copied", copied]);
  await Promise.all([from.stop(), to.stop()]);
}

async function addPlace({ backups, program }: AppState) {
  return backups.places.addBackupPlace("folder", {
    ...(await program.platform.backupFolders.passFor("downloads")),
  });
}

async function addMedia({ clock, conversations, storage }: AppState): Promise<string[]> {
  const contact = { id: chatId, nickname: "Ann", handle: "", online: false };
  const chat = conversations.create(contact);
  const paths: string[] = [];
  for (let n = 0; n < count; n++) {
    // Random bytes can't be compressed and no two files are alike, so no shortcut of that kind can
    // flatter the times.
    const mediaPath = await storage.writeSealedBlob("media", `photo${n}.enc`, randomBytes(size));
    const more = { mediaKind: "image", mediaKey: "key", mediaPath } as const;
    await conversations.add(chat, newMessage(`m${n}`, true, "", clock.now(), more));
    paths.push(mediaPath);
  }
  return paths;
}

async function copyAll(paths: string[], folder: string): Promise<number> {
  await mkdir(folder);
  const started = performance.now();
  for (const [index, path] of paths.entries()) {
    const source = await open(path);
    const copy = await open(join(folder, String(index)), "w");
    // One buffer of 1,048,576 bytes serves the whole file. 25,000,000 bytes take 24 full reads,
    // the last of 882,752 bytes, which is why bytesRead and not the buffer's length decides what
    // is written.
    const piece = new Uint8Array(1 << 20);
    for (let left = (await stat(path)).size; left > 0; ) {
      const { bytesRead } = await source.read(piece);
      await copy.write(piece, 0, bytesRead);
      left -= bytesRead;
    }
    // Waits until the data is on the disk. Without it the time would mostly be that of filling the
    // system's cache, too easy a yardstick for a backup.
    await copy.sync();
    await Promise.all([source.close(), copy.close()]);
  }
  return performance.now() - started;
}
