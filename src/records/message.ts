import { asInteger, asMap, asText, asTexts } from "#core/json.ts";
import type { LinkPreview } from "./cards/link-preview.ts";
import { forwardHopsOfWire } from "./forward-hops.ts";
import type { ChangeTimes } from "./last-change.ts";

/** The message with which the official chat begins, on every device. */
export const greetingId = "official-w1";

/** The notice with which a group's chat begins, on every device. */
export const beginningId = "begun";

/** Stored by index, so the order stays. */
export const messageStatuses = ["sending", "sent", "delivered", "read"] as const;
export type MessageStatus = (typeof messageStatuses)[number];

/** Stored by index, so the order stays. */
export const mediaKinds = [
  "none",
  "image",
  "file",
  "voice",
  "location",
  "video",
  "pay",
  "sticker",
  "poll",
  "contact",
  "expression",
  "callSchedule",
  "callLog",
] as const;
export type MediaKind = (typeof mediaKinds)[number];

/** Messages of these kinds go by the timer of their chat, unless they have one of their own. Of all other kinds, some stay whatever that is. */
export const withChatTimer: ReadonlySet<MediaKind> = new Set(["none", "image", "voice"]);

/** As `timerSetAt`: it has come without a timer, and its writer's program doesn't say by which setting it goes. */
export const unsaid = -1;

/** What can be sent during a call, and is listed there. */
export const attachable: ReadonlySet<MediaKind> = new Set(["image", "video", "file", "voice"]);

/** What the sender doesn't want done with a message: bits of `perms`. */
export const noSave = 1;
export const noForward = 2;
export const noCopy = 4;

export function isSavable({ perms }: Pick<Message, "perms">): boolean {
  return (perms & noSave) === 0;
}

/** Whether its file may be saved, shared, copied or opened in another program. */
export function mayTakeOut(message: Pick<Message, "deleted" | "perms" | "viewOnce">): boolean {
  return isSavable(message) && !message.viewOnce && !message.deleted;
}

export function canForward({ perms }: Pick<Message, "perms">): boolean {
  return (perms & noForward) === 0;
}

export function canCopy({ perms }: Pick<Message, "perms">): boolean {
  return (perms & noCopy) === 0;
}

/** One message of a chat, or a notice of the application in it. All times are milliseconds since 1970. */
export interface Message {
  /** Unique in its conversation on this device. */
  id: string;
  mine: boolean;
  text: string;
  /** When it was placed in the chat on this device. */
  ts: number;
  viewOnce: boolean;
  status: MessageStatus;
  /** A view-once message has been opened. */
  viewed: boolean;
  /** Names the message on every device of both sides. */
  wireId?: string | undefined;
  senderId?: string | undefined;
  readReceiptSent: boolean;
  replyToText?: string | undefined;
  replyToWire?: string | undefined;
  forwardHops: number;
  /** Where a copy in a notebook came from. */
  filedFromLabel?: string | undefined;
  filedFromAccount?: string | undefined;
  filedFromChat?: string | undefined;
  refWire?: string | undefined;
  deleted: boolean;
  edited: boolean;
  /** By the names in `changeable`. */
  changedAt: ChangeTimes;
  reaction?: string | undefined;
  /** In a group: each member's reaction. */
  reactionsBy: Map<string, string>;
  readBy: Set<string>;
  deliveredBy: Set<string>;
  mediaKind: MediaKind;
  blobId?: string | undefined;
  contentType?: string | undefined;
  mediaName?: string | undefined;
  mediaSize?: number | undefined;
  mediaPath?: string | undefined;
  mediaKey?: string | undefined;
  mediaGone: boolean;
  /**
   * By the relay's clock; 0 for a message that stays. For an own one that hasn't left yet, how long it will last from then on, as a
   * negative number.
   */
  expiresAt: number;
  /**
   * The setting of its chat's timer by which it goes: when that was set, 0 where none was known, or `unsaid`. None for a message that has a timer
   * of its own or stays on purpose, whatever is set later.
   */
  timerSetAt?: number | undefined;
  system: boolean;
  perms: number;
  labels: string[];
  linkPreview?: LinkPreview | undefined;
  echoTag?: string | undefined;
  parentWire?: string | undefined;
  sentAt?: number | undefined;
  /** For this and the next two, 0 means that it happened at an unknown time. */
  deliveredAt?: number | undefined;
  readAt?: number | undefined;
  seenAt?: number | undefined;
  albumId?: string | undefined;
  albumIdx?: number | undefined;
  albumN?: number | undefined;
  /** The places in its album whose items were deleted, as bits. */
  albumGone?: number | undefined;
  /** Counts its changes; see `ChangeNotifier`. */
  rev: number;
}

export function newMessage(
  id: string,
  mine: boolean,
  text: string,
  ts: number,
  more: Partial<Message> = {},
): Message {
  return {
    id,
    mine,
    text,
    ts,
    viewOnce: false,
    status: "read",
    viewed: false,
    readReceiptSent: false,
    deleted: false,
    edited: false,
    changedAt: new Map(),
    reactionsBy: new Map(),
    readBy: new Set(),
    deliveredBy: new Set(),
    mediaKind: "none",
    mediaGone: false,
    expiresAt: 0,
    system: false,
    perms: 0,
    labels: [],
    rev: 0,
    ...more,
    forwardHops: Math.max(0, more.forwardHops ?? 0),
  };
}

/**
 * Wire ids can be guessed, so one names a message only together with its chat and its author: an account, or `byUser`.
 */
export const byUser = "";

/** What of a message can be changed from several devices. Each has a time of its own, so that the last change stays. */
export const changeable = {
  text: "text",
  reaction: "reaction",
  paid: "paid",
  reactionBy: (member: string) => `reaction:${member}`,
  /** By an account or a ballot token. */
  vote: (voter: string) => `vote:${voter}`,
};

/** Among the messages of one chat. In a chat of two, those of the other side don't name their sender. */
export function isBy({ mine, senderId }: Message, author: string): boolean {
  return mine ? author === byUser : author !== byUser && (senderId ?? author) === author;
}

/** Somebody else wrote it. A notebook has all its entries as the user's own, whoever they were filed from. */
export function isFromOthers({ filedFromAccount, mine }: Message): boolean {
  return !mine || filedFromAccount !== undefined;
}

/** A disappearing message has had its time. */
export function isOver({ expiresAt }: Message, now: number): boolean {
  return expiresAt > 0 && expiresAt <= now;
}

/** The time of a disappearing message begins, unless it has before. */
export function beginTime(message: Message, now: number): void {
  if (message.expiresAt < 0) message.expiresAt = now - message.expiresAt;
}

/** For an own message that the relay has taken, or that has come further. */
export function setStatus(message: Message, status: MessageStatus, now: number): void {
  beginTime(message, now);
  message.status = status;
}

/** How far an own message has come with those who got it, and when. */
export type Progress = Pick<Message, "status" | "deliveredAt" | "readAt">;

/** Gives whether it is news. */
export function comeFurther(progress: Progress, status: "delivered" | "read", at: number): boolean {
  if (messageStatuses.indexOf(status) <= messageStatuses.indexOf(progress.status)) return false;
  progress.status = status;
  progress.deliveredAt ??= at;
  if (status === "read") progress.readAt ??= at;
  return true;
}

/** True for the receipts of older versions, which recorded no time. */
export function isUnrecorded(time: number): boolean {
  return time === 0;
}

export function statusOfIndex(index: number): MessageStatus {
  return messageStatuses[clamp(index, messageStatuses.length)] as MessageStatus;
}

export function mediaKindOfIndex(index: number): MediaKind {
  return mediaKinds[clamp(index, mediaKinds.length)] as MediaKind;
}

function clamp(index: number, length: number): number {
  return Math.min(Math.max(0, index), length - 1);
}

export type Json = Record<string, unknown>;

/** What the author of a received body doesn't want done with it. */
export function permsFromWire({ sv, fw, cp }: Json): number {
  return (sv === false ? noSave : 0) | (fw === false ? noForward : 0) | (cp === false ? noCopy : 0);
}

/** The form in which backups, exports and the account's own devices get a message. */
export function messageToJson(message: Message): Json {
  const json: Json = {
    id: message.id,
    text: message.text,
    mine: message.mine,
    t: message.ts,
    sts: message.sentAt,
    dts: message.deliveredAt ?? null,
    rts: message.readAt ?? null,
    sns: message.seenAt ?? null,
    ab: message.albumId,
    ai: message.albumIdx,
    an: message.albumN,
    ag: message.albumGone,
    vo: message.viewOnce,
    vd: message.viewed,
    st: messageStatuses.indexOf(message.status),
    w: message.wireId,
    sid: message.senderId,
    rr: message.readReceiptSent,
    rt: message.replyToText,
    rw: message.replyToWire,
    fwd: message.forwardHops > 0 || undefined,
    fwdn: message.forwardHops || undefined,
    ffl: message.filedFromLabel,
    ffa: message.filedFromAccount,
    ffc: message.filedFromChat,
    rfw: message.refWire,
    del: message.deleted,
    ed: message.edited,
    ch: changeTimesToJson(message),
    rx: message.reaction,
    rb: message.reactionsBy.size > 0 ? Object.fromEntries(message.reactionsBy) : undefined,
    dlb: message.deliveredBy.size > 0 ? [...message.deliveredBy] : undefined,
    mk: mediaKinds.indexOf(message.mediaKind),
    bid: message.blobId,
    ct: message.contentType,
    mn: message.mediaName,
    sz: message.mediaSize,
    mkey: message.mediaKey,
    // Whoever reads this can't send it, so its time counts from its writing.
    exp: (message.expiresAt < 0 ? message.ts - message.expiresAt : message.expiresAt) || undefined,
    tts: message.timerSetAt,
    sys: message.system || undefined,
    pm: message.perms || undefined,
    en: message.echoTag,
    ep: message.parentWire,
  };
  return Object.fromEntries(Object.entries(json).filter(([, value]) => value !== undefined));
}

/** When what was changed. The times of votes aren't kept: they would tell in which order anonymous ballots were cast. */
function changeTimesToJson({ changedAt }: Message): Json | undefined {
  const told = [...changedAt].filter(([name]) => !name.startsWith(changeable.vote("")));
  return told.length > 0 ? Object.fromEntries(told) : undefined;
}

/** Reads that form back, also as older versions wrote it. Fails on a value of the wrong type. */
export function messageFromJson(json: Json): Message {
  const text = (key: string): string | undefined => {
    const value = json[key] ?? undefined;
    if (value !== undefined && typeof value !== "string") throw new TypeError(`"${key}" is no text`);
    return value;
  };
  const integer = (key: string): number | undefined => {
    const value = json[key] ?? undefined;
    if (value !== undefined && typeof value !== "number") throw new TypeError(`"${key}" is no number`);
    return value === undefined ? undefined : Math.trunc(value);
  };
  const time = (key: string): number | undefined => {
    const value = integer(key);
    if (value !== undefined && Math.abs(value) > 8_640_000_000_000_000)
      throw new TypeError(`"${key}" is no time`);
    return value;
  };
  const id = text("id");
  if (id === undefined) throw new TypeError("a message needs an id");
  const mine = json.mine === true;
  const system = json.sys === true;
  const status = statusOfIndex(integer("st") ?? 3);
  const ts = time("t") ?? 0;
  const read = status === "read";
  // Records from before these keys existed count as delivered, read or seen, at an unknown time.
  const receipt = (key: string, happened: boolean) => (key in json ? time(key) : happened ? 0 : undefined);
  return newMessage(id, mine, text("text") ?? "", ts, {
    sentAt: time("sts") ?? ts,
    deliveredAt: receipt("dts", mine && (read || status === "delivered")),
    readAt: receipt("rts", mine && read),
    seenAt: receipt("sns", !mine && !system),
    albumId: typeof json.ab === "string" ? json.ab : undefined,
    albumIdx: integer("ai"),
    albumN: integer("an"),
    albumGone: integer("ag"),
    viewOnce: json.vo === true,
    viewed: json.vd === true,
    status,
    wireId: text("w"),
    senderId: text("sid"),
    readReceiptSent: json.rr === true,
    replyToText: text("rt"),
    replyToWire: text("rw"),
    forwardHops: forwardHopsOfWire(json),
    filedFromLabel: text("ffl"),
    filedFromAccount: text("ffa"),
    filedFromChat: text("ffc"),
    refWire: text("rfw"),
    deleted: json.del === true,
    edited: json.ed === true,
    changedAt: asMap(json.ch, asInteger),
    reaction: text("rx"),
    reactionsBy: asMap(json.rb, asText),
    deliveredBy: new Set(asTexts(json.dlb)),
    mediaKind: mediaKindOfIndex(integer("mk") ?? 0),
    blobId: text("bid"),
    contentType: text("ct"),
    mediaName: text("mn"),
    mediaSize: integer("sz"),
    mediaKey: text("mkey"),
    expiresAt: integer("exp") ?? 0,
    timerSetAt: integer("tts"),
    system,
    perms: integer("pm") ?? 0,
    echoTag: text("en"),
    parentWire: text("ep"),
  });
}

export function isAlbumItem({ albumId, albumIdx = -1, albumN = 0, viewOnce, mediaKind }: Message): boolean {
  const placed = albumId !== undefined && albumN > 1 && albumIdx >= 0 && albumIdx < albumN;
  return placed && !viewOnce && (mediaKind === "image" || mediaKind === "video");
}

/** In a group each member has one reaction to a message, or none. */
export function putReaction(
  reactions: Map<string, string>,
  member: string,
  reaction: string | undefined,
): void {
  if (reaction) reactions.set(member, reaction);
  else reactions.delete(member);
}
