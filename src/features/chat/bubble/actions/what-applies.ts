import type { AppState } from "#core/hall.ts";
import { isWritten } from "#features/messaging/kinds/message-kinds.ts";
import { isOwnText } from "#features/messaging/messages/messages.ts";
import { type Conversation, isFocus } from "#records/conversation.ts";
import { canForward, type Message } from "#records/message.ts";

export type DeleteKey = "me" | "peer" | "both";

/** What a swipe to the left does. */
export type BubbleSwipeAction = "edit" | "deleteForMe" | "none";

/** Whether it has a text to copy. Its sender may still have forbidden that. */
export function copyKindOf({ deleted, mediaKind, text, viewOnce }: Message): boolean {
  return !deleted && !viewOnce && text.trim() !== "" && isWritten({ mediaKind });
}

/** Whether it is of a kind that can be forwarded. Its sender may still have forbidden that. */
export function forwardKindOf({ deleted, mediaKind, viewOnce }: Message): boolean {
  return !deleted && !viewOnce && ["none", "image", "video", "file", "sticker", "voice"].includes(mediaKind);
}

export function canForwardNow(message: Message): boolean {
  return forwardKindOf(message) && canForward(message);
}

/** Whether it has a file here that could be shared. Its sender may still have forbidden that. */
export function shareMediaOf({ deleted, mediaKind, mediaPath, viewOnce }: Message): boolean {
  return (
    !deleted &&
    !viewOnce &&
    mediaPath !== undefined &&
    ["image", "video", "voice", "file"].includes(mediaKind)
  );
}

export function canEditMessage(message: Message, { contact }: Conversation): boolean {
  return isOwnText(message) && !message.system && !isFocus(contact);
}

/** Whether nobody else hears of what is done in this chat: its group has ended, or the user is out of it. */
function isShut({ groups }: AppState, { group }: Conversation): boolean {
  return group !== undefined && groups.sending.refusalFor(group) !== undefined;
}

/** Whether anybody hears of it when the user edits a message, reacts to it or sends it anew. */
export function canTell(app: AppState, conversation: Conversation): boolean {
  return !app.blocks.isBlocked(conversation.contact.accountId) && !isShut(app, conversation);
}

export function deleteOptionsFor(
  app: AppState,
  conversation: Conversation,
  { deleted, mediaKind, mine, wireId }: Message,
): DeleteKey[] {
  if (!mine || deleted || isFocus(conversation.contact) || isShut(app, conversation)) return ["me"];
  // The other side has a card of its own for the same call, and what is written in the official chat never leaves this device.
  if (mediaKind === "callLog" || app.contacts.isOfficial(conversation.contact.accountId)) return ["me"];
  return wireId ? ["me", "peer", "both"] : ["me", "both"];
}

export function swipeActionOf(message: Message, conversation: Conversation, tells = true): BubbleSwipeAction {
  if (message.deleted || !message.mine) return "deleteForMe";
  return canEditMessage(message, conversation) && tells ? "edit" : "none";
}
