import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import { shortId } from "#platform/log-text.ts";
import { isRunning, liveLocText, liveUntilOf, stoppedLocText } from "#records/cards/location.ts";
import { asPaid } from "#records/cards/pay-request.ts";
import { castVote } from "#records/cards/poll.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Change, noteChange } from "#records/last-change.ts";
import { byUser, changeable, isBy, type MediaKind, type Message, putReaction } from "#records/message.ts";
import type { NamedChange } from "#storage/history/messages/message-changes.ts";
import { lowerUnread } from "../chats/unread-count.ts";
import { isWritten } from "../kinds/message-kinds.ts";
import { linkCard, maybe, position, time, upTo, wireId } from "../kinds/wire-fields.ts";
import {
  type ChatControl,
  type ControlKind,
  control,
  type Lack,
  type ReceivedControl,
  timeOf,
} from "./control.ts";
import { leftAt } from "./letter.ts";

const aboutMessage = { op: v.string(), target: wireId };
/** Of what can be changed from several devices: the last change stays. */
const aboutChange = { ...aboutMessage, at: maybe(time), ago: maybe(time) };

const chosenOption = v.nullish(v.pipe(v.number(), v.transform(Math.trunc)), -1);

/** What is done to one message, by the name under "op". */
export const messageControls: Readonly<Record<string, ControlKind>> = {
  unsend: onMessage(v.object({ ...aboutMessage, mode: maybe(v.string()) }), {
    byAuthor: true,
    sparesOriginal: true,
    fromOwnDevices: true,
    apply: takeBack,
    missing: ({ clock, log, messageStore }, { fields }, author) => {
      log("msg", "delete_ahead_noted");
      return messageStore.noteTakenBack(fields.target, author, clock.now());
    },
  }),

  edit: onMessage(v.object({ ...aboutChange, text: v.string() }), {
    byAuthor: true,
    sparesOriginal: true,
    fromOwnDevices: true,
    async apply(app, message, told) {
      const { blocks, linkCards, messageStore, notices } = app;
      const { conversation, fields, from } = told;
      const { text } = fields;
      // The text of a card holds its fields, which its schema has checked.
      if (!text.trim() || message.deleted || message.viewOnce || !isWritten(message)) return;
      const change = { ...timeOf(app, told), value: text };
      const toldAt = leftAt(app, told.relayAt, fields.ago);
      // Otherwise somebody who is blocked would go on writing, in messages that are there already.
      const isUnheard = conversation.group
        ? blocks.isBlocked(from, toldAt)
        : blocks.blocksMessages(from, toldAt);
      if (isUnheard && !message.mine) return;
      if (!isLast(app, message, changeable.text, change, message.text)) return;
      Object.assign(message, { text, edited: true, linkPreview: linkCards.cardAfter(message, text) });
      const how = { at: change.at, keepsCard: message.linkPreview !== undefined };
      await messageStore.updateMessageText(conversation.contact.id, message.id, text, how);
      if (message.mine || !conversation.messages.includes(message)) return;
      notices.maybeNotifyMessage(conversation, text, { edit: true, wireId: message.wireId });
    },
  }),

  react: onMessage(v.object({ ...aboutChange, emoji: v.nullish(upTo(256)) }), {
    fromOwnDevices: true,
    toFirstArrived: true,
    accepts: true,
    async apply(app, message, told) {
      const { conversation, fields, from, isOwnCopy } = told;
      const { contact, group } = conversation;
      const emoji = fields.emoji || undefined;
      if (group && emoji && !fitsReaction(emoji)) return;
      const [name, present] = group
        ? [changeable.reactionBy(from), message.reactionsBy.get(from)]
        : [changeable.reaction, message.reaction];
      const change = { ...timeOf(app, told), value: emoji ?? "" };
      // What they have taken away counts all the same.
      if (emoji && !isOwnCopy && app.blocks.isBlocked(from, leftAt(app, told.relayAt, fields.ago))) return;
      if (!isLast(app, message, name, change, present ?? "")) return;
      if (group) {
        putReaction(message.reactionsBy, from, emoji);
        await app.messageStore.setReactionBy(contact.id, message.id, from, emoji, change.at);
      } else {
        message.reaction = emoji;
        await app.messageStore.setReaction(contact.id, message.id, emoji, change.at);
      }
    },
  }),

  lp: onMessage(v.object({ ...aboutMessage, lp: linkCard }), {
    byAuthor: true,
    fromOwnDevices: true,
    async apply({ linkCards, log }, message, { conversation, fields: { lp } }) {
      if (lp && (await linkCards.attachLateCard(conversation, message, lp))) log("msg", "link_card_attached");
    },
  }),

  pay_done: onMessage(v.object(aboutChange), {
    byReader: true,
    fromOwnDevices: true,
    notInGroups: true,
    async apply(app, message, told) {
      const change = { name: changeable.paid, at: timeOf(app, told).at };
      if (await rewrite(app, told, message, "pay", asPaid, change))
        app.log("pay", "marked_paid", { wire: message.wireId });
    },
  }),

  locup: onMessage(v.object({ ...aboutMessage, ...position }), {
    byAuthor: true,
    fromOwnDevices: true,
    apply: (app, message, told) =>
      rewrite(
        app,
        told,
        message,
        "location",
        (text) => isRunning(text) && liveLocText(liveUntilOf(text), told.fields),
      ),
    // The next one follows soon, so no position is kept for a message that may never come.
    missing: () => {},
  }),

  locend: onMessage(v.object(aboutMessage), {
    byAuthor: true,
    fromOwnDevices: true,
    apply: (app, message, told) =>
      rewrite(app, told, message, "location", (text) => isRunning(text) && stoppedLocText(text)),
  }),

  poll_vote: onMessage(v.object({ ...aboutChange, opt: chosenOption, tok: maybe(v.string()) }), {
    toFirstArrived: true,
    async apply(app, message, told) {
      const { conversation, fields, from } = told;
      const cast = castVote(message, from, fields, timeOf(app, told));
      if (cast) await app.messageStore.updateMessageBody(conversation.contact.id, message.id, ...cast);
    },
  }),
};

/** Notes a change that counts. One that was made before what is here, and comes later, doesn't. */
function isLast(
  { log }: AppState,
  { changedAt }: Message,
  name: string,
  change: Change,
  present: string,
): boolean {
  const counts = noteChange(changedAt, name, change, present);
  if (!counts) log("msg", "late_change_drop", { what: name.split(":", 1)[0] });
  return counts;
}

/** Gives a card of this kind the text that `write` makes of its present one, if any. True when it has. */
async function rewrite(
  { messageStore }: AppState,
  { conversation }: ChatControl<unknown>,
  message: Message,
  kind: MediaKind,
  write: (text: string) => string | false | undefined,
  change?: NamedChange,
): Promise<boolean> {
  const text = message.mediaKind === kind && !message.deleted && write(message.text);
  if (!text) return false;
  message.text = text;
  if (change) message.changedAt.set(change.name, change.at);
  await messageStore.updateMessageBody(conversation.contact.id, message.id, text, change);
  return true;
}

/** Whether a reaction is short enough: eight code units, or one emoji that is joined of several. */
export function fitsReaction(emoji: string): boolean {
  return emoji.length <= 8 || (emoji.length <= 16 && [...new Intl.Segmenter().segment(emoji)].length === 1);
}

interface MessageControl<Fields> {
  /** Only the one who wrote the message may do it. */
  readonly byAuthor?: true;
  /** Only the one to whom it was written, in a chat of two. */
  readonly byReader?: true;
  /** A member can write under the wire id of another's message, and date it earlier. That one isn't meant. */
  readonly toFirstArrived?: true;
  /** Not done to a message whose original the user keeps. */
  readonly sparesOriginal?: true;
  /** In a chat of two, the user's other devices send a copy when it is done there. In a group they always do. */
  readonly fromOwnDevices?: true;
  /** Such a copy says that the user has let a stranger in. In a group each does. */
  readonly accepts?: true;
  readonly notInGroups?: true;
  /** A message that isn't loaded is a copy of what is stored. */
  readonly apply: (app: AppState, message: Message, control: ChatControl<Fields>) => unknown;
  /** The message isn't here, or not yet. Without this, the control is kept until it is. */
  readonly missing?: (app: AppState, control: ReceivedControl<Fields>, author: string) => unknown;
}

function onMessage<Fields extends { op: string; target: string }>(
  schema: v.GenericSchema<unknown, Fields>,
  {
    accepts,
    apply,
    byAuthor,
    byReader,
    fromOwnDevices,
    missing,
    notInGroups,
    sparesOriginal,
    toFirstArrived,
  }: MessageControl<Fields>,
): ControlKind {
  /** False when there is no such message. */
  async function applyToTarget(app: AppState, told: ChatControl<Fields>): Promise<boolean> {
    const { chatHistory, log, messageStore, originals } = app;
    const { conversation, fields, from, isOwnCopy } = told;
    await chatHistory.loadWindow(conversation);
    const [teller, other] = isOwnCopy ? [byUser, from] : [from, byUser];
    const author = byAuthor ? teller : byReader && other;
    const stored = () => messageStore.messageByWire(conversation.contact.id, fields.target, author);
    const first = toFirstArrived && (await stored());
    const loaded = conversation.messages.find((message) =>
      first
        ? message.id === first.id
        : message.wireId === fields.target && (author === undefined || isBy(message, author)),
    );
    const message = loaded ?? first ?? (await stored());
    const { op } = fields;
    const grp = conversation.group && true;
    if (!message) return false;
    if (sparesOriginal && !isOwnCopy && originals.keepsOriginalOf(from, message)) {
      log("trust", "kept_original", { op, acct: shortId(from), grp });
    } else {
      await apply(app, message, told);
      if (grp) log("group", loaded ? "ctl_recv" : "ctl_db_apply", { op });
      else if (!loaded) log("msg", "ctl_db_apply", { op });
      // The bar of pins may show one that isn't loaded.
      app.changed(loaded ?? conversation);
    }
    return true;
  }

  /** Gives what it has to wait for, if anything. */
  async function applyOrWait(app: AppState, told: ChatControl<Fields>): Promise<Lack | undefined> {
    const isDone = await applyToTarget(app, told);
    return isDone ? undefined : lackOf(app, told, told.isOwnCopy, told.conversation);
  }

  /**
   * For a message that isn't here. Nothing when it was deleted, or when nobody waits for it. One that has come just now is found at the next
   * look.
   */
  async function lackOf(
    app: AppState,
    told: ReceivedControl<Fields>,
    isOwnCopy: boolean,
    chat?: Conversation,
  ): Promise<Lack | undefined> {
    const { messageStore } = app;
    const { fields, from } = told;
    const { target: wire } = fields;
    const [teller, other] = isOwnCopy ? [byUser, from] : [from, byUser];
    if (missing) return void (await missing(app, told, teller));
    // In a chat of two, some are about a message of either side.
    const authors = byReader ? [other] : byAuthor || chat?.group ? [teller] : [teller, other];
    const known = authors.map((author) => messageStore.knownWire(chat?.contact.id ?? "", wire, author));
    if ((await Promise.all(known)).includes("deleted")) return undefined;
    return { lacks: "message", wire };
  }

  return control(schema, {
    peer: applyOrWait,
    stranger: (app, told) => missing?.(app, told, told.from),
    ownCopy(app, told) {
      const conversation = app.conversations.byAccount(told.from);
      if (!fromOwnDevices) return undefined;
      // A new device may not have the chat yet either.
      if (!conversation) return lackOf(app, told, true);
      if (accepts) app.requests.acceptRequest(conversation);
      return applyOrWait(app, { ...told, conversation, isOwnCopy: true });
    },
    async member(app, told) {
      if (notInGroups) return undefined;
      if (told.isOwnCopy) app.requests.acceptRequest(told.conversation);
      return applyOrWait(app, told);
    },
  });
}

async function takeBack(
  app: AppState,
  message: Message,
  { conversation, fields, from }: ChatControl<{ mode?: string | undefined; target: string }>,
): Promise<void> {
  const { clock, controls, conversations, media, messageStore, notices, takenBack } = app;
  const chat = conversation.contact.id;
  if (message.mine) {
    takenBack.note(chat, fields.target);
    controls.changes.noteUnsent(chat, fields.target);
  }
  notices.retractMsgNotif(conversation, message);
  await lowerUnread(app, conversation, [message]);
  const leavesMark = fields.mode === "stone";
  if (leavesMark) Object.assign(message, { deleted: true, text: "", reaction: undefined });
  else {
    conversations.takeOut(conversation, ({ id }) => id === message.id);
    // A search may hold one that isn't loaded.
    conversation.removed.add(message.id);
  }
  app.changed(conversation);
  // The file goes before its row: after an end in between, the unsend is placed again and still finds the message.
  await media.files.erase(message);
  if (leavesMark) return messageStore.markDeleted(chat, message.id);
  await messageStore.deleteMessage(chat, message.id, clock.now());
  // The message may lie in a backup, or be on its way from another device of the user.
  await messageStore.noteTakenBack(fields.target, message.mine ? byUser : from, clock.now());
}
