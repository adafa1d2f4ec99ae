import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import { readJsonObject } from "#core/json.ts";
import { shortId } from "#platform/log-text.ts";
import { byUser, isBy, type Message } from "#records/message.ts";
import { retractUnread } from "../chats/unread-count.ts";
import { linkCard, maybe, upTo, wireId } from "../kinds/wire-fields.ts";
import { type ChatControl, type ControlKind, control, type ReceivedControl } from "./control.ts";

const aboutMessage = { op: v.string(), target: wireId };

/** What is done to one message, by the name under "op". */
export const messageControls: Readonly<Record<string, ControlKind>> = {
  unsend: onMessage(v.object({ ...aboutMessage, mode: maybe(v.string()) }), {
    byAuthor: true,
    sparesOriginal: true,
    apply: takeBack,
    missing: (app, { from, fields }) => app.controls.noteDeletedAhead(from, fields.target),
  }),

  edit: onMessage(v.object({ ...aboutMessage, text: v.string() }), {
    byAuthor: true,
    sparesOriginal: true,
    fromOwnDevices: true,
    async apply({ messageStore, notices }, message, { conversation, fields: { text } }) {
      if (!text.trim() || message.deleted || message.viewOnce) return;
      message.text = text;
      message.edited = true;
      await messageStore.updateMessageText(conversation.contact.id, message.id, text);
      if (message.mine || !conversation.messages.includes(message)) return;
      notices.maybeNotifyMessage(conversation, text, { edit: true, wireId: message.wireId });
    },
  }),

  react: onMessage(v.object({ ...aboutMessage, emoji: v.nullish(upTo(256)) }), {
    async apply({ messageStore }, message, { conversation, fields }) {
      message.reaction = fields.emoji || undefined;
      await messageStore.setReaction(conversation.contact.id, message.id, message.reaction);
    },
  }),

  lp: onMessage(v.object({ ...aboutMessage, lp: linkCard }), {
    byAuthor: true,
    fromOwnDevices: true,
    async apply({ linkCards, log }, message, { conversation, fields: { lp } }) {
      if (lp && (await linkCards.attachLateCard(conversation, message, lp))) log("msg", "link_card_attached");
    },
  }),

  pay_done: onMessage(v.object(aboutMessage), {
    async apply({ log, messageStore }, message, { conversation }) {
      const payment = message.mediaKind === "pay" ? readJsonObject(message.text) : undefined;
      if (!payment) return;
      message.text = JSON.stringify({ ...payment, paid: true });
      await messageStore.updateMessageBody(conversation.contact.id, message.id, message.text);
      log("pay", "marked_paid", { wire: message.wireId });
    },
  }),
};

interface MessageControl<Fields> {
  /** Only the one who wrote the message may do it. */
  readonly byAuthor?: true;
  /** Not done to a message whose original the user keeps. */
  readonly sparesOriginal?: true;
  /** The user's other devices send a copy when it is done there. */
  readonly fromOwnDevices?: true;
  /** A message that isn't loaded is a copy of what is stored. */
  readonly apply: (app: AppState, message: Message, control: ChatControl<Fields>) => unknown;
  /** The message isn't here, or not yet. */
  readonly missing?: (app: AppState, control: ReceivedControl<Fields>) => unknown;
}

function onMessage<Fields extends { op: string; target: string }>(
  schema: v.GenericSchema<unknown, Fields>,
  { apply, byAuthor, fromOwnDevices, missing, sparesOriginal }: MessageControl<Fields>,
): ControlKind {
  async function applyToTarget(app: AppState, told: ChatControl<Fields>, mine: boolean): Promise<unknown> {
    const { chatHistory, log, messageStore, originals } = app;
    const { conversation, fields, from } = told;
    await chatHistory.loadWindow(conversation);
    const author = byAuthor && (mine ? byUser : from);
    const loaded = conversation.messages.find(
      (message) => message.wireId === fields.target && (author === undefined || isBy(message, author)),
    );
    const message =
      loaded ?? (await messageStore.messageByWire(conversation.contact.id, fields.target, author));
    if (!message) return mine || missing?.(app, told);
    if (sparesOriginal && !mine && originals.keepsOriginalOf(from, message))
      return log("trust", "kept_original", { op: fields.op, acct: shortId(from) });
    await apply(app, message, told);
    if (!loaded) log("msg", "ctl_db_apply", { op: fields.op });
    // The bar of pins may show one that isn't loaded.
    return app.changed(loaded ?? conversation);
  }

  return control(schema, {
    peer: (app, told) => applyToTarget(app, told, false),
    stranger: (app, told) => missing?.(app, told),
    ownCopy(app, told) {
      const conversation = app.conversations.byAccount(told.from);
      return fromOwnDevices && conversation && applyToTarget(app, { ...told, conversation }, true);
    },
  });
}

async function takeBack(
  app: AppState,
  message: Message,
  { conversation, fields }: ChatControl<{ mode?: string | undefined }>,
): Promise<void> {
  const { clock, conversations, media, messageStore } = app;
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
  await media.files.erase(message);
}
