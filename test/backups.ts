import { copyFile, mkdir, symlink } from "node:fs/promises";
import { dirname } from "node:path";
import { sealMedia } from "#crypto/media/media.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import type { Permit } from "#features/backup/chains/deletion.ts";
import type { BackupDestination, RemoteBackup } from "#features/backup/places/destination.ts";
import type { Json } from "#records/message.ts";
import { readBackupKey } from "#storage/backup-key.ts";
import type { Phone } from "./phone.ts";
import { UserHome } from "./user-home.ts";

/** Makes the phone's "Downloads" a place for backups, with those that another phone has in its own. */
export async function backsUpToFolder(phone: Phone, likeThatOf?: Phone): Promise<BackupDestination> {
  const { app, platform } = phone;
  const { places } = app.backups;
  const folder = await platform.backupFolders.passFor("downloads");
  const place = await places.addBackupPlace("folder", { ...folder });
  const home = new UserHome(phone);
  const other = likeThatOf && new UserHome(likeThatOf);
  for (const name of (await other?.saved()) ?? []) {
    await mkdir(dirname(`${home.home}/${name}`), { recursive: true });
    await copyFile(`${other?.home}/${name}`, `${home.home}/${name}`);
  }
  return places.destinationOf(place);
}

/** What the user's own tap on "Delete" gives. */
export function permitFor({ app }: Phone, backup: RemoteBackup): Permit {
  return app.backups.deletion.asked({ id: undefined, members: [backup] });
}

/** What a user does with a backup that lies somewhere on their computer. Gives why it wasn't taken, or how much was new. */
export async function importFile({ app }: Phone, path = ""): Promise<number | string | undefined> {
  const copy = await app.storage.newScratchFile("picked.velmura");
  await copyFile(path, copy);
  return (await app.backups.restore.importBackupFromFile(copy)) ?? app.backups.restore.importError;
}

/** Both computers have the same "Downloads", as with a disk in the network. Do it before either has saved anything there. */
export async function shareDownloads(a: Phone, b: Phone): Promise<void> {
  const [at, other] = [a, b].map((phone) => `${new UserHome(phone).home}/Downloads`) as [string, string];
  await mkdir(at, { recursive: true });
  await mkdir(dirname(other), { recursive: true });
  await symlink(at, other);
}

/** Writes a backup as any program could that has the account's words, and gives its path. */
export async function backupOf({ app }: Phone, header: Json, bodies: Uint8Array[] = []): Promise<string> {
  const key = (await readBackupKey(app.secureStore)) ?? "";
  const { blob: sealed } = await sealMedia(utf8(JSON.stringify(header)), key);
  const length = new Uint8Array(4);
  new DataView(length.buffer).setUint32(0, sealed.length);
  const path = await app.storage.newScratchFile("made.velmura");
  await app.program.platform.files.write(path, concatBytes(utf8("VLMB2\n"), length, sealed, ...bodies));
  return path;
}
