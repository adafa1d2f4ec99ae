import { Family } from "#core/family.ts";
import { asObject, asText } from "#core/json.ts";
import { applyEarlyToImported } from "#features/messaging/receiving/early-controls.ts";
import type { ArchiveProblem, ReadArchives, RestoredFace } from "#platform/archives.ts";
import { logError } from "#platform/log-error.ts";
import { errorText } from "#platform/log-text.ts";
import { type ChosenFile, isFullDisk } from "#platform/platform.ts";
import { isFocus } from "#records/conversation.ts";
import { Formers } from "#records/former-keys.ts";
import { readKeysOfWords } from "#storage/backup-key.ts";
import { plainWhen } from "#ui/language/time-labels.ts";
import { formerKeysField, inMb } from "../archive/backup-archives.ts";
import { keptBack, type RestoredChats, recordedCalls, sections } from "../archive/sections.ts";
import { BackupChain, madeAt, newestOf } from "../chains/backup-chain.ts";
import {
  BackupDestError,
  type BackupDestination,
  type OnProgress,
  type RemoteBackup,
} from "../places/destination.ts";
import { orgPlaceId } from "../places/org-backup-rule.ts";
import type { BackupPlace } from "../places/place.ts";
import { releaseBackupLock, takeBackupLock } from "../run/backup-lock.ts";
import { followChanges } from "./follow-changes.ts";

const noRoom = "This device has no room to bring the backup down.";

const meetsBackup = "A backup is being made right now. Try again when it is done.";

const meetsOther = "Chats are coming in on this device right now. Try again when they are here.";

const keptForOrg = "Your organisation keeps these backups.";

const problems: Record<ArchiveProblem, string> = {
  missing: "That file is not there any more.",
  unopened:
    "This backup was made with different 12 words, so it cannot be opened here (or the file is damaged). One that was made after you set a PIN also needs the part of its key that your relay keeps. If you used another relay then, start Velmura with that one, move your account there, and restore the backup. If not, the relay may have lost that part.",
  damaged: "This is not a Velmura backup, or the file is damaged.",
  gap: "This backup is not whole: one of its parts is missing. Try the one before it.",
};

type Opened = Extract<ReadArchives, { problem?: never }>;

/** What a place has of one chain. */
export interface KeptBackup extends RemoteBackup {
  /** False for another account's. Nothing while nobody can tell. */
  readonly isOfAccount: boolean | undefined;
}

interface Restored {
  /** Messages that weren't here. */
  readonly added: number;
  /** How many archives of the chain were read. */
  readonly archives: number;
}

/** Brings backups back. It adds to what is here, and deletes nothing. */
export class BackupRestore extends Family {
  /** Why the last import failed, for the user to read. */
  importError: string | undefined;
  /** No key that is here opens what was to be imported last. */
  lacksKey = false;
  restoring = false;
  deleting = false;
  /** Parts of the backup that was restored last are missing, damaged or out of reach: it came back as it was at this time. */
  restoredAsOf: number | undefined;

  /** While the relay keeps back what opens the backups from before a reset of the PIN. */
  get closedUntil(): string | undefined {
    const { oldBackupsAt = 0, oldBackupsClosed } = this.app.accountPin;
    if (!oldBackupsClosed) return undefined;
    return `Backups from before your PIN was reset open again on ${plainWhen(oldBackupsAt)}. Keep them.`;
  }

  /** On a device that knows only the words after a move. */
  get #formerWordsNeeded(): string | undefined {
    return this.app.newWords.lacksFormerWords
      ? "This backup was made with other 12 words. If they are those from before your account moved to new ones, enter them under “My old 12 words”."
      : undefined;
  }

  /** One for each chain: its newest backup, with the size of all. */
  async backupsIn(destination: BackupDestination): Promise<KeptBackup[]> {
    const kept: KeptBackup[] = [];
    for (const chain of BackupChain.group(await destination.list()))
      kept.push({
        ...newestOf(chain),
        created: madeAt(newestOf(chain)),
        size: chain.members.reduce((sum, { size }) => sum + size, 0),
        isOfAccount: await this.app.backups.chains.isOfAccount(destination, chain),
      });
    return kept;
  }

  /** An organisation's archive isn't the member's to delete. */
  isKeptFor({ id }: BackupPlace): boolean {
    return id === orgPlaceId && this.app.orgs.archiveOn;
  }

  /** The whole chain goes, since the rest would be worth nothing. */
  async deleteBackupIn(place: BackupPlace, backup: RemoteBackup): Promise<void> {
    if (this.isKeptFor(place)) throw new BackupDestError("refused", keptForOrg);
    const { cloud, deletion, places, run } = this.app.backups;
    await cloud.giveWay();
    // A run may be about to add to that chain. A long one outlasts its lock.
    if (run.backupRunning || !(await takeBackupLock(this.app)))
      throw new BackupDestError("refused", meetsBackup);
    this.deleting = true;
    try {
      const destination = await places.destinationOf(place);
      const id = BackupChain.chainOf(backup.name);
      const all = id === undefined ? [] : BackupChain.group(await destination.list());
      const chain = all.find((one) => one.id === id) ?? { id, members: [backup] };
      await deletion.carryOut(destination, deletion.asked(chain));
    } finally {
      await releaseBackupLock(this.app);
      this.deleting = false;
      this.app.changed();
    }
  }

  /** Gives how many messages weren't here yet; nothing when it fails, and then `importError` says why if it is known. */
  restoreFrom(
    destination: BackupDestination,
    backup: RemoteBackup,
    onProgress?: OnProgress,
  ): Promise<number | undefined> {
    return this.#alone(async () => {
      const { log } = this.app;
      const { kind } = destination;
      const paths: string[] = [];
      try {
        const parts = await this.#partsOf(destination, backup);
        const total = parts.reduce((sum, { size }) => sum + size, 0);
        let done = 0;
        let fetched = 0;
        for (const [index, part] of parts.entries()) {
          const path = this.app.backups.run.workFile(`restore-${index}.velmura`);
          paths.push(path);
          try {
            await destination.download(part, path, (received, ofPart) =>
              onProgress?.(done + received, total || ofPart),
            );
          } catch (error) {
            // The backups before the one that failed are worth having, as where one is missing.
            if (fetched === 0 || !(error instanceof BackupDestError)) throw error;
            log("backup", "fetch_fail", { kind, code: error.code });
            break;
          }
          done += part.size;
          fetched++;
        }
        log("backup", "fetched", { kind, parts: fetched, mb: inMb(done) });
        const restored = await this.#import(paths.slice(0, fetched));
        if (!restored) return undefined;
        // The others may come back later, such as from a folder that isn't in step yet.
        const members = parts.slice(0, restored.archives);
        const chain = { id: BackupChain.chainOf(backup.name), members };
        const isWhole = members.length === parts.length;
        await this.app.backups.spared.noteRestored(chain, isWhole);
        if (!isWhole) this.restoredAsOf = madeAt(newestOf(chain));
        return restored.added;
      } catch (error) {
        if (!(error instanceof BackupDestError)) throw error;
        this.importError = error.message;
        log("backup", "fetch_fail", { kind, code: error.code });
        return undefined;
      } finally {
        for (const path of paths) await this.app.program.platform.files.remove(path).catch(() => {});
      }
    });
  }

  /** Restores from a file of any kind that this account has sealed. It stays where it is. Gives how many messages weren't here yet. */
  importBackupFromFile(path: string): Promise<number | undefined> {
    return this.#alone(async () => (await this.#import([path]))?.added);
  }

  /** Restores from a file that the user has chosen. Only what lies in Velmura's folder can be read without a window. */
  importChosenFile(file: ChosenFile): Promise<number | undefined> {
    return this.#alone(async () => {
      const { ended, program, storage } = this.app;
      const copy = await storage.newScratchFile(file.name);
      try {
        await program.platform.files.copyIn(copy, file, { signal: ended });
        return (await this.#import([copy]))?.added;
      } finally {
        await storage.disposeTmp(copy);
      }
    });
  }

  /** Takes over everything that another device of the user has. */
  importFromDevice(path: string, signal: AbortSignal): Promise<number | undefined> {
    return this.#inTurn(signal, async () => (await this.#import([path], signal))?.added);
  }

  /** Takes over what another device of the user found missing here. What was deleted here stays deleted. */
  importDelta(path: string, signal: AbortSignal): Promise<number | undefined> {
    return this.#inTurn(signal, () => this.#takeDelta(path, signal));
  }

  /** A chain up to this backup. */
  async #partsOf(destination: BackupDestination, backup: RemoteBackup): Promise<readonly RemoteBackup[]> {
    const id = BackupChain.chainOf(backup.name);
    if (id === undefined || !destination.canList) return [backup];
    const chain = BackupChain.group(await destination.list()).find((one) => one.id === id);
    if (!chain) return [backup];
    const last = chain.members.findIndex(({ name }) => name === backup.name);
    return last < 0 ? chain.members : chain.members.slice(0, last + 1);
  }

  /** Restores when no backup is running. Another device can wait. */
  async #inTurn(signal: AbortSignal, work: () => Promise<number | undefined>): Promise<number | undefined> {
    const isBusy = () => this.restoring || this.app.backups.run.backupRunning;
    // Other work may have waited too, and have begun first.
    while (isBusy() && !signal.aborted) await this.app.until(() => signal.aborted || !isBusy());
    return this.#alone(work);
  }

  async #alone(work: () => Promise<number | undefined>): Promise<number | undefined> {
    const { backups, ended, log, quiet } = this.app;
    const inTheWay = this.restoring ? meetsOther : undefined;
    this.importError = backups.run.backupRunning ? meetsBackup : inTheWay;
    this.lacksKey = false;
    if (quiet.decoyActive || this.restoring || backups.run.backupRunning) return undefined;
    this.restoring = true;
    this.restoredAsOf = undefined;
    this.app.changed();
    try {
      return await work();
    } catch (error) {
      if (ended.aborted) throw error;
      if (isFullDisk(error)) this.importError = noRoom;
      log("backup", "import_fail", { err: errorText(error) });
      return undefined;
    } finally {
      this.restoring = false;
      this.app.changed();
    }
  }

  async #takeDelta(path: string, until: AbortSignal): Promise<number | undefined> {
    const { backups, connection, log, media, outgoing, program, storage } = this.app;
    const { archives } = program.platform;
    const signal = AbortSignal.any([until, backups.archives.untilClosed]);
    const job = {
      paths: [path],
      keys: await this.#keys(),
      history: await backups.archives.history(),
      signal,
    };
    const read = await archives.read(job);
    if (read.problem) {
      log("sync", "import_fail", { why: read.detail });
      return undefined;
    }
    outgoing.numberAbove(read.largest);
    const delta = { official: program.build.official.accountId };
    try {
      const restored = await archives.restore({
        ...job,
        delta,
        root: storage.root,
        now: connection.sharedNow,
      });
      log("sync", "admit", { kept: restored.added, dropped: restored.messages - restored.added });
      await recordedCalls.restore(this.app, read.fields, this.#chatsOf(read));
      return restored.added + (await followChanges(this.app, read.fields, this.#chatsOf(read)));
    } finally {
      // What came before it was stopped stays.
      if (this.app.storeBoot.isOpen) {
        await this.#showRestored();
        await keptBack.restore(this.app, read.fields, this.#chatsOf(read));
        await this.#hearWhatHasChanged(read);
      }
      media.downloads.drainHeldMedia();
    }
  }

  /** All devices of an account have the first, also those without the words. */
  async #keys(): Promise<string[]> {
    const shared = this.app.identity?.syncArchiveKey();
    return [...(shared ? [shared] : []), ...(await this.app.backups.keys.forOpening())];
  }

  /** Brings back what can be had of a chain: one whose later parts are missing or damaged, up to these. */
  async #import(paths: string[], until?: AbortSignal): Promise<Restored | undefined> {
    const { backups, connection, log, outbox, outgoing, program, secureStore, storage } = this.app;
    const keys = await this.#keys();
    if (keys.length === 0) return undefined;
    const job = {
      keys,
      paths,
      history: await backups.archives.history(),
      signal: until ? AbortSignal.any([until, backups.archives.untilClosed]) : backups.archives.untilClosed,
    };
    // A deletion that can still be undone has left its messages in the history, where they would pass for being here.
    await this.app.messages.commitPendingDelete();
    const read = await program.platform.archives.read(job);
    if (read.problem) {
      log("backup", read.problem === "gap" ? "chain_broken" : "import_fail", { why: read.detail });
      if (read.whole > 0) return this.#import(paths.slice(0, read.whole), until);
      this.lacksKey = read.problem === "unopened";
      this.importError =
        (this.lacksKey && (this.closedUntil ?? this.#formerWordsNeeded)) || problems[read.problem];
      return undefined;
    }
    if (paths.length > 1) log("backup", "chain_merged", { parts: paths.length });
    // What is written meanwhile must not get the id of a message that is about to come.
    outgoing.numberAbove(read.largest);
    // Only the device that they were written on goes on sending them. First, or one that is cut off here would seem to send them for ever.
    if (read.unsent.length > 0) await outbox.notSent.refuseAll(read.unsent);
    const chats = this.#chatsOf(read);
    await this.#takeFormerKeys(read);
    await this.#restoreFields(read, chats, true);
    const restored = await program.platform.archives
      .restore({ ...job, root: storage.root, now: connection.sharedNow })
      .catch(async (error) => {
        // What came before it was stopped stays.
        if (this.app.storeBoot.isOpen) {
          await this.#showAgain(read);
          await this.#hearWhatHasChanged(read);
        }
        throw error;
      });
    await this.#showAgain(read);
    await this.#restoreFields(read, chats, false);
    await this.#takeFaces(restored.faces, chats);
    await this.#hearWhatHasChanged(read);
    // Behind the lock there are no chats, and whatever belongs to one was left out.
    job.signal.throwIfAborted();
    // The offer stays on the screen, to tell of it, but doesn't come again after a restart.
    if (!read.ofOneChat) await secureStore.restoreOfferDue.save(false);
    this.app.media.downloads.drainHeldMedia();
    // Newer pictures may have been waiting for these chats.
    await this.app.avatars.peers.retryWaiting();
    log("backup", "media_restored", { n: restored.files });
    log("backup", "import_ok", { msgs: restored.messages, added: restored.added, chats: read.chats.size });
    return { added: restored.added, archives: paths.length };
  }

  /**
   * With them, backups from before a move to new words open here too. Others than the user may have sealed what another key opens, also
   * one of the words that the account has left.
   */
  async #takeFormerKeys({ fields, openedWith }: Opened): Promise<void> {
    const { formerKeys, secureStore } = this.app;
    const former = Formers.decode(asText(fields[formerKeysField]));
    if (former.length > 0 && (await readKeysOfWords(secureStore)).includes(openedWith))
      await formerKeys.adopt(former);
  }

  #chatsOf({ chats, fields }: Opened): RestoredChats {
    const { conversations } = this.app;
    const created = new Set<string>();
    const accounts = new Map<string, string>();
    for (const value of Array.isArray(fields.contacts) ? fields.contacts : []) {
      const { account, id } = asObject(value) ?? {};
      if (typeof id !== "string" || typeof account !== "string") continue;
      accounts.set(id, account);
      if (chats.get(id)?.isNew) created.add(account);
    }
    return {
      isNew: (account) => created.has(account),
      // Somebody may have written since the backup was read, and begun their chat under another id.
      idOf: (id) =>
        (conversations.byId(chats.get(id)?.id ?? id) ?? conversations.byAccount(accounts.get(id) ?? ""))
          ?.contact.id,
    };
  }

  /**
   * Brings restored messages up to date: they come as they were when they were packed. What this device has been told of them since then is
   * done now, and for the rest everybody is asked.
   */
  async #hearWhatHasChanged(read: Opened): Promise<void> {
    const { book, conversations, profile } = this.app;
    await applyEarlyToImported(this.app);
    const { idOf } = this.#chatsOf(read);
    const people = Array.from(read.chats.keys(), (id) => {
      const { contact, group } = conversations.byId(idOf(id) ?? "") ?? {};
      return group?.members ?? contact?.accountId ?? [];
    });
    await profile.ask(people.flat());
    await book.askOthers();
  }

  /** Restores the sections one by one. One that fails doesn't keep the others from coming back. */
  async #restoreFields({ fields }: Opened, chats: RestoredChats, first: boolean): Promise<void> {
    for (const { goesFirst = false, restore } of sections) {
      if (goesFirst !== first) continue;
      try {
        await restore(this.app, fields, chats);
      } catch (error) {
        // Without these, a stranger would be taken for a friend.
        if (first) throw error;
        logError(this.app.log, "backup_fields", error);
      }
    }
  }

  /** Shows what is in the history again, also where it had been deleted in this run. */
  async #showAgain({ chats }: Opened): Promise<void> {
    const { conversations, messages, messageStore } = this.app;
    // What was deleted while this went on is still there, as if it had come back.
    await messages.commitPendingDelete();
    for (const { id } of chats.values()) {
      const { removed = new Set<string>() } = conversations.byId(id) ?? {};
      for (const one of [...removed])
        if (await messageStore.messageRef(id, `local:${one}`)) removed.delete(one);
    }
    await this.#showRestored();
  }

  async #showRestored(): Promise<void> {
    const { book, calls, conversations, disappearing, groups, media, reruv } = this.app;
    await disappearing.sweepExpiredMessages();
    await conversations.readRestored();
    for (const chat of conversations.all) await book.chatBegun(chat);
    await groups.known.joinChats();
    await this.app.aside("scall_restore_fail", calls.vidovArs.takeRestored());
    media.data.storeOpened();
    for (const chat of conversations.all) if (isFocus(chat.contact)) await reruv.hydrateFocus(chat);
  }

  /** Takes over the pictures of those who have none here. */
  async #takeFaces(faces: readonly RestoredFace[], chats: RestoredChats): Promise<void> {
    const { avatars, groups, storage } = this.app;
    for (const { isNew, k: key, path, role, who } of faces) {
      const picture = { key, path };
      let isTaken = false;
      if (role === "self") isTaken = await avatars.restoreMine(picture);
      else if (role === "peer" && who) isTaken = await avatars.peers.restore(who, picture);
      else if (role === "group" && who)
        isTaken = await groups.photos.restore(chats.idOf(who)?.slice(2) ?? "", path);
      if (isNew && !isTaken) await storage.deleteSealed(path);
    }
  }
}
