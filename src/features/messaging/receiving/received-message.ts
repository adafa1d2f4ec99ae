import type { AppState } from "#core/hall.ts";
import { asObject, asText } from "#core/json.ts";
import { frank } from "#crypto/sessions/frank.ts";
import { originTag } from "#crypto/sessions/origin-tag.ts";
import { shortId } from "#platform/log-text.ts";
import { encodeContactCard, isValidAccountId } from "#records/contact-card.ts";
import type { Conversation } from "#records/conversation.ts";
import { forwardHopsOfWire } from "#records/forward-hops.ts";
import { linkPreviewFromJson } from "#records/link-preview.ts";
import { type Message, newMessage, permsFromWire } from "#records/message.ts";
import type { Letter } from "./letter.ts";

export function receiveText(app: AppState, letter: Letter): Promise<void> {
  const { body } = letter;
  const text = asText(body.text) ?? "";
  const viewOnce = body.vo === true;
  const linkPreview = viewOnce ? undefined : linkPreviewFromJson(body.lp);
  const content = { text, viewOnce, forwardHops: forwardHopsOfWire(body), linkPreview };
  return receiveMessage(app, letter, content, viewOnce ? undefined : text);
}

/** Without an address and an amount there is nothing to pay. */
export async function receivePayment(app: AppState, letter: Letter): Promise<void> {
  const { vpa, am, note } = asObject(letter.body.pay) ?? {};
  if (typeof vpa !== "string" || !vpa || (am ?? undefined) === undefined) return;
  const text = JSON.stringify({ vpa, am: String(am), note: String(note ?? ""), paid: false });
  await receiveMessage(app, letter, { text, mediaKind: "pay" }, app.program.lang.tx("Payment request"));
}

export async function receiveContactCard(app: AppState, letter: Letter): Promise<void> {
  const { acc, label } = asObject(letter.body.cshare) ?? {};
  if (typeof acc !== "string" || !isValidAccountId(acc)) return;
  const text = encodeContactCard({ account: acc, label: asText(label) ?? "" });
  await receiveMessage(app, letter, { text, mediaKind: "contact" }, app.program.lang.tx("👤 Contact"));
}

/**
 * Puts a message into the chat with its sender, unless it is there already, and tells the sender that it arrived, and the
 * user with these words.
 */
export async function receiveMessage(
  app: AppState,
  letter: Letter,
  content: Partial<Message> & { text: string },
  words: string | undefined,
): Promise<void> {
  const { chatSettings, clock, conversations, incoming, invites, log, notices, outgoing, receipts } = app;
  const { storeBoot } = app;
  const { body, from, sentAt, wireId } = letter;
  const perms = permsFromWire(body);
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
  const now = clock.now();
  const message = newMessage(outgoing.newIncomingId(), false, content.text, now, {
    ...{ sentAt, wireId, perms },
    replyToText: asText(body.reply),
    replyToWire: asText(body.reply) === undefined ? undefined : asText(body.rw),
    expiresAt: typeof body.ttl === "number" && body.ttl > 0 ? now + Math.trunc(body.ttl) * 1000 : 0,
    ...content,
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
