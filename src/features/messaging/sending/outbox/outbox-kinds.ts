import type { AppState } from "#core/hall.ts";
import { asObject, asText, asTexts } from "#core/json.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { previewCrypto } from "#crypto/sessions/preview-crypto.ts";
import type { Refusal } from "#net/channel/relay-answer.ts";
import { portions } from "#net/channel/relay-item.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { groupIdOf } from "#records/group.ts";
import { byUser, type Json, type Message } from "#records/message.ts";
import { type OutboxItem, wholeGroup } from "#records/outbox-item.ts";
import { kindOf } from "../../kinds/message-kinds.ts";
import { withQuoteAsItStands } from "../../messages/may-quote.ts";
import { mostReceipts } from "../../messages/owed-receipts.ts";
import type { SendOptions } from "../fan-out.ts";
import type { GateException } from "../gate.ts";
import { copyBody, messageBody } from "./message-body.ts";

/** An item as it leaves. It is made when the item's turn has come, so it says what is true by then. */
export interface Parcel {
  readonly body: Json;
  readonly options?: SendOptions;
  /** What the user's other devices are told once the relay has taken it. */
  readonly copy?: Json | undefined;
  /** The content of the items for members who get it singly, where it isn't that of the group's item. */
  readonly singlyWith?: Json | undefined;
}

/** The other side isn't told, and the user's other devices are. */
interface ForSiblings {
  readonly body?: undefined;
  readonly options?: undefined;
  readonly singlyWith?: undefined;
  readonly copy: Json;
}

/**
 * "wait": it can't leave yet, nor what is behind it. "uploading": it can't leave yet, and only what is about it waits.
 * "void": there is nothing to send any more.
 */
type Packed = Parcel | ForSiblings | "wait" | "uploading" | "void";

interface OutboxKind {
  readonly exception?: GateException;
  readonly outlivesChat?: true;
  /** Nothing in its line can leave after it, so it also waits for files that are being uploaded. */
  readonly isLast?: true;
  /** It was just queued, or an earlier run has left it. Then this comes for all of them before anything leaves. */
  entered?(app: AppState, item: OutboxItem): void;
  pack(app: AppState, item: OutboxItem): Packed | Promise<Packed>;
  /** The relay has taken it for every device that there is. */
  taken?(app: AppState, item: OutboxItem): void;
  /** It will never be taken. It stays in the outbox until this has settled. */
  refused?(app: AppState, item: OutboxItem, why: Refusal): Promise<void>;
  /** It doesn't wait any more, whatever became of it. */
  done?(app: AppState, item: OutboxItem): void;
}

/** How each kind of item is sent, and what its sender learns. A new kind is a row here and a name in `OutboxItem`. */
export const outboxKinds: Readonly<Record<OutboxItem["kind"], OutboxKind>> = {
  /** The body is made of the message in its chat. The content may name the "batch" in which a photo was chosen. */
  message: {
    pack: packMessage,
    taken(app, item) {
      const { chat, to, wire } = item;
      if (groupIdOf(chat) === undefined) {
        app.outbox.markSent(item);
        app.log("msg", "send", { to: shortId(to), wire });
        app.profile.maybeSendAvatar(to);
      } else if (!app.outbox.isOwedToOthers(item)) {
        app.outbox.markSent(item);
        app.log("group", "send", { wire });
      }
    },
    refused: ({ outbox: { notSent } }, { wire = "" }, why) =>
      why === "no_recipient" ? notSent.noteUnreached(wire) : notSent.refuse(wire),
    done({ media, outbox }, { chat, wire = "" }) {
      // The user may have one tried again that was given up.
      if (!outbox.notSent.isStuck(wire)) media.uploads.noteBegun(chat, wire, undefined);
    },
  },
  /** The content has the operation under "ctl", and what the user's other devices are told under "siblings". */
  control: { pack: packControl, taken: noteControl },
  unsend: {
    entered: noteTakenBack,
    pack: packControl,
    taken: noteControl,
    // The rows may have been unreadable until it left.
    done: noteTakenBack,
    exception: "unsend",
    outlivesChat: true,
  },
  /** The content has the "ids" of what the user has read in a chat of two. */
  read: {
    pack: ({ gate }, { content: { ids }, to }) =>
      gate.admits(to) ? { body: gate.controlBody(to, { op: "rcpt", kind: "read", ids }) } : "void",
    taken: ({ receipts }, { content, to }) => receipts.tellOpenly(to, asTexts(content.ids), "read"),
  },
  /** The content is the body, and the copy. After a kill the picture may have left without being shown here. */
  chatPicture: {
    pack: (_, { content }) => ({ body: content, copy: content }),
    taken(app, { content, to }) {
      app.aside(
        "chat_picture_fail",
        app.media.chatPictures.handleIncomingChatPicture(to, content.cbg, { byMe: true }),
      );
    },
  },
  /** For somebody who mustn't know any more when the user was last there, unless they may again by then. */
  hiding: {
    pack: ({ gate, presence }, { to }) =>
      presence.sharing.sharesOnlineWith(to)
        ? "void"
        : { body: gate.controlBody(to, { op: "pres", on: false, ls: false }) },
  },
  /**
   * For the user's other devices, which still have the chat when it is deleted here. The content is the copy, and "onlyDev" the one device
   * that gets it again.
   */
  copy: {
    pack: packCopy,
    outlivesChat: true,
    taken({ devices, log, selfSync }, item) {
      if (item.content.onlyDev === undefined) selfSync.noteSent(item);
      log("msg", "selfsync_sent", { n: devices.siblingDevices().length });
    },
  },
  /** The content is the body: a group's state after one change. The members have to learn that the user left. */
  groupState: {
    pack: ({ outbox }, item) => (outbox.listening.keepsBack(item) ? "wait" : { body: item.content }),
    done: ({ groups }, item) => groups.states.noteLeft(item),
    exception: "groupItem",
    outlivesChat: true,
  },
  /** The user's leave or their end of a group, behind their last words. The content has the "body" and its "recipients". */
  lastGroupState: {
    pack: (_, { content }) => ({ body: asObject(content.body) ?? {} }),
    done: ({ groups }, item) => groups.states.noteLeft(item),
    exception: "groupItem",
    outlivesChat: true,
    isLast: true,
  },
};

/** Whom a chat's items are for; nobody in a notebook. */
export function addresseeOf({ contact, group }: Conversation): string | undefined {
  return group ? wholeGroup : contact.accountId || undefined;
}

export function newItem(
  kind: OutboxItem["kind"],
  { chat, to, wire }: Pick<OutboxItem, "chat" | "to" | "wire">,
  content: Json = {},
): OutboxItem {
  const outlivesChat = outboxKinds[kind].outlivesChat ?? false;
  return { id: b64u(randomBytes(12)), kind, chat, to, wire, content, outlivesChat };
}

/** What was read in one chat within a moment is told in one envelope, if that holds it. */
export function joinRead(items: readonly OutboxItem[]): OutboxItem[] {
  const [first] = items;
  const ids = items.flatMap(({ content }) => asTexts(content.ids));
  return first ? portions(ids, mostReceipts).map((some) => newItem("read", first, { ids: some })) : [];
}

async function packMessage(app: AppState, item: OutboxItem): Promise<Exclude<Packed, ForSiblings>> {
  const { connection, conversations, gate, media, messageStore, outbox, outgoing, takenBack } = app;
  const { to, wire = "" } = item;
  const inGroup = groupIdOf(item.chat) !== undefined;
  const chat = inGroup ? conversations.byId(item.chat) : conversations.byAccount(to);
  // The items for single members may have been written just after the chat was deleted.
  if (!chat) return inGroup && app.storeBoot.isOpen ? "void" : "wait";
  const message =
    chat.messages.findLast(({ mine, wireId }) => mine && wireId === wire) ??
    (await messageStore.messageByWire(chat.contact.id, wire, byUser));
  if (!message) return "void";
  // What it answers may have been taken back meanwhile, also on another device of the user, and the chat's timer been turned off.
  const mayBeOutdated =
    inGroup || message.replyToWire !== undefined || app.disappearing.chosenFor(chat.contact.id) > 0;
  if (mayBeOutdated && outbox.listening.keepsBack(item)) return "wait";
  if (outbox.outboxStuck(message)) {
    app.log("msg", "outbox_gave_up", { wire });
    return "void";
  }
  const isWanted = () => gate.mayLeave(chat.contact.id, message);
  // What was just deleted here can come back: the user may undo that, or the disk refuse it.
  if (!isWanted()) return message.deleted || takenBack.has(wire) ? "void" : "wait";
  const hasFile = kindOf(message).copy === "file";
  const file = hasFile ? media.uploads.announcementOf(item, chat, message) : undefined;
  if (file === "uploading") return file;
  if (!inGroup) app.faces.expressions.noteSending(to, message);
  const { extras, wake = "msg" } = file ?? {};
  const leaving = await withQuoteAsItStands(app, chat, message);
  const body = messageBody(
    leaving,
    inGroup ? outgoing.idWire() : outgoing.senderWire(to),
    connection.sharedNow,
    extras,
  );
  if (!body) {
    await outbox.notSent.refuse(wire);
    return "void";
  }
  const isCopied = !inGroup || to === wholeGroup;
  const copy = isCopied ? copyBody(leaving, connection.sharedNow, extras) : undefined;
  const about = { chat: chat.contact.id, wire };
  if (inGroup)
    return {
      body,
      copy: groupCopy(app, item, copy),
      singlyWith: { announced: file },
      options: { about, wake, isWanted },
    };
  // Where it has left before, its reader may have blocked the user then, and a notification can't tell.
  const pv = body.ago === undefined ? previewFor(app, to, message) : undefined;
  return { body, copy, options: { about, wake, pv, isWanted } };
}

/** For the notification that the peer gets before the message can be opened. */
export function previewFor(
  app: AppState,
  peer: string,
  { mediaKind, text, viewOnce }: Message,
): string | undefined {
  const { sealing, settings } = app;
  if (!settings.richPreviews || viewOnce || mediaKind !== "none") return undefined;
  const key = sealing.myNpkB64 && previewCrypto.pairwiseNpk(sealing.myNpkB64, peer);
  return key ? previewCrypto.seal(text, key) : undefined;
}

function packControl(app: AppState, item: OutboxItem): Packed {
  const { chat, content, to } = item;
  const inGroup = groupIdOf(chat) !== undefined;
  if (inGroup && app.outbox.listening.keepsBack(item)) return "wait";
  const ctl = asObject(content.ctl);
  const { siblings = inGroup } = content;
  const told = siblings === true ? ctl : asObject(siblings);
  const forSiblings = told && { ctl: told };
  const copy = inGroup ? groupCopy(app, item, forSiblings) : forSiblings;
  if (!ctl || staysHome(app, item)) return copy ? { copy } : "void";
  const isWanted = () => !staysHome(app, item);
  return { body: inGroup ? { ctl } : app.gate.controlBody(to, ctl), copy, options: { isWanted } };
}

function noteTakenBack({ conversations, takenBack }: AppState, { chat, content, wire }: OutboxItem): void {
  if (!wire || asObject(content.ctl)?.op !== "unsend") return;
  // Where the user's other devices are told something else, the message stays with the user.
  if (asObject(content.siblings) && conversations.byId(chat)) takenBack.keep(chat, wire);
  else takenBack.note(chat, wire);
}

/**
 * The others don't have the message any more, and the user's other devices do. Whoever keeps the original of a live location still
 * has to hear that it has ended.
 */
function staysHome({ takenBack }: AppState, { content, kind, wire }: OutboxItem): boolean {
  return kind !== "unsend" && asObject(content.ctl)?.op !== "locend" && takenBack.has(wire ?? "");
}

function noteControl({ controls, disappearing, log }: AppState, item: OutboxItem): void {
  if (item.to === wholeGroup) log("group", "ctl_send", { op: asText(asObject(item.content.ctl)?.op) });
  controls.changes.note(item);
  disappearing.noteTold(item);
}

/** The copy for the user's other devices. There is one for the group's item, and none for those of single members. */
function groupCopy(
  { groups }: AppState,
  { chat, to }: Pick<OutboxItem, "chat" | "to">,
  copy: Json | undefined,
): Json | undefined {
  const group = groups.groupOf(groupIdOf(chat) ?? "");
  return to === wholeGroup && group && copy ? { grp: { id: group.id, e: group.epoch }, ...copy } : undefined;
}

/** What tells the user's other devices something about a message. */
export function copyAbout(
  app: AppState,
  conversation: Conversation,
  wire: string,
  copy: Json | undefined,
): OutboxItem[] {
  const chat = conversation.contact.id;
  const to = addresseeOf(conversation);
  const told = to === wholeGroup ? groupCopy(app, { chat, to }, copy) : copy;
  return to !== undefined && told ? app.outbox.copyOf({ chat, to, wire }, told) : [];
}

/** What the user's other devices were told when the message left, and when it was taken back from the others, once more. */
export function copyAnew(app: AppState, conversation: Conversation, message: Message): OutboxItem[] {
  const { connection, takenBack } = app;
  const { wireId: wire = "" } = message;
  const text = copyAbout(app, conversation, wire, copyBody(message, connection.sharedNow));
  if (!takenBack.has(wire)) return text;
  // Repeats are counted by this name, so it is the same each time.
  const withdrawn = copyAbout(app, conversation, wire, { ctl: { op: "withdrawn", target: wire } });
  return [...text, ...withdrawn.map((item) => ({ ...item, id: `withdrawn ${wire}` }))];
}

async function packCopy(app: AppState, item: OutboxItem): Promise<Packed> {
  const { devices } = app;
  if (devices.hasOthers === undefined) await devices.refreshDevices();
  if (devices.hasOthers === undefined) return "wait";
  const { onlyDev, ...told } = item.content;
  const goesAgain = typeof onlyDev === "string";
  if (goesAgain ? !devices.siblingKeys(onlyDev) : !devices.hasOthers) return "void";
  const copy = goesAgain ? await withFile(app, item, told) : told;
  // What follows nothing that was told somebody is a letter of its own.
  const body = copy.to === undefined ? copy : { ss: copy };
  return goesAgain ? { body, options: { onlyDev } } : { body };
}

/** Sees to the file of a copy: one that goes again may name one that the relay has deleted since. */
async function withFile(app: AppState, { chat, wire }: OutboxItem, copy: Json): Promise<Json> {
  const { connection, conversations, media, messageStore } = app;
  const conversation = conversations.byId(chat);
  if (!conversation || !wire || !copy.media) return copy;
  const message = await messageStore.messageByWire(chat, wire, byUser);
  const extras = message && (await media.uploads.extrasAnew(conversation, message));
  const body = extras && copyBody(message, connection.sharedNow, extras);
  return body?.media ? { ...copy, media: body.media } : copy;
}
