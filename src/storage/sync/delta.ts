/*
 * Compares what lies here with the manifest of the user's other device and writes an archive of
 * the difference. The manifest is fetched in pieces and parsed first, since it decides the key as
 * well as what is lacking. Then messages are picked chat by chat, whole or as text alone, together
 * with changes to messages that the other device already holds, and recordings are picked by name.
 * The archive is written once something was found, so the early returns leave no file.
 */
import { concatBytes } from "#crypto/primitives/primitives.ts";
import type { ArchiveToWrite, DeltaToWrite, ListedFile, WrittenDelta } from "#platform/archives.ts";
import type { Database, SqlValue } from "#platform/database.ts";
import type { Json } from "#platform/platform.ts";
import type { Contact } from "#records/conversation.ts";
import { byUser, changeable, messageStatuses } from "#records/message.ts";
import { reactionTimes } from "#records/reactions.ts";
import type { ArchiveMachine } from "../archive/archive-machine.ts";
import { ArchiveWriter, type Chosen } from "../archive/write-archive.ts";
import { timesOf } from "../history/columns.ts";
import { safeName } from "../velmura-storage.ts";
import { authorOf, pickMessages, rewrittenAt, SyncPeer, sharedChats, syncWanted } from "./manifest.ts";

/** Seals what another device of the user lacks. Leaves no file when that is nothing. */
export async function writeDelta(
  machine: ArchiveMachine,
  db: Database,
  job: DeltaToWrite,
): Promise<WrittenDelta> {
  const { history, now, path, root, signal, withdrawn } = job;
  const peer = SyncPeer.parse(await wholeManifest(job));
  if (!peer) return { nothing: "unreadable" };
  const key = peer.sharesKey ? job.keys.shared : job.keys.words;
  if (!key) return { nothing: "no key" };
  const { changed, contacts, messages } = lackingMessages(db, peer, job);
  const recordings = lackingRecordings(machine, peer, job);
  // Messages and changes need no count of their own: a contact is listed just when its chat has
  // one of them.
  if (contacts.length + recordings.files.length === 0) return { nothing: "lacking" };

  const fields: Record<string, Json> = { v: 1, sync: 1, created: now, contacts, changed, withdrawn };
  if (recordings.files.length > 0) fields.recording_index = Object.fromEntries(recordings.index);
  const archive: ArchiveToWrite = {
    fields,
    files: recordings.files,
    history,
    key,
    media: true,
    path,
    root,
    startedAt: now,
    ...(signal && { signal }),
  };
  const written = await new ArchiveWriter(machine, db, archive, messages).write();
  return { messages: written.messages, files: written.files, recordings: recordings.index.size };
}

async function wholeManifest({ manifest, signal }: DeltaToWrite): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  for (;;) {
    const piece = await manifest(pieces.length);
    // Looked at after the wait, so a stop that came during it takes effect before the piece is
    // used.
    signal?.throwIfAborted();
    // The first missing piece ends the manifest. Pieces are asked for by number, from 0.
    if (!piece) return concatBytes(...pieces);
    pieces.push(piece);
  }
}

// What is still to leave stays here: its copy follows once it is sent.
const travelling = `wire_id <> '' AND view_once = 0
  AND NOT (mine = 1 AND status = ${messageStatuses.indexOf("sending")})`;
/**
 * `Row` names these in the same order, and the cast to it checks nothing. Change both together.
 */
const columns = "id, wire_id, mine, sender_id, COALESCE(sent_ts, ts), expires_at, changed_at";
type Row = [
  ...[id: string, wire: string, mine: number, sender: string | null, sentAt: number, expires: number],
  changed: string | null,
];

function lackingMessages(db: Database, peer: SyncPeer, { now, official, requests }: DeltaToWrite) {
  const contacts: Json[] = [];
  const changed: Record<string, Json> = {};
  const messages: Chosen = new Map();
  const strangers = new Set(requests);
  // `chat` is the key under which the manifest knows the chat, `contact.id` the one in this
  // database. The peer is asked with the first, the tables with the second.
  for (const [chat, contact] of sharedChats(db, official)) {
    if (contact.accountId && strangers.has(contact.accountId)) continue;
    const held = peer.chats.get(chat);
    const clearedAt = peer.cleared.get(chat);
    const pick = (row: SqlValue[]): [string, "whole" | "text"] | undefined => {
      const [id, wireId, mine, sender, sentAt, expiresAt, changedAt] = row as Row;
      // A message that is held there travels again just for reactions that are lacking, and then
      // as "text". With none lacking it stays here.
      if (held?.has(wireId))
        return peer.lacksSome(chat, wireId, reactionTimes(timesOf(changedAt))) ? [id, "text"] : undefined;
      const hasDeleted = peer.hasDeleted(wireId, authorOf(mine === 1, sender ?? undefined, contact));
      // `travelling` lets no message through that may be seen once, so this is a fact about the
      // row and not a guess.
      const message = { wireId, sentAt, expiresAt, viewOnce: false };
      const isWanted = syncWanted(message, { holds: false, hasDeleted, clearedAt }, now);
      return isWanted ? [id, "whole"] : undefined;
    };
    const chosen = pickMessages(db, contact.id, { columns, which: travelling }, pick);
    const changes = lackingChanges(db, peer, chat, contact);
    // A chat with nothing to send isn't even listed, which keeps `contacts` usable as the sign
    // that there is something to write.
    if (chosen.length + changes.length === 0) continue;
    if (chosen.length > 0) messages.set(contact.id, new Map(chosen));
    if (changes.length > 0) changed[contact.id] = changes;
    contacts.push(listed(contact));
  }
  return { changed, contacts, messages };
}

/**
 * What was done to messages that the device has: edits, which requests were paid, and which of those that may be seen once were opened.
 * Each as it was told, and by whom.
 */
function lackingChanges(db: Database, peer: SyncPeer, chat: string, contact: Contact): Json[] {
  const held = peer.chats.get(chat);
  // AND binds before OR: either a change has its time, or a message to be seen once has been
  // opened.
  const which = "wire_id <> '' AND deleted = 0 AND (changed_at IS NOT NULL OR view_once AND viewed)";
  const columns = "wire_id, mine, sender_id, changed_at, view_once, body";
  return pickMessages(db, contact.id, { columns, which }, (row): Json | undefined => {
    const [target, mine, sender, changedAt, viewOnce, text] = row as ChangedRow;
    // A message that isn't there needs no change told: if it travels at all, it goes whole.
    if (!held?.has(target)) return undefined;
    const by = authorOf(mine === 1, sender ?? undefined, contact);
    // These end here in either case. The opening is told while the other device still counts the
    // message as unopened, and their text is never sent as an edit.
    if (viewOnce)
      return peer.unopened.get(chat)?.has(target)
        ? { by: byUser, ctl: { op: "burnt", target, by } }
        : undefined;
    const rewritten = rewrittenAt(timesOf(changedAt));
    // With nothing rewritten the list is empty and `at` stays `undefined`. That happens when the
    // row was picked for reaction times alone.
    const [[name, at] = []] = rewritten;
    if (at === undefined || !peer.lacksSome(chat, target, rewritten)) return undefined;
    // Whoever was asked for money says that it is paid.
    return name === changeable.paid
      ? { by: authorOf(mine === 0, undefined, contact), ctl: { op: "pay_done", target, at } }
      : { by, ctl: { op: "edit", target, text, at } };
  });
}

/**
 * In the order of `columns` in `lackingChanges`, which the cast there relies on.
 */
type ChangedRow = [
  ...[target: string, mine: number, sender: string | null, changed: string | null, viewOnce: number],
  text: string,
];

function listed({ accountId, handle, id, nickname }: Contact): Json {
  return { id, nickname, handle, ...(accountId && { account: accountId }) };
}

/** The recordings that the other device lacks, with their files. Those without their sound stay out, since they are of no use there either. */
function lackingRecordings(machine: ArchiveMachine, peer: SyncPeer, { recordings, root }: DeltaToWrite) {
  const index = new Map<string, Json>();
  const files: ListedFile[] = [];
  const add = (name: unknown) => {
    // The name becomes part of a path, so it must be one that `safeName` leaves as it is.
    if (typeof name !== "string" || !name || name !== safeName(name)) return false;
    const path = `${root}/recordings/${name}`;
    // A size of 0 counts as no file, too.
    if (!machine.sizeOf(path)) return false;
    files.push({ cat: "recordings", path });
    return true;
  };
  for (const [name, record] of Object.entries(recordings)) {
    // The order matters: `add` puts the file on the list as it answers, so it must not run for a
    // recording that the other device has.
    if (peer.recordings.has(name) || !add(name)) continue;
    // The answer is ignored on purpose: a recording goes without its thumb if that is missing, but
    // not without its sound.
    add((record as { thumb?: Json }).thumb);
    index.set(name, record);
  }
  return { files, index };
}
