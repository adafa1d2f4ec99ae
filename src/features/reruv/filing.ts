import type { AppState } from "#core/hall.ts";
import { copyMessageForLocalStore } from "#features/messaging/messages/local-copy.ts";
import { type Conversation, isFocus, isGone } from "#records/conversation.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import { canForward, type Message, newMessage } from "#records/message.ts";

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
  const entry = await file(app, notebook, chat, message, {});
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
  const albumId = MediaAlbum.newId();
  const outcomes = [];
  for (const [albumIdx, item] of kept.entries()) {
    const place = kept.length > 1 ? { albumId, albumIdx, albumN: kept.length } : {};
    outcomes.push(await file(app, notebook, chat, item, place));
  }
  app.log("msg", "focus_add", { kind: "album", n: outcomes.filter((one) => typeof one !== "string").length });
  return outcomes.some((outcome) => outcome !== "gone");
}

function canBeFiled(chat: Conversation, message: Message): boolean {
  return !isGone(chat, message) && !message.viewOnce && !message.mediaGone && message.mediaKind !== "poll";
}

function refuse({ log }: AppState, message: Message | undefined): false {
  log("trust", "focus_add_blocked", { wire: message?.wireId });
  return false;
}

/** A note of another notebook is copied; everything else is referred to. Gives the new entry, or why there is none. */
async function file(
  app: AppState,
  notebook: Conversation,
  chat: Conversation,
  message: Message,
  place: AlbumPlace,
): Promise<Message | "filed" | "gone"> {
  const { conversations, messages, messageStore, outgoing } = app;
  const filing = { ...filedFrom(app, chat, message), ...place };
  if (isFocus(chat.contact) && !message.refWire) {
    const copy = await copyMessageForLocalStore(app, message, filing);
    if (copy) await conversations.add(notebook, copy);
    return copy ?? "gone";
  }
  // An entry that was just deleted would count as filed, and then go when its undo ends.
  if (notebook.removed.size > 0) await messages.commitPendingDelete();
  const more = { ...filing, sentAt: message.sentAt, refWire: message.refWire ?? focusRefKey(message) };
  const reference = newMessage(outgoing.newLocalId("m"), true, "", message.ts, more);
  const entry = await messageStore.fileReference(notebook.contact.id, reference);
  if (typeof entry === "string") return entry;
  conversations.place(notebook, entry);
  app.changed(notebook);
  return entry;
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
