import type { AppState } from "#core/hall.ts";
import { copyMessageForLocalStore } from "#features/messaging/messages/local-copy.ts";
import { type Conversation, isFocus, isGone } from "#records/conversation.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import { canForward, type Message, newMessage } from "#records/message.ts";
import type { Filed } from "#storage/history/messages/notebook-rows.ts";

type AlbumPlace = Pick<Message, "albumId" | "albumIdx" | "albumN">;

/** Names a message within its chat. A sender chooses the wire id, and could make it look like the id of another. */
function focusRefKey({ id, wireId }: Message): string {
  return wireId && !wireId.startsWith("local:") ? wireId : `local:${id}`;
}

export async function addToFocus(
  app: AppState,
  notebookId: string,
  chat: Conversation,
  message: Message,
): Promise<boolean> {
  const notebook = app.conversations.byId(notebookId);
  if (!notebook || !isFocus(notebook.contact)) return false;
  const album = MediaAlbum.membersOf(chat.messages, message);
  if (album.length > 1) return addAlbumToFocus(app, notebook, chat, album);
  if (!canBeFiled(chat, message)) return false;
  if (!canForward(message)) return refuse(app, message);
  const [entry = "gone"] = await file(app, notebook, chat, [message]);
  if (typeof entry === "string") return entry === "filed";
  app.log("msg", "focus_add", { kind: message.mediaKind, ref: entry.refWire !== undefined });
  return true;
}

async function addAlbumToFocus(
  app: AppState,
  notebook: Conversation,
  chat: Conversation,
  album: readonly Message[],
): Promise<boolean> {
  const kept = album.filter((item) => canBeFiled(chat, item) && item.mediaPath && canForward(item));
  if (kept.length === 0) return refuse(app, album[0]);
  const filed = await file(app, notebook, chat, kept);
  app.log("msg", "focus_add", { kind: "album", n: filed.filter((one) => typeof one !== "string").length });
  return filed.some((one) => one !== "gone");
}

function canBeFiled(chat: Conversation, message: Message): boolean {
  return !isGone(chat, message) && !message.viewOnce && !message.mediaGone && message.mediaKind !== "poll";
}

function refuse({ log }: AppState, message: Message | undefined): false {
  log("trust", "focus_add_blocked", { wire: message?.wireId });
  return false;
}

/**
 * Files all of them or, when the disk is full, none: else the next try would copy a part of an album twice. What can't be
 * copied is left out.
 */
async function file(
  app: AppState,
  notebook: Conversation,
  chat: Conversation,
  messages: readonly Message[],
): Promise<Filed[]> {
  const { conversations, messageStore, storage, storeBoot } = app;
  const albumId = MediaAlbum.newId();
  const entries: Message[] = [];
  let filed: Filed[] = [];
  try {
    for (const [albumIdx, message] of messages.entries()) {
      const place = messages.length > 1 ? { albumId, albumIdx, albumN: messages.length } : {};
      const entry = await entryOf(app, notebook, chat, message, place);
      if (entry) entries.push(entry);
    }
    // An entry that was just deleted would count as filed, and then go when its undo ends.
    if (notebook.removed.size > 0) await app.messages.commitPendingDelete();
    filed = await storeBoot.whileOpen(() => messageStore.fileEntries(notebook.contact.id, entries));
  } finally {
    // A copied file without its entry would stay for good.
    for (const [at, { mediaPath }] of entries.entries())
      if (typeof filed[at] !== "object") await storage.deleteSealed(mediaPath);
  }
  // The lock may have closed and opened while files were copied.
  const shown = conversations.byId(notebook.contact.id);
  if (!shown) return filed;
  for (const entry of filed) if (typeof entry !== "string") conversations.place(shown, entry);
  app.changed(shown);
  return filed;
}

/** A note of another notebook is copied; everything else is referred to. */
async function entryOf(
  app: AppState,
  notebook: Conversation,
  chat: Conversation,
  message: Message,
  place: AlbumPlace,
): Promise<Message | undefined> {
  const filing = { ...filedFrom(app, chat, message), ...place };
  if (isFocus(chat.contact) && !message.refWire) {
    const copy = await copyMessageForLocalStore(app, notebook, message, filing);
    if (copy) copy.sentAt = app.connection.toShared(copy.ts);
    return copy;
  }
  const more = { ...filing, sentAt: message.sentAt, refWire: message.refWire ?? focusRefKey(message) };
  return newMessage(app.outgoing.newLocalId("m"), true, "", message.ts, more);
}

/** A reference that is filed again keeps its first source. */
function filedFrom({ contacts }: AppState, { contact, group }: Conversation, message: Message) {
  const { filedFromAccount, filedFromChat, filedFromLabel, mine, refWire, senderId } = message;
  if (refWire) return { filedFromAccount, filedFromChat, filedFromLabel };
  if (mine) return { filedFromChat: contact.id, filedFromLabel: "You" };
  return {
    filedFromChat: contact.id,
    filedFromAccount: group ? senderId : contact.accountId,
    filedFromLabel: group ? contacts.groupSenderLabel(senderId) : contacts.contactDisplay(contact),
  };
}
