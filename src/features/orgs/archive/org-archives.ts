import { Family } from "#core/family.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { BackupChain, madeAt } from "#features/backup/chains/backup-chain.ts";
import { BackupDestError, type RemoteBackup } from "#features/backup/places/destination.ts";
import type { S3Destination } from "#features/backup/places/destinations/s3-destination.ts";
import { bucketPrefix } from "#features/backup/places/org-backup-rule.ts";
import type { ForeignArchive, ForeignMessage } from "#platform/archives.ts";
import { errorKind } from "#platform/log-text.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { noAnswer, refusalSentence } from "../membership/refusals.ts";
import type { OrgPerson } from "../records/person.ts";

const largestPhoto = 40 << 20;

/** What the work backups of one member held. It is in memory alone, and goes when it is closed. */
export interface OrgArchive extends Omit<ForeignArchive, "opened"> {
  /** When the newest of the backups was made. */
  readonly newest: number | undefined;
  /** Nothing when it can't be had, or is no picture. */
  photo(message: ForeignMessage): Promise<Picture | undefined>;
}

export type OpenedArchive = { archive: OrgArchive; error?: never } | { archive?: never; error: string };

interface Watching {
  onProgress?: (done: number, total: number) => void;
  signal?: AbortSignal;
}

/** Lets an admin read what members have backed up into their organisation's own storage. */
export class OrgArchives extends Family {
  async openArchive(person: OrgPerson, watching: Watching = {}): Promise<OpenedArchive> {
    const { log, orgs, program } = this.app;
    const { word } = program.platform.device;
    if (!orgs.admin.isAdmin) return { error: refusalSentence(this.app, "forbidden") };
    if (!orgs.archiveOn)
      return {
        error: "Your organisation keeps no archive: its rules would need an archive kept in its own storage.",
      };
    const key = orgs.duties.archiveKeyOf(person);
    if (typeof key === "string") return { error: key };
    const target = orgs.backupTarget;
    if (!target) return { error: `The organisation’s storage cannot be read on this ${word}.` };
    try {
      const { secret, ...settings } = target;
      const prefix = bucketPrefix(person.mark);
      const { S3Destination } = await import("#features/backup/places/destinations/s3-destination.ts");
      const storage = new S3Destination(program.platform, { ...settings, prefix }, { secret });
      return await this.#read(storage, toBase64(key), watching);
    } catch (error) {
      if (error instanceof BackupDestError) {
        log("org", "org_archive_fail", { code: error.code });
        return { error: error.message };
      }
      log("org", "org_archive_fail", { e: errorKind(error) });
      return { error: noAnswer };
    }
  }

  async #read(storage: S3Destination, key: string, { onProgress, signal }: Watching): Promise<OpenedArchive> {
    // The oldest first, since later backups have the newer form of a message.
    const chains = BackupChain.group(await storage.list()).reverse();
    const backups = chains.flatMap(({ members }) => members);
    const total = backups.length;
    const partOf = (backup: number, from: number, to: number) =>
      storage.readRange(backups[backup] as RemoteBackup, from, to);
    const { archives, seals } = this.app.program.platform;
    /** What the storage has said. On the way back from the thread, it would be any failure. */
    let unread: unknown;
    const opening = archives.openForeign({
      key,
      chains: chains.map(({ members }) => members.map(({ size }) => size)),
      async read(backup, from, to) {
        if (from === 0) onProgress?.(backup, total);
        return partOf(backup, from, to).catch((error) => {
          unread = error;
          throw error;
        });
      },
      ...(signal && { signal }),
    });
    const archive = await opening.catch((error) => {
      throw unread ?? error;
    });
    const { chats, opened } = archive;
    onProgress?.(total, total);
    this.app.log("org", "org_archive_open", { parts: opened.length });
    if (total > 0 && opened.length === 0) {
      await archive.close();
      return { error: "Their backups could not be opened with the key the organisation holds." };
    }
    const times = opened.map((backup) => madeAt(backups[backup] as RemoteBackup));
    return {
      archive: {
        chats,
        newest: times.length > 0 ? Math.max(...times) : undefined,
        messages: (chat) => archive.messages(chat),
        close: () => archive.close(),
        async photo({ file, kind, mediaKey }) {
          if (kind !== "photo" || !file || !mediaKey || file.length < 1 || file.length > largestPhoto)
            return undefined;
          try {
            const sealed = await partOf(file.backup, file.at, file.at + file.length);
            return admitPicture(await seals.open(sealed, mediaKey, { spent: true }), "message");
          } catch {
            return undefined;
          }
        },
      },
    };
  }
}
