import { Family } from "#core/family.ts";
import type { ArchiveToWrite, ListedFile, WrittenArchive } from "#platform/archives.ts";
import { errorText } from "#platform/log-text.ts";
import { isOver, Over } from "#platform/over.ts";
import type { Json } from "#platform/platform.ts";
import { PlatformError } from "#platform/platform.ts";
import { Formers } from "#records/former-keys.ts";
import { readKeysOfWords } from "#storage/backup-key.ts";
import { resolveMedia } from "#storage/moved-paths.ts";
import { safeName } from "#storage/velmura-storage.ts";
import { diskIsFull } from "#ui/attempt.ts";
import { keptBack, recordedCalls, sections } from "./sections.ts";

export const formerKeysField = "former_keys";

export const tooMany =
  "The messages on this device take more than 1 GB, which no backup can hold. Clear chats that you no longer need, and back up again.";

/** All that a backup holds, but for messages and their files, which never leave the disk's side. */
export interface CollectedBackup {
  readonly fields: Record<string, Json>;
  readonly files: ListedFile[];
  readonly media: boolean;
  /** Without them, it lacks circles, call notes and all else that is kept for each person or chat, or the wallet and communities. */
  readonly hasRows: boolean;
}

/** Writes the account into sealed archives. */
export class BackupArchives extends Family {
  /** The work of the lock's last opening ends when it closes. */
  #opening = new AbortController();

  /** "files" also stands for messages: a backup with media reads both. "rows" stands for nothing else. */
  #lacks: string | undefined;

  /** Why the last backup file could not be made, where the user can do something about it. */
  exportError: string | undefined;

  override async load(): Promise<void> {
    this.#lacks = await this.app.secureStore.backupLacks.read();
  }

  /** Whether a part of the history or the rows can't be read, so that the last backup lacks what was there. Older ones may have it. */
  get lacksMessages(): boolean {
    return this.#lacks !== undefined;
  }

  override storeClosed(): void {
    this.#opening.abort();
    this.#opening = new AbortController();
  }

  override stop(): void {
    this.#opening.abort();
  }

  /** Fires at the lock and with the account: what reads the history ends then. */
  get untilClosed(): AbortSignal {
    return this.#opening.signal;
  }

  /**
   * A whole backup in one file, for the user to keep. Gives its path in "tmp"; dispose of it. Nothing when it fails. `sealedFor`
   * is a key for another device, which may not be able to open the user's own backups.
   */
  async exportBackupToFile({
    media = true,
    sealedFor,
  }: {
    media?: boolean;
    sealedFor?: string | undefined;
  } = {}): Promise<string | undefined> {
    const { clock, log, storage } = this.app;
    const startedAt = clock.now();
    let path: string | undefined;
    this.exportError = undefined;
    try {
      const key = sealedFor ?? (await this.app.backups.keys.forSealing());
      if (!key) return undefined;
      // Another export may be under way.
      path = await storage.newScratchFile("backup.velmura");
      await this.writeArchive(await this.collectBackup(media), { key, path, startedAt });
      return path;
    } catch (error) {
      if (!isOver(error)) log("backup", "export_fail", { err: errorText(error) });
      if (isTooMuch(error)) this.exportError = tooMany;
      await storage.disposeTmp(path);
      return undefined;
    }
  }

  /** Fails behind the lock and before the chats are loaded: whatever isn't there would count as deleted. */
  async collectBackup(media: boolean): Promise<CollectedBackup> {
    const { clock, conversations, ended, rows, storeBoot, zidure } = this.app;
    const opening = this.untilClosed;
    // The chats come first, and some families have yet to read what is theirs, such as the wallet.
    await this.app.until(() => storeBoot.storeSettled || !storeBoot.isOpen || ended.aborted);
    if (!storeBoot.isOpen) throw closed();
    const { draftsDocument, inboxDocument, v4Document } = zidure;
    const hasRows =
      (await rows.open()) &&
      [v4Document, inboxDocument, draftsDocument].every(({ isWritable }) => isWritable);
    const contacts = conversations.all.map(({ contact: { accountId, handle, id, nickname } }) => ({
      id,
      nickname,
      handle,
      ...(accountId && { account: accountId }),
    }));
    const fields: Record<string, Json> = { v: 1, created: clock.now(), contacts };
    for (const { collect } of sections)
      for (const [name, value] of Object.entries(await collect(this.app)))
        if (value !== undefined && !isEmpty(value)) fields[name] = value;
    const files = media ? await this.#ownFiles(fields) : [];
    if (opening.aborted) throw closed();
    return { fields, files, media, hasRows };
  }

  /** Fails when anything of it can't be read, or the lock closes the history. */
  async writeArchive(
    backup: CollectedBackup,
    how: Pick<ArchiveToWrite, "key" | "path" | "startedAt" | "begins" | "most" | "since" | "state">,
  ): Promise<WrittenArchive> {
    const { log, program, storage } = this.app;
    const fields = { ...backup.fields, ...(await this.#formerKeys(how.key)) };
    const written = await program.platform.archives.write({
      ...backup,
      ...how,
      fields,
      root: storage.root,
      signal: this.untilClosed,
      history: await this.history(),
    });
    const { bytesOfFiles, chats, files, unchanged, unread } = written;
    // Neither changes nor chats alone tell whether all files can be read again. The rows are whole in each backup.
    const looksAtAll =
      this.#lacks === "rows" || (how.since === undefined && (backup.media || this.#lacks !== "files"));
    if (unread > 0) log("backup", "unread", { n: unread });
    if (unread > 0) await this.#noteLack(backup.media || this.#lacks === "files" ? "files" : "messages");
    else if (!backup.hasRows) await this.#noteLack(this.#lacks ?? "rows");
    else if (looksAtAll) await this.#noteLack(undefined);
    const mb = inMb(bytesOfFiles);
    log("backup", "collected", { chats, media: files, mb });
    if (!unchanged) log("backup", "export_ok", { files, mb });
    return written;
  }

  /**
   * What older backups open with, from before the account moved to new words. Only the user's own words may lead to it: an organisation,
   * or a device without the words, opens what is sealed for it and nothing else.
   */
  async #formerKeys(key: string): Promise<Record<string, Json>> {
    const { secureStore } = this.app;
    const former = (await secureStore.formerKeys.read()).map((one) => ({ ...one, done: true }));
    const isForUser = former.length > 0 && (await readKeysOfWords(secureStore)).includes(key);
    return isForUser ? { [formerKeysField]: Formers.encode(former) ?? "" } : {};
  }

  async #noteLack(lacks: string | undefined): Promise<void> {
    if (this.#lacks === lacks) return;
    this.#lacks = lacks;
    this.app.changed();
    await this.app.secureStore.backupLacks.keep(lacks);
  }

  /** As an archive lists them, by their names. */
  async recordedCalls(): Promise<Record<string, Json>> {
    const { recording_index = {} } = await recordedCalls.collect(this.app);
    return recording_index as Record<string, Json>;
  }

  /** What the user has taken back from the others, by its chats, as an archive lists it. */
  async keptBack(): Promise<Record<string, Json>> {
    const { withdrawn = {} } = await keptBack.collect(this.app);
    return withdrawn as Record<string, Json>;
  }

  async history(): Promise<ArchiveToWrite["history"]> {
    const { messageStore, storeBoot } = this.app;
    const key = await storeBoot.dbKeyFor();
    if (!key || !storeBoot.isOpen) throw closed();
    if (!(await messageStore.share())) throw new PlatformError("full", diskIsFull);
    return { slot: this.app.slot, key };
  }

  /** Lists the account's own files: pictures, and what was kept of calls. */
  async #ownFiles({ recording_index, transcript_index }: Record<string, Json>): Promise<ListedFile[]> {
    const { avatars, contacts, conversations, rows, storage } = this.app;
    const files: ListedFile[] = [];
    const add = (path: string | undefined, more: Omit<ListedFile, "path" | "cat">) => {
      if (path) files.push({ cat: "profile", path: resolveMedia(path, storage), ...more });
    };
    const mine = avatars.myAvatarPath;
    add(mine, { role: "self", k: (mine && storage.avatarKeyFor(mine)) ?? null });
    for (const [who, { key, path }] of rows.peerAvatars.all)
      if (!contacts.isOfficial(who)) add(path, { role: "peer", who, k: key ?? null });
    for (const { contact, group } of conversations.all)
      add(group?.avatarPath, { role: "group", who: contact.id, k: group?.photo?.key ?? null });
    for (const [cat, index] of [
      ["recordings", recording_index],
      ["transcripts", transcript_index],
    ] as const)
      for (const [name, { k, thumb }] of Object.entries(
        (index ?? {}) as Record<string, Record<string, Json>>,
      ))
        for (const one of [name, thumb])
          if (typeof one === "string" && one && one === safeName(one))
            files.push({
              cat,
              path: `${storage.dirFor(cat)}/${one}`,
              // An edited one has the same name, and may be as long as before.
              ...(cat === "transcripts" && typeof k === "string" && { k }),
            });
    return files;
  }
}

function closed(): Error {
  return new Over("the history is closed");
}

/** Whether an archive failed because it would hold more messages than any device reads, or more than its place takes. */
export function isTooMuch(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "too-long";
}

export function inMb(bytes: number): string {
  return (bytes / (1 << 20)).toFixed(1);
}

function isEmpty(value: Json): boolean {
  return typeof value === "object" && value !== null && Object.keys(value).length === 0;
}
