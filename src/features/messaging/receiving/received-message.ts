import type { AppState } from "#core/hall.ts";
import { frank } from "#crypto/sessions/frank.ts";
import { originTag } from "#crypto/sessions/origin-tag.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { newMessage } from "#records/message.ts";
import type { ReadMessage } from "../kinds/read-message.ts";
import type { Letter } from "./letter.ts";

/** Puts a message into the chat with its sender, unless it is there already, and tells the sender and the user. */
export async function receiveMessage(app: AppState, letter: Letter, read: ReadMessage): Promise<void> {
  const { chatSettings, clock, conversations, incoming, invites, log, notices, outgoing, receipts } = app;
  const { program, storeBoot } = app;
  const { body, from, sentAt } = letter;
  const { perms, text, wireId } = read.fields;
  const known = conversations.byAccount(from);
  if (wireId && perms) noteWirePerms(app, known, wireId, perms);
  if (wireId && (await incoming.alreadyHaveWire(known, from, wireId))) {
    // Whoever was deleted with their chat learns nothing.
    if (known) receipts.receiptOut(from, wireId);
    return;
  }
  // The lock may have taken the chats away, and a friend would be taken for a stranger.
  if (!storeBoot.isOpen) throw new Error("the history is closed");
  chatSettings.maybeUnarchive(from);
  const conversation = incoming.connectedConversationFor(from, { inbound: true, preAuth: body.pa });
  invites.clearPreAuthOut(from);
  const message = newMessage(outgoing.newIncomingId(), false, text, clock.now(), {
    ...read.fields,
    sentAt,
    expiresAt: outgoing.expiryFrom(read.ttl),
  });
  conversation.typing = false;
  conversation.unread++;
  const kept = await conversations.add(conversation, message, { unread: conversation.unread });
  if (!kept) throw new Error("the history didn't take a message");
  if (wireId && !message.viewOnce) keepProofs(app, conversation, letter, wireId);
  log("msg", "recv", {
    from: shortId(from),
    wire: wireId,
    kind: message.mediaKind === "none" ? undefined : message.mediaKind,
  });
  receipts.receiptOut(from, wireId);
  if (wireId) log("msg", "receipt_out", { to: shortId(from), kind: "delivered" });
  const words = message.viewOnce ? undefined : read.notice(message, program.lang);
  notices.maybeNotifyMessage(conversation, words, { wireId });
}

/** They count for each copy of the message, whichever way it came. */
function noteWirePerms(
  app: AppState,
  conversation: Conversation | undefined,
  wireId: string,
  perms: number,
): void {
  app.aside("perms_fail", app.messageStore.addMessagePerms(wireId, perms));
  for (const message of conversation?.messages ?? []) {
    if (message.wireId !== wireId || (message.perms & perms) === perms) continue;
    message.perms |= perms;
    app.changed(message);
  }
  app.log("trust", "nosave_recv", { wire: wireId, p: perms });
}

/** With which the user can report a message, and which go along when it is forwarded. */
function keepProofs(app: AppState, { contact }: Conversation, letter: Letter, wireId: string): void {
  const { clock, contacts, messageStore } = app;
  const { body, from, text } = letter;
  const record = body.text && !contacts.isOfficial(from) ? frank.material(text) : undefined;
  if (record) app.aside("frank_fail", messageStore.keepFrank(contact.id, from, wireId, record, clock.now()));
  const og = originTag.of(body);
  if (og)
    app.aside(
      "origin_fail",
      messageStore.keepOrigin(wireId, { og, h: originTag.contentHash(body) }, clock.now()),
    );
}
