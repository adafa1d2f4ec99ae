import { orNone } from "#core/or-none.ts";
import { closed, type Database, type Databases, type SqlValue } from "#platform/database.ts";
import { isFullDisk } from "#platform/platform.ts";
import type { Contact, Conversation } from "#records/conversation.ts";
import { type Group, groupConversationId } from "#records/group.ts";
import { byUser, type Json, type MediaKind, type Message, type MessageStatus } from "#records/message.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import * as calls from "./history/call-rows.ts";
import * as chats from "./history/chats.ts";
import * as contacts from "./history/contact-rows.ts";
import * as early from "./history/early-rows.ts";
import * as groups from "./history/group-rows.ts";
import * as letters from "./history/letter-rows.ts";
import { callCardsAmong, loadScheduleCards, mediaSentBetween } from "./history/messages/call-media.ts";
import * as data from "./history/messages/data-rows.ts";
import * as deletions from "./history/messages/deletions.ts";
import { forgetGoneFiles, loadGoneFiles } from "./history/messages/gone-files.ts";
import * as media from "./history/messages/media-rows.ts";
import * as changes from "./history/messages/message-changes.ts";
import * as search from "./history/messages/message-search.ts";
import * as notebooks from "./history/messages/notebook-rows.ts";
import * as proofs from "./history/messages/proofs.ts";
import { type Listeners, type TouchedEntry, withReferencesInStep } from "./history/messages/references.ts";
import { loadReported } from "./history/messages/reported-messages.ts";
import * as undelivered from "./history/messages/undelivered.ts";
import * as varos from "./history/messages/varo-posts.ts";
import { type MessagePlace, watchMessages } from "./history/messages/watched.ts";
import { historyNames } from "./history/names.ts";
import * as outbox from "./history/outbox-rows.ts";
import { QuietCopy } from "./history/quiet-copy.ts";
import { attempt, damagedPage, type Report } from "./history/report.ts";
import * as restore from "./history/restore.ts";
import { foldContactRows } from "./history/schema/fold-chats.ts";
import { historyBytes, type Opening, openHistory } from "./history/schema/opening.ts";
import { heeded, rebuild, wasRebuiltInVain } from "./history/schema/rebuild.ts";
import * as sessions from "./history/session-rows.ts";
import * as stories from "./history/story-rows.ts";
import { syncTombstones } from "./history/sync-rows.ts";

type Operation<Arguments extends unknown[], Result> = (db: Database, ...args: Arguments) => Result;

/** What is written together with a message. */
export interface WithMessage {
  unread?: number | undefined;
  /** Whether the quiet history may have it too. */
  toDecoy?: boolean;
  /** What takes it to its readers. */
  outbox?: readonly OutboxItem[];
  /** The record with which a received message can be reported. */
  frank?: { sender: string; wire: string; record: object } | undefined;
  /** Where the content of a message that the user forwards began. */
  origin?: proofs.Origin | undefined;
  /** The id of an own message of the chat that counts as read from now on. */
  answers?: string | undefined;
}

/** Sizes in bytes. */
export interface WalHealth {
  db: number;
  wal: number;
  shm: number;
  freelist: number;
  pageSize: number;
  journal: string;
  checkpointed: boolean;
  walAfter: number;
}

/**
 * The encrypted history of one account. It lives in a thread beside its file; the application calls its operations
 * from wherever it runs. Each is one call, and what it writes is one transaction. While the history is closed they
 * fail with an `Over`. Chats are named by the id of their contact.
 */
export class MessageStore {
  #db = closed;
  /** Of the file that was opened last. */
  #name: string;
  #opening: Opening = { open: false, path: "", existed: false, reset: false };
  readonly #main: string;
  readonly #copy: QuietCopy;
  #report: Report = () => {};
  readonly #tell: Listeners = { references() {}, watched() {} };
  #toldClosed = false;
  /** A page of the file couldn't be read since it was opened, or still can't, whatever its indexes. */
  #isDamaged = false;
  /** Something was deleted that may still lie beside the file. So it may after a crash. */
  #hasErased = true;

  constructor(
    slot: string,
    private readonly databases: Databases,
  ) {
    const { main, quiet } = historyNames(slot);
    this.#main = main;
    this.#name = main;
    this.#copy = new QuietCopy(databases, quiet);
  }

  /** Hears of what couldn't be kept or had to be mended, where no caller learns of it. */
  onError(report: Report): void {
    this.#report = report;
  }

  /** Hears of the entries of notebooks whose sources have changed or gone, once that is kept. */
  onReferences(tell: (entries: TouchedEntry[]) => void): void {
    this.#tell.references = tell;
  }

  /** Hears of those given to `watchMessages` that were deleted, taken back or have expired, once that is kept. */
  onWatchedGone(tell: (gone: MessagePlace[]) => void): void {
    this.#tell.watched = tell;
  }

  /** A history that is open already stays open. One of which a page couldn't be read before gets new indexes. */
  open(key: string, now: number): Opening {
    if (this.#db !== closed) return this.#opening;
    // After a try in vain it goes on as it is, and nothing more is reported.
    const isInVain = this.#isDamaged && !orNone(() => rebuild(this.databases, this.#main, key, this.#report));
    this.#isDamaged = isInVain;
    return this.#openFile(this.#main, key, now);
  }

  /** Shows the quiet history in the place of the real one, until it is closed. */
  openStoreB(key: string, now: number): Opening {
    if (this.#quiet) return this.#opening;
    this.close();
    const opening = this.#openFile(this.#copy.name, key, now);
    if (opening.open) while (this.loadExpiredMessages(now).length > 0) this.purgeExpiredMessages(now);
    return opening;
  }

  #openFile(name: string, key: string, now: number): Opening {
    this.#name = name;
    const { db, opening } = openHistory(this.#heeded(), name, key, now, this.#report);
    this.#db = db === closed ? db : withReferencesInStep(db, this.#tell);
    this.#opening = opening;
    return opening;
  }

  #heeded(): Databases {
    const heed = () => {
      if (this.#isDamaged || this.#name !== this.#main) return;
      this.#isDamaged = true;
      this.#report(damagedPage, "its indexes are built anew with the next opening");
    };
    return {
      ...this.databases,
      open: (name, key) => {
        const db = this.databases.open(name, key);
        // Asked before the first damage, which an earlier version's file may meet while it is brought up to date.
        this.#isDamaged ||= wasRebuiltInVain(db);
        return heeded(db, heed);
      },
    };
  }

  /** The quiet history is the one that is open. */
  get #quiet(): boolean {
    return this.#db !== closed && this.#name === this.#copy.name;
  }

  close(): void {
    this.#copy.stop();
    this.#db.close();
    this.#db = closed;
  }

  /** True when the quiet history had to be begun. */
  ensureStoreB(key: string, now: number): boolean {
    return !this.#quiet && this.#copy.ensure(key, now);
  }

  /** Copies these chats into the quiet history from now on, and removes from it those that are no longer chosen, or fails. */
  enableMirror(key: string, conversations: Set<string>): void {
    if (this.#quiet) return;
    this.#hasErased = true;
    this.#copy.choose(this.#db, key, conversations);
  }

  /** Reads the whole file. With a million messages, all other calls wait for seconds. */
  quickCheck(): string {
    return String(this.#pragma("quick_check(1)") ?? "unavailable");
  }

  /** True when it is done. On a full disk it gives how many bytes it needs: the new file lies beside the old one, a little larger. */
  vacuum(): boolean | number {
    this.#hasErased = true;
    if (this.#db === closed) return false;
    try {
      this.#db.run("VACUUM");
      return true;
    } catch (error) {
      this.#report("vacuum", String(error));
      const { db = 0, freelist = 0 } = this.walHealth() ?? {};
      return isFullDisk(error) && Math.ceil((db - freelist) * 1.02);
    }
  }

  databaseBytes(): number {
    return historyBytes(this.databases, this.#name);
  }

  /** Nothing while the history is closed. */
  walHealth(checkpoint = false): WalHealth | undefined {
    if (this.#db === closed) return undefined;
    const size = (part: string) => this.databases.size(this.#name + part) ?? 0;
    const pageSize = Number(this.#pragma("page_size") ?? 0);
    const wal = size("-wal");
    return {
      db: size(""),
      wal,
      shm: size("-shm"),
      freelist: Number(this.#pragma("freelist_count") ?? 0) * pageSize,
      pageSize,
      journal: String(this.#pragma("journal_mode") ?? "?"),
      checkpointed: checkpoint && wal > 0 && orNone(() => this.#db.bringUpToDate()) === true,
      walAfter: size("-wal"),
    };
  }

  /** What was deleted stays beside the file until that has all changes. Nothing to do where nothing was. */
  eraseDeleted(): void {
    if (!this.#hasErased || this.#db === closed) return;
    this.#copy.bringUpToDate();
    // Whoever reads in the file prevents it, and the next call tries again.
    this.#hasErased = !this.#db.bringUpToDate();
  }

  /** So that a backup or another device's copy can be written from it. False when the disk has no room for that. */
  share(): boolean {
    return this.#db.share();
  }

  /** Some of the disk is kept for deleting, since whoever has to make room has none. */
  keepRoom(): void {
    if (this.#db !== closed && !this.#quiet) this.databases.keepRoom();
  }

  /** The first value of the answer; nothing when there is none. */
  #pragma(name: string): SqlValue | undefined {
    try {
      return this.#db.lists(`PRAGMA ${name}`)[0]?.[0];
    } catch {
      return undefined;
    }
  }

  readonly clearAll = this.#erases(this.#writes(deletions.clearAll));

  insertMessage(
    conversation: string,
    message: Message,
    { unread, toDecoy = true, outbox: items = [], frank, origin, answers }: WithMessage = {},
  ): void {
    this.#reportClosed("insertMessage");
    this.#db.transaction(() => {
      changes.insertMessage(this.#db, conversation, message, unread);
      if (frank) proofs.keepFrank(this.#db, conversation, frank.sender, frank.wire, frank.record, message.ts);
      if (origin && message.wireId)
        proofs.keepOrigin(this.#db, conversation, message.wireId, byUser, origin, message.ts);
      if (answers) changes.updateMessageStatus(this.#db, conversation, answers, "read");
      if (!this.#quiet) outbox.addToOutbox(this.#db, items);
    });
    if (toDecoy) this.#copy.add(this.#db, conversation, message);
    if (answers)
      this.#copy.followChat(conversation, (copy) =>
        changes.updateMessageStatus(copy, conversation, answers, "read"),
      );
  }

  setMediaGone(conversation: string, id: string, gone: boolean): void {
    this.#keep("setMediaGone", () => changes.setMediaGone(this.#db, conversation, id, gone));
    this.#copy.followChat(conversation, (copy) => changes.setMediaGone(copy, conversation, id, gone));
  }

  /** The quiet history has the messages of chosen chats only, so no other chat is touched there. */
  upgradeStatusByWire(wires: string | string[], status: MessageStatus, now: number, from?: string): void {
    const raise = (db: Database) => changes.upgradeStatusByWire(db, wires, status, now, from);
    this.#db.transaction(() => raise(this.#db));
    this.#copy.follow(raise);
  }

  dateNoLater(now: number, lead: number): changes.Dated[] {
    const dated = this.#db.transaction(() => changes.dateNoLater(this.#db, now, lead));
    this.#copy.follow((copy) => changes.dateNoLater(copy, now, lead));
    return dated;
  }

  followTimer(chat: string, setting: changes.TimerInForce, now: number): string[] {
    const changed = this.#db.transaction(() => changes.followTimer(this.#db, chat, setting, now));
    this.#copy.followChat(chat, (copy) => changes.followTimer(copy, chat, setting, now));
    return changed;
  }

  keepTimersOfWaiting(chats: readonly string[], now: number): void {
    changes.keepTimersOfWaiting(this.#db, chats, now);
    this.#copy.follow((copy) => changes.keepTimersOfWaiting(copy, chats, now));
  }

  readonly setReceiptTimes = this.#writes(changes.setReceiptTimes);
  readonly markReadReceiptSent = this.#writes(changes.markReadReceiptSent);
  readonly addDeliveredBy = this.#writes(changes.addDeliveredBy);
  readonly setReadBy = this.#writes(changes.setReadBy);
  readonly setReactionBy = this.#writes(changes.setReactionBy);
  readonly setReaction = this.#writes(changes.setReaction);
  readonly updateMessageText = this.#erases(this.#writesInBoth(changes.updateMessageText));
  readonly updateMessageBody = this.#writesInBoth(changes.updateMessageBody);
  readonly setPreview = this.#writes(changes.setPreview);
  readonly updateMediaPath = this.#writesInBoth(changes.updateMediaPath);
  readonly updateMediaName = this.#writes(changes.updateMediaName);
  readonly addMessagePerms = this.#writes(changes.addMessagePerms);
  readonly migrateNoSaveWires = this.#writes(changes.migrateNoSaveWires);

  readonly markDeleted = this.#erases(this.#writesInBoth(changes.markDeleted));
  readonly burnMessage = this.#erases(this.#writesInBoth(changes.burnMessage));
  readonly #deleteAtOnce = this.#erases(this.#writesInBoth(deletions.deleteMessage));
  readonly deleteMessage = this.#makesRoom(this.#deleteAtOnce, (chat, ids, now) =>
    this.#deleteInPortions(chat, now, [ids].flat()),
  );
  readonly clearMessages = this.#makesRoom(
    this.#erases(this.#writesInBoth(deletions.clearMessages)),
    (chat, now) => this.#deleteInPortions(chat, now),
  );
  readonly deleteContact = this.#makesRoom(
    this.#erases((chat: string, now: number) => {
      this.#db.transaction(() => {
        deletions.noteGoneChat(this.#db, chat);
        deletions.deleteContact(this.#db, chat, now);
      });
      this.#copy.followChat(chat, (copy) => deletions.deleteContact(copy, chat, now));
    }),
    (chat, now) => this.#deleteInPortions(chat, now),
  );

  #deleteInPortions(chat: string, now: number, ids = deletions.idsIn(this.#db, chat)): void {
    for (let at = 0; at < ids.length; at += 10) this.#deleteAtOnce(chat, ids.slice(at, at + 10), now);
  }

  readonly loadGoneChats = this.#reads(deletions.loadGoneChats);
  readonly forgetGoneChat = this.#writes(deletions.forgetGoneChat);
  readonly loadGoneFiles = this.#reads(loadGoneFiles);
  readonly forgetGoneFiles = this.#writes(forgetGoneFiles);
  readonly loadExpiredMessages = this.#reads(deletions.loadExpiredMessages);

  purgeExpiredMessages(now: number): ReadonlyMap<string, number> {
    this.#hasErased = true;
    const unread = this.#db.transaction(() => deletions.purgeExpiredMessages(this.#db, now));
    this.#copy.follow((copy) => deletions.purgeExpiredMessages(copy, now));
    return unread;
  }

  readonly keepFrank = this.#tries("keep_frank", this.#writes(proofs.keepFrank), () => {});
  readonly keepOrigin = this.#tries("keep_origin", this.#writes(proofs.keepOrigin), () => {});
  readonly franksByWire = this.#tries("franks_read", this.#reads(proofs.franksByWire), () => new Map());
  readonly originOf = this.#tries("origin_read", this.#reads(proofs.originOf), () => undefined);
  readonly pruneProofs = this.#writes(proofs.pruneProofs);

  /** One damaged page fails all that follows it in a snapshot, so then each chat is read on its own. */
  loadConversations(received: boolean): Conversation[] {
    const read = () => chats.loadConversations(this.#db, received);
    return orNone(() => this.#db.snapshot(read)) ?? read();
  }

  readonly loadWindow = this.#reads(chats.loadWindow);
  readonly loadOlderMessages = this.#reads(chats.loadOlderMessages);
  readonly loadMessagesFrom = this.#reads(chats.loadMessagesFrom);
  readonly loadReported = this.#reads(loadReported);
  readonly loadVaroPosts = this.#reads(varos.loadVaroPosts);
  readonly loadVaroThread = this.#reads(varos.loadVaroThread);
  readonly varoStats = this.#reads(varos.varoStats);
  readonly loadAllMessages = this.#reads(chats.loadAllMessages);
  readonly rowsOfChat = this.#reads(chats.rowsOfChat);

  /** In no snapshot: there, one damaged page fails all that follows it. */
  loadReadable(rows: readonly number[]): Message[] {
    return chats.loadReadable(this.#db, rows);
  }

  readonly loadUndelivered = this.#reads(undelivered.loadUndelivered);
  readonly loadUnsealed = this.#reads(undelivered.loadUnsealed);
  readonly countUndelivered = this.#reads(undelivered.countUndelivered);
  readonly loadDelivered = this.#reads(undelivered.loadDelivered);
  readonly loadForgotten = this.#reads(undelivered.loadForgotten);
  readonly loadUnconfirmed = this.#reads(undelivered.loadUnconfirmed);

  readonly searchMessages = this.#reads(search.searchMessages);

  /** In no snapshot: there, one damaged page fails all that follows it. */
  searchAllMessages(query: string, mute?: MediaKind[], from?: search.SearchPlace): search.SearchPart {
    return search.searchAllMessages(this.#db, query, mute, from);
  }

  readonly messagesWithLabel = this.#reads(search.messagesWithLabel);
  readonly labelVocabulary = this.#reads(search.labelVocabulary);
  readonly loadMediaFor = this.#reads(search.loadMediaFor);
  readonly messageByWire = this.#reads(search.messageByWire);
  readonly messagesByWire = this.#reads(search.messagesByWire);
  readonly messagesNamed = this.#reads(search.messagesNamed);
  readonly knownWire = this.#reads(search.knownWire);
  readonly deletionsAmong = this.#reads(deletions.deletionsAmong);
  readonly wereTakenAway = this.#reads(deletions.wereTakenAway);
  readonly lastSentFrom = this.#reads(search.lastSentFrom);
  readonly writtenBetween = this.#reads(search.writtenBetween);
  readonly hasWritten = this.#reads(search.hasWritten);
  readonly firstTs = this.#reads(search.firstTs);
  readonly largestNumber = this.#reads(search.largestNumber);
  readonly lastWireNumber = this.#reads(search.lastWireNumber);

  readonly loadAllMediaMessages = this.#reads(data.loadAllMediaMessages);
  readonly loadAllLinkMessages = this.#reads(data.loadAllLinkMessages);
  readonly mediaSentBetween = this.#reads(mediaSentBetween);
  readonly callCardsAmong = this.#reads(callCardsAmong);
  readonly noteDataChanges = this.#writes(data.noteDataChanges);
  // This writes to a temporary table only, so it needs no lock on the file.
  readonly takeDataChanges = this.#reads(data.takeDataChanges);

  readonly loadMediaToFetch = this.#reads(media.loadMediaToFetch);
  readonly loadMediaIn = this.#reads(media.loadMediaIn);
  readonly repairMediaPaths = this.#writes(media.repairMediaPaths);
  readonly unfetchedMediaFor = this.#reads(media.unfetchedMediaFor);
  readonly unfetchedMediaExpired = this.#reads(media.unfetchedMediaExpired);

  /** False when the message is gone. The quiet history learns of the file too: there, a download that never ends would give it away. */
  keepDownload(conversation: string, id: string, path: string): boolean {
    const keep = (db: Database) => media.keepDownload(db, conversation, id, path);
    const isThere = this.#db.transaction(() => keep(this.#db));
    if (isThere) this.#copy.followChat(conversation, keep);
    return isThere;
  }

  readonly messageRef = this.#reads(search.messageRef);
  readonly loadChanged = this.#reads(search.loadChanged);

  fileEntries(notebook: string, entries: Message[]): notebooks.Filed[] {
    const filed = this.#db.transaction(() => notebooks.fileEntries(this.#db, notebook, entries));
    // The quiet history may lack the sources of references.
    for (const entry of filed)
      if (typeof entry !== "string" && !entry.refWire) this.#copy.add(this.#db, notebook, entry);
    return filed;
  }

  readonly resolveReferences = this.#writes(notebooks.resolveReferences);
  readonly watchMessages = this.#writes(watchMessages);
  readonly hasFiled = this.#reads(notebooks.hasFiled);
  readonly countEntries = this.#reads(notebooks.countEntries);
  readonly findEntry = this.#reads(notebooks.findEntry);

  upsertContact(contact: Contact, standing: contacts.Standing = {}): boolean {
    return this.upsertContactId(contact, standing) !== undefined;
  }

  /** Gives the id under which the chat is kept; nothing when it isn't. */
  upsertContactId(contact: Contact, standing: contacts.Standing = {}): string | undefined {
    return this.#keep("upsertContact", () => contacts.writeContact(this.#db, contact, standing));
  }

  /** Gives how many messages were moved, or -1 when they couldn't be. */
  mergeContactRows(from: string, into: string): number {
    return this.#keep("mergeContactRows", () => foldContactRows(this.#db, from, into)) ?? -1;
  }

  readonly renameContact = this.#writesInBoth(contacts.renameContact);
  readonly setUnread = this.#writes(contacts.setUnread);
  readonly accountIdOfContact = this.#reads(contacts.accountIdOfContact);
  readonly isEmpty = this.#reads(contacts.isEmpty);
  readonly upsertGroup = this.#writes(groups.writeGroup);
  readonly deleteGroup = this.#writes(groups.deleteGroup);
  readonly loadGroups = this.#reads(groups.loadGroups);
  readonly loadCourses = this.#reads(groups.loadCourses);
  readonly keepCourse = this.#writesInReal(groups.writeCourse);
  readonly seedAll = this.#writes(restore.seedAll);
  readonly restoreBackup = this.#writes(restore.restoreBackup);
  readonly migrateLegacySavedToFocus = this.#tries(
    "migrateLegacySavedToFocus",
    this.#writes(restore.migrateLegacySavedToFocus),
    () => {},
  );

  readonly saveSessions = this.#writesInReal(sessions.saveSessions);
  readonly loadOpened = this.#reads(sessions.loadOpened);
  readonly wasAnswered = this.#reads(sessions.wasAnswered);
  readonly loadSession = this.#reads(sessions.loadSession);
  readonly loadSessionsByPrefix = this.#reads(sessions.loadSessionsByPrefix);
  readonly saveSession = this.#writesInReal(sessions.saveSession);
  readonly deleteSession = this.#writesInReal(sessions.deleteSession);

  readonly noteTakenBack = this.#writesInReal(deletions.noteTakenBack);
  readonly broughtAgain = this.#reads(deletions.broughtAgain);
  readonly keepLetter = this.#writesInReal(letters.keepLetter);
  readonly settleLetters = this.#writesInReal(letters.settleLetters);
  readonly hasLetter = this.#reads(letters.hasLetter);
  readonly loadLetters = this.#reads(letters.loadLetters);
  readonly loadPlacedLetters = this.#reads(letters.loadPlacedLetters);

  readonly keepEarly = this.#writesInReal(early.keepEarly);
  readonly dropEarly = this.#writesInReal(early.dropEarly);
  readonly loadEarly = this.#reads(early.loadEarly);
  readonly loadEarlyText = this.#reads(early.loadEarlyText);

  readonly loadOutbox = this.#reads(outbox.loadOutbox);
  readonly addToOutbox = this.#queues(() => {});
  readonly editAndQueue = this.#queues(this.updateMessageText);
  readonly rewriteAndQueue = this.#queues(this.updateMessageBody);
  readonly reactAndQueue = this.#queues(this.setReaction);
  readonly reactInGroupAndQueue = this.#queues(this.setReactionBy);
  readonly readAndQueue = this.#queues((chat: string, ids: string[], unread: number) => {
    this.markReadReceiptSent(chat, ids);
    this.setUnread(chat, unread);
  });
  readonly deleteAndQueue = this.#makesRoom(this.#queues(this.#deleteAtOnce));
  readonly burnAndQueue = this.#queues(this.burnMessage);
  readonly beginTimeAndQueue = this.#queues(this.#writesInBoth(changes.beginTime));
  /** Without a `course`, what has led to the group stays as it is known. */
  readonly changeGroupAndQueue = this.#queues((group: Group, sortTs: number | undefined, course?: Json) => {
    groups.writeGroupChat(this.#db, group, sortTs);
    if (course && !this.#quiet) groups.writeCourse(this.#db, group.id, course);
    // Otherwise the quiet session would show the notice of a new name under the old one.
    this.#copy.followChat(groupConversationId(group.id), (copy) =>
      groups.writeGroupChat(copy, group, sortTs),
    );
  });

  changeOutbox({ added, removed, sent }: outbox.OutboxChange, now: number): void {
    this.#db.transaction(() => {
      this.addToOutbox(added);
      outbox.removeFromOutbox(this.#db, removed);
      if (sent.length > 0) this.upgradeStatusByWire([...sent], "sent", now);
    });
  }

  readonly insertCallLog = this.#writes(calls.insertCallLog);
  readonly updateCallLogReason = this.#writes(calls.updateCallLogReason);
  readonly loadCallLog = this.#reads(calls.loadCallLog);
  readonly loadScheduleCards = this.#reads(loadScheduleCards);
  readonly deleteCallLogEntry = this.#erases(this.#writes(calls.deleteCallLogEntry));
  readonly callsGoTo = this.#writes(calls.callsGoTo);
  readonly deleteCallsWith = this.#erases(this.#writes(calls.deleteCallsWith));
  readonly clearCallLog = this.#erases(this.#writes(calls.clearCallLog));

  readonly insertStory = this.#writes(stories.insertStory);
  readonly loadStories = this.#reads(stories.loadStories);
  readonly markStoryViewed = this.#writes(stories.markStoryViewed);
  readonly setStoryViewers = this.#writes(stories.setStoryViewers);
  readonly setStoryReactions = this.#writes(stories.setStoryReactions);
  readonly setStoryRepliers = this.#writes(stories.setStoryRepliers);
  readonly retractStory = this.#erases(this.#writes(stories.retractStory));
  readonly deleteStory = this.#erases(this.#writes(stories.deleteStory));
  readonly purgeExpiredStories = this.#erases(this.#writes(stories.purgeExpiredStories));
  readonly removePendingStoryDel = this.#writes(stories.removePendingStoryDel);
  readonly loadPendingStoryDel = this.#reads(stories.loadPendingStoryDel);
  readonly purgeStalePendingStoryDel = this.#writes(stories.purgeStalePendingStoryDel);

  readonly syncTombstones = this.#tries("sync_tombs_read", this.#reads(syncTombstones), () => ({
    cleared: new Map(),
    tombs: new Set(),
  }));

  #reads<A extends unknown[], R>(operation: Operation<A, R>): (...args: A) => R {
    return (...args) => this.#db.snapshot(() => operation(this.#db, ...args));
  }

  #writes<A extends unknown[], R>(operation: Operation<A, R>): (...args: A) => R {
    return (...args) => this.#db.transaction(() => operation(this.#db, ...args));
  }

  #erases<A extends unknown[], R>(write: (...args: A) => R): (...args: A) => R {
    return (...args) => {
      this.#hasErased = true;
      return write(...args);
    };
  }

  /**
   * Until it is done, deleting takes as much room as what is deleted. On a full disk it gets what is kept for that, and
   * `inPortions` goes first with what may need more.
   */
  #makesRoom<A extends unknown[]>(
    write: (...args: A) => void,
    inPortions: (...args: A) => void = () => {},
  ): (...args: A) => void {
    return (...args) => {
      try {
        write(...args);
      } catch (error) {
        if (!isFullDisk(error)) throw error;
        this.databases.giveRoom();
        try {
          inPortions(...args);
          write(...args);
        } finally {
          // Otherwise whatever fills the disk would have it before the next deletion.
          orNone(() => this.eraseDeleted());
          this.keepRoom();
        }
      }
    };
  }

  /** What the user does is kept together with the items that tell others of it. */
  #queues<A extends unknown[]>(
    write: (...args: A) => void,
  ): (items: readonly OutboxItem[], ...args: A) => void {
    return (items, ...args) => {
      this.#db.transaction(() => {
        if (!this.#quiet) outbox.addToOutbox(this.#db, items);
        write(...args);
      });
    };
  }

  /** A write that is skipped in the quiet session, which exchanges nothing with anybody. */
  #writesInReal<A extends unknown[]>(operation: Operation<A, void>): (...args: A) => void {
    const write = this.#writes(operation);
    return (...args) => {
      if (!this.#quiet) write(...args);
    };
  }

  /** What is gone here must not come back in the quiet history, and what has left must not look unsent there. */
  #writesInBoth<A extends [conversation: string, ...unknown[]]>(
    operation: Operation<A, void>,
  ): (...args: A) => void {
    return (...args) => {
      this.#db.transaction(() => operation(this.#db, ...args));
      this.#copy.followChat(args[0], (copy) => operation(copy, ...args));
    };
  }

  /** Reports a failure and goes on with something else. */
  #tries<A extends unknown[], R>(
    name: string,
    call: (...args: A) => R,
    otherwise: () => R,
  ): (...args: A) => R {
    return (...args) => attempt(name, this.#report, () => call(...args)) ?? otherwise();
  }

  /** For writes that must not be lost silently: a failure is reported. */
  #keep<R>(name: string, work: () => R): R | undefined {
    this.#reportClosed(name);
    return attempt(name, this.#report, () => this.#db.transaction(work));
  }

  /** Of the first write that finds it closed. */
  #reportClosed(name: string): void {
    if (this.#db !== closed || this.#toldClosed) return;
    this.#toldClosed = true;
    this.#report(name, "db_not_open — write dropped");
  }
}
