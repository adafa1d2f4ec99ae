/*
 * Turns a message and its state into rows of label and value, and those rows into plain text.
 * `mediaInfoRows` collects candidate lines from small helpers, where a line that doesn't apply is
 * false, and then translates the labels and flattens the values in one last pass. The text relies
 * on that pass, since it puts one row on each line. Separately, `mediaInfoShareScope` decides
 * whether the media may go along, and `shareNote` puts the same decision into words, so the two
 * can't disagree.
 */
import type { AppState } from "#core/hall.ts";
import { type Conversation, isFocus } from "#records/conversation.ts";
import { membersExcept } from "#records/group.ts";
import {
  canCopy,
  canForward,
  isSavable,
  type MediaKind,
  type Message,
  type MessageStatus,
} from "#records/message.ts";
import type { Lang } from "#ui/language/lang.ts";
import { clockTime, months } from "#ui/language/time-labels.ts";
import { shortName } from "../saving/outside-names.ts";
import { fmtBytes } from "../size-text.ts";

/** Label and value are in the user's language already, since they are also copied and shared. */
export type InfoRow = readonly [label: string, value: string];

/** A row whose label is still in English, or none. */
type Line = InfoRow | false | undefined;

const kindLabels: Partial<Record<MediaKind, string>> = {
  image: "Photo",
  video: "Video",
  voice: "Voice note",
  file: "Document",
  sticker: "Sticker",
};

const statusLabels: Record<MessageStatus, string> = {
  sending: "Sending",
  sent: "Sent",
  delivered: "Delivered",
  read: "Read",
};

/** `sealedSize` is the length of its file on the disk, where that is known. */
export function mediaInfoRows(
  app: AppState,
  message: Message,
  chat?: Conversation,
  sealedSize = 0,
): InfoRow[] {
  const { lang } = app.program;
  const { expiresAt, forwardHops, mediaName, mediaSize = 0, mine, ts, viewed, viewOnce } = message;
  const kind: Line = ["Kind", lang.tx(mediaKindLabel(message))];
  const when: Line = [mine ? "Sent" : "Received", infoStamp(ts, lang)];
  // Worked out beforehand because an empty text means that the row is dropped.
  const pins = pinsOf(app, message, chat);
  // A view-once item gets these three rows and no others: its name, size, sender and chat stay
  // out, even for the one who sent it.
  const lines: Line[] = viewOnce
    ? [kind, when, ["View once", lang.tx(viewed ? "Opened" : "Not opened yet")]]
    : [
        ["Name", oneLine(mediaName) || lang.tx("No name")],
        kind,
        ["Type", mediaTypeLabel(message, lang)],
        mediaSize > 0 && ["Size", fmtBytes(mediaSize)],
        ["Stored", storedLabel(app, message, sealedSize)],
        when,
        ...whoLines(app, message, chat),
        mine && ["Status", statusLabel(app, message, chat)],
        forwardHops > 0 && ["Forwarded", lang.tx(forwardHops < 5 ? "Yes" : "Many times")],
        expiresAt > 0 && ["Disappears", infoStamp(app.connection.fromShared(expiresAt), lang)],
        pins !== "" && ["Pinned", pins],
        ["Sender allows", allowedLabel(message, lang)],
      ];
  // Helpers return English labels but finished values, so only the label is translated here. Each
  // value goes through `oneLine`, contact names included, so a new row needs no cleaning of its
  // own.
  return lines.flatMap((line) => (line ? [[lang.tx(line[0]), oneLine(line[1])]] : []));
}

export function mediaInfoText(rows: readonly InfoRow[], lang: Lang): string {
  return [lang.tx("Media info"), ...rows.map(([label, value]) => `${label}: ${value}`)].join("\n");
}

/** Whether the media itself goes along when its info is forwarded, and when that is shared. */
export function mediaInfoShareScope(app: AppState, message: Message): { forward: boolean; share: boolean } {
  // Both answers need the file on this device and are false for a view-once item, whatever its
  // permissions say.
  const isHere = !message.viewOnce && app.media.files.isLocal(message);
  return { forward: isHere && canForward(message), share: isHere && isSavable(message) };
}

/** Says why only the info is passed on. */
export function shareNote(app: AppState, message: Message): string | undefined {
  // The order of the checks matters. After the first three, the item is known to be here, not
  // view-once and not savable, so only the sender's permissions are left to explain. Undefined
  // means that both the media and its info may go. The notes are returned in English.
  const { forward, share } = mediaInfoShareScope(app, message);
  if (share)
    return forward ? undefined : "The sender does not allow forwarding; Forward sends only the info.";
  if (message.viewOnce) return "A view-once item stays here; only its info can be shared.";
  if (!app.media.files.isLocal(message)) return "The media is not on this device yet; only its info goes.";
  return forward
    ? "The sender does not allow saving or sharing; Share sends only the info."
    : "The sender does not allow sharing this media; only its info goes.";
}

export function mediaKindLabel({ mediaKind }: Message): string {
  // The table is partial, so a kind without a label of its own is called "Media".
  return kindLabels[mediaKind] ?? "Media";
}

function mediaTypeLabel({ contentType, mediaName }: Message, lang: Lang): string {
  const name = oneLine(mediaName);
  const dot = name.lastIndexOf(".");
  // The dot must have something on both sides: ".env" and "notes." have no extension, while
  // "a.b.PNG" gives ".png file".
  const hasExtension = dot > 0 && dot < name.length - 1;
  const guess = hasExtension ? lang.tx("{0} file", name.slice(dot).toLowerCase()) : lang.tx("Unknown");
  // A stated content type wins over the guess from the name.
  return oneLine(contentType) || guess;
}

/** "9 Mar 2026, 4:05 PM" */
function infoStamp(time: number, lang: Lang): string {
  // Day, month and year are those of the device's own time zone.
  const date = new Date(time);
  const month = lang.tx(months[date.getMonth()] ?? "");
  return `${date.getDate()} ${month} ${date.getFullYear()}, ${clockTime(time, lang)}`;
}

/** "0:07", "1:02:05" */
export function infoDuration(ms: number): string {
  // Rounding comes first, so that a carry reaches the minutes: 59,600 ms is 60 s and gives "1:00".
  // 3,725,400 ms is 3,725 s, which splits into 1 hour, 2 minutes and 5 seconds.
  const seconds = Math.round(ms / 1000);
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor(seconds / 60) % 60;
  const parts = hours > 0 ? [hours, minutes, seconds % 60] : [minutes, seconds % 60];
  // The leading part stays as it is and the later ones get two digits, hence "1:02:05" but "0:07".
  return parts.map((part, place) => String(part).padStart(place === 0 ? 1 : 2, "0")).join(":");
}

function storedLabel({ media, program: { lang } }: AppState, message: Message, sealedSize: number): string {
  // A local file is looked for first, so `mediaGone` counts only while there is none. A
  // `sealedSize` of 0 stands for a size not known yet, and the row then leaves it out.
  if (media.files.isLocal(message))
    return sealedSize > 0
      ? lang.tx("On this device · {0} encrypted", fmtBytes(sealedSize))
      : lang.tx("On this device, encrypted");
  if (message.mediaGone) return lang.tx("Unavailable — it could not be downloaded");
  return lang.tx(
    media.link.mediaHeldOnData(message) ? "Not downloaded — waiting for Wi-Fi" : "Not downloaded yet",
  );
}

function whoLines({ contacts, program }: AppState, message: Message, chat?: Conversation): Line[] {
  const { filedFromLabel, mine } = message;
  const you = program.lang.tx("You");
  // With no chat to name, only the user's own message can say who wrote it.
  if (!chat) return [mine && ["From", you]];
  const name = contacts.contactDisplay(chat.contact);
  const writer = contacts.writerOf(chat, message);
  // Here there is no receiver, so "To" is left out, and the writer is named only if the message
  // was filed from somewhere.
  if (isFocus(chat.contact)) return [Boolean(filedFromLabel) && ["Filed from", writer], ["In", name]];
  return [["From", writer], chat.group ? ["In", name] : ["To", mine ? name : you]];
}

/** Who has left the group since isn't counted among its readers either. */
function statusLabel(
  { program: { lang }, relayAccountId }: AppState,
  { readBy, status }: Message,
  chat: Conversation | undefined,
): string {
  const label = lang.tx(statusLabels[status]);
  // Empty outside a group, which makes the plain status label the result below.
  const others = chat?.group ? membersExcept(chat.group, relayAccountId) : [];
  // Counts from the members rather than from `readBy`. With five others of whom two have read it,
  // the row ends in "read by 2 of 5".
  const readers = others.filter((member) => readBy.has(member));
  return others.length > 0
    ? lang.tx("{0} · read by {1} of {2}", label, readers.length, others.length)
    : label;
}

function pinsOf({ messagePins, program }: AppState, message: Message, chat?: Conversation): string {
  const byUser = chat && messagePins.isPinned(chat, message);
  // A message without a `wireId` can't be among the group's pins, so it isn't looked up.
  const forAll = message.wireId !== undefined && chat?.group?.pins.includes(message.wireId);
  return joined([byUser && "by you", forAll && "for everyone"], program.lang);
}

function allowedLabel(message: Message, lang: Lang): string {
  const denied = joined(
    [
      !isSavable(message) && "no saving or sharing",
      !canForward(message) && "no forwarding",
      !canCopy(message) && "no copying",
    ],
    lang,
  );
  // The capital is set after translating and joining, so only the first part gets one: "No
  // forwarding · no copying". Nothing denied leaves an empty text, which becomes "Everything".
  return denied ? denied.charAt(0).toUpperCase() + denied.slice(1) : lang.tx("Everything");
}

function joined(parts: (string | false | undefined)[], lang: Lang): string {
  // Parts that are false, undefined or empty vanish together with their separator.
  return parts.flatMap((part) => (part ? lang.tx(part) : [])).join(" · ");
}

/** What others wrote must not pass for further rows of the copied text, nor turn the writing round. */
function oneLine(text = ""): string {
  // Each control character, line or paragraph separator and direction mark becomes a space, so
  // "a.JPG", a line break and "From: Boss" end up on one line. The text is trimmed before it is
  // shortened.
  return shortName(text.replace(/[\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}]/gu, " ").trim(), 255);
}
