import type { AppState } from "#core/hall.ts";
import { asText, readJsonObject } from "#core/json.ts";
import { shortId } from "#platform/log-text.ts";
import { linkPreviewFromJson } from "#records/link-preview.ts";
import type { Message } from "#records/message.ts";
import { retractUnread } from "../chats/unread-count.ts";
import type { ReceivedControl } from "./control-kinds.ts";

/** What a peer does to one message, which may not be loaded: then `message` is a copy of what is stored. */
interface MessageControl {
  /** Only the one who wrote the message may do it. */
  readonly byAuthor?: true;
  /** Not done to a message whose original the user keeps. */
  readonly spares?: true;
  readonly apply: (app: AppState, message: Message, control: ReceivedControl) => unknown;
}

export const messageControls: ReadonlyMap<string, MessageControl> = new Map<string, MessageControl>([
  ["unsend", { byAuthor: true, spares: true, apply: takeBack }],
  ["edit", { byAuthor: true, spares: true, apply: edit }],
  ["react", { apply: react }],
  ["lp", { byAuthor: true, apply: addCard }],
  ["pay_done", { apply: markPaid }],
]);

export async function applyToMessage(
  app: AppState,
  operation: string,
  { apply, byAuthor, spares }: MessageControl,
  control: ReceivedControl,
): Promise<void> {
  const { chatHistory, controls, log, messageStore, originals } = app;
  const { conversation, fields, from } = control;
  const target = asText(fields.target);
  if (!target) return;
  await chatHistory.loadWindow(conversation);
  const loaded = conversation.messages.find(({ wireId }) => wireId === target);
  const message = loaded ?? (await messageStore.messageByWire(conversation.contact.id, target));
  if (!message) {
    if (operation === "unsend") controls.noteDeletedAhead(from, target);
    return;
  }
  if (byAuthor && message.mine) return;
  if (spares && originals.keepsOriginalOf(from, message)) {
    log("trust", "kept_original", { op: operation, acct: shortId(from) });
    return;
  }
  await apply(app, message, control);
  if (loaded) app.changed(message);
  else log("msg", "ctl_db_apply", { op: operation });
}

async function takeBack(app: AppState, message: Message, control: ReceivedControl): Promise<void> {
  const { clock, conversations, messageStore, storage } = app;
  const { conversation, fields } = control;
  const chat = conversation.contact.id;
  await retractUnread(app, conversation, message);
  if (fields.mode === "stone") {
    Object.assign(message, { deleted: true, text: "", reaction: undefined });
    // It may have left an album by that.
    app.changed(conversation);
    await messageStore.markDeleted(chat, message.id);
  } else {
    conversations.takeOut(conversation, ({ id }) => id === message.id);
    // A search may hold one that isn't loaded.
    conversation.removed.add(message.id);
    app.changed(conversation);
    await messageStore.deleteMessage(chat, message.id, clock.now());
  }
  await storage.deleteSealed(message.mediaPath);
}

async function edit(app: AppState, message: Message, control: ReceivedControl): Promise<void> {
  const text = asText(control.fields.text);
  if (!text?.trim() || message.deleted || message.viewOnce) return;
  message.text = text;
  message.edited = true;
  const { contact, messages } = control.conversation;
  await app.messageStore.updateMessageText(contact.id, message.id, text);
  // The bar of pins may show one that isn't loaded.
  if (!messages.includes(message)) return app.changed(control.conversation);
  app.notices.maybeNotifyMessage(control.conversation, text, { edit: true, wireId: message.wireId });
}

async function react(app: AppState, message: Message, control: ReceivedControl): Promise<void> {
  message.reaction = asText(control.fields.emoji) || undefined;
  await app.messageStore.setReaction(control.conversation.contact.id, message.id, message.reaction);
}

async function addCard(app: AppState, message: Message, control: ReceivedControl): Promise<void> {
  const card = linkPreviewFromJson(control.fields.lp);
  if (card && (await app.linkCards.attachLateCard(control.conversation, message, card)))
    app.log("msg", "link_card_attached");
}

async function markPaid(app: AppState, message: Message, control: ReceivedControl): Promise<void> {
  const payment = message.mediaKind === "pay" ? readJsonObject(message.text) : undefined;
  if (!payment) return;
  message.text = JSON.stringify({ ...payment, paid: true });
  await app.messageStore.updateMessageBody(control.conversation.contact.id, message.id, message.text);
  app.log("pay", "marked_paid", { wire: message.wireId });
}
