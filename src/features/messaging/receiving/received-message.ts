import type { AppState } from "#core/hall.ts";
import { frank } from "#crypto/sessions/frank.ts";
import { originTag } from "#crypto/sessions/origin-tag.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { isBy, type MediaKind, type Message, newMessage } from "#records/message.ts";
import type { ReadMessage } from "../kinds/read-message.ts";
import { editTimes } from "./control.ts";
import type { Letter } from "./letter.ts";

/** Puts a message into the chat with its sender, unless it is there already, and tells the sender and the user. */
export async function receiveMessage(app: AppState, letter: Letter, arrived: ReadMessage): Promise<void> {
  const { chatSettings, conversations, incoming, invites, log, messageStore, receipts } = app;
  const { body, from } = letter;
  const { mediaKind, wireId } = arrived.fields;
  const known = conversations.byAccount(from);
  if (await isRepeat(app, known, from, arrived)) {
    // Whoever was deleted with their chat learns nothing.
    if (!known || !wireId) return;
    receipts.receiptOut(from, wireId);
    // A device that is gone may have told them so before they could hear it.
    const message = await messageStore.messageByWire(known.contact.id, wireId, from);
    if (message?.readReceiptSent) receipts.receiptOutBatch(from, [wireId], "read");
    return;
  }
  const read = await admitted(app, from, arrived, letter);
  if (!read) return;
  const conversation = await incoming.conversationForSender(from, body.pa, letter.relayAt);
  chatSettings.maybeUnarchive(from);
  invites.clearPreAuthOut(from);
  conversation.typing = false;
  const message = await placeReceived(app, conversation, letter, read);
  log("msg", "recv", {
    from: shortId(from),
    wire: wireId,
    kind: mediaKind === "none" ? undefined : mediaKind,
  });
  receipts.receiptOut(from, wireId);
  if (wireId) log("msg", "receipt_out", { to: shortId(from), kind: "delivered" });
  notifyOf(app, conversation, message, read);
}

/** In which group a message has come, if in any, and when it was written. */
export interface PlaceAndTime {
  readonly groupId?: string | undefined;
  readonly sentAt?: number | undefined;
}

/** Kinds that change more than their chat. */
const takenBy: Partial<
  Record<
    MediaKind,
    (app: AppState, from: string, read: ReadMessage, came: PlaceAndTime) => Promise<ReadMessage | undefined>
  >
> = {
  callSchedule: ({ calls }, ...card) => calls.vidovArs.takeCard(...card),
};

/** Has the feature to which a new message belongs take it in. Gives what is placed in the chat; nothing when it is refused. */
export async function admitted(
  app: AppState,
  from: string,
  read: ReadMessage,
  { groupId, sentAt }: PlaceAndTime,
): Promise<ReadMessage | undefined> {
  const take = takenBy[read.fields.mediaKind];
  return take ? take(app, from, read, { groupId, sentAt }) : read;
}

/** Whether this author's message has been here before. What it forbids counts all the same. */
export async function isRepeat(
  app: AppState,
  conversation: Conversation | undefined,
  from: string,
  { fields: { perms, wireId } }: ReadMessage,
): Promise<boolean> {
  if (wireId && perms) app.log("trust", "nosave_recv", { wire: wireId, p: perms });
  if (!wireId || !(await app.incoming.alreadyHaveWire(conversation, from, wireId))) return false;
  if (conversation && perms) await noteWirePerms(app, conversation, wireId, from, perms);
  return true;
}

/** Keeps a new message as unread, with its proofs, and has its file fetched. */
export async function placeReceived(
  app: AppState,
  conversation: Conversation,
  letter: Letter,
  read: ReadMessage,
): Promise<Message> {
  const { clock, conversations, disappearing, media, outgoing } = app;
  const { text, wireId } = read.fields;
  const timer = await disappearing.timerOf(conversation, read, letter.sentAt);
  const message = newMessage(outgoing.newIncomingId(), false, text, clock.now(), {
    ...read.fields,
    sentAt: letter.sentAt,
    changedAt: editTimes(app, letter.body, letter.relayAt),
    ...timer,
  });
  conversation.unread++;
  const frank = conversation.group?.echo ? undefined : frankOf(app, letter, message);
  await conversations.add(conversation, message, { unread: conversation.unread, frank }).catch((error) => {
    // The message is counted again when it is placed again.
    conversation.unread = Math.max(0, conversation.unread - 1);
    throw error;
  });
  if (wireId && !message.viewOnce) keepOrigin(app, conversation, letter, wireId);
  media.arrivals.handleIncomingMedia(conversation, message, read.poster);
  app.calls.screen.noteArrival(conversation, message);
  app.faces.expressions.noteArrival(letter.from, message);
  return message;
}

export function notifyOf(
  app: AppState,
  conversation: Conversation,
  message: Message,
  read: ReadMessage,
): void {
  const { media, notices, program } = app;
  if (!media.arrivals.albumShouldNotify(conversation, message)) return;
  const words = message.viewOnce ? undefined : read.notice(message, program.lang);
  notices.maybeNotifyMessage(conversation, words, { wireId: message.wireId });
}

/** Notes what a repeated message forbids. That may be more than at first. */
async function noteWirePerms(
  app: AppState,
  conversation: Conversation,
  wireId: string,
  author: string,
  perms: number,
): Promise<void> {
  const { contact } = conversation;
  await app.messageStore.addMessagePerms(contact.id, wireId, author, perms);
  const sent = conversation.messages.filter((message) => message.wireId === wireId && isBy(message, author));
  for (const message of sent) {
    message.perms |= perms;
    app.changed(message);
  }
}

/** The record with which the user can report a message. */
function frankOf({ contacts }: AppState, { body, from, text }: Letter, { viewOnce, wireId }: Message) {
  if (!wireId || viewOnce || !(body.text || body.media) || contacts.isOfficial(from)) return undefined;
  const record = frank.material(text);
  return record ? { sender: from, wire: wireId, record } : undefined;
}

/** Keeps the mark of a message's origin, which goes along when it is forwarded. */
function keepOrigin(app: AppState, { contact }: Conversation, { body, from }: Letter, wireId: string): void {
  const { clock, messageStore } = app;
  const og = originTag.of(body);
  if (og)
    app.aside(
      "origin_fail",
      messageStore.keepOrigin(contact.id, wireId, from, { og, h: originTag.contentHash(body) }, clock.now()),
    );
}
