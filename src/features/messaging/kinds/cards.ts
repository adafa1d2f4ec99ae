/*
 * Defines the kinds of message whose stored text holds the fields of a card, and the log entry of
 * a call. `read` checks what came over the wire and turns it into that text, and `write` makes the
 * wire fields out of it again through `cardBody`. A schema that fails means no card, while a field
 * with a fallback only loses its own value. `words` picks the parts of a stored card that a search
 * can find, and the kinds without an entry there are mute.
 */
import * as v from "valibot";
import { asText, readJsonObject } from "#core/json.ts";
import {
  type CallSchedule,
  decodeScheduleCard,
  encodeScheduleCard,
  scheduleFromWire,
  scheduleToWire,
} from "#records/calls/call-schedule.ts";
import { decodeContactCard, encodeContactCard, isValidAccountId } from "#records/cards/contact-card.ts";
import { liveLocText, liveUntilOf, locText, positionOf } from "#records/cards/location.ts";
import { decodePayRequest, longestUpiId } from "#records/cards/pay-request.ts";
import { decodePoll, encodePoll, longestPollText, mostPollOptions, wordsOf } from "#records/cards/poll.ts";
import { decodeMmRef, encodeMmRef, type MmRef, mmWire, readMmRef } from "#records/media/mm-ref.ts";
import type { Json, MediaKind, Message } from "#records/message.ts";
import { msgWire, ttlWire } from "../sending/wire-body.ts";
import type { MessageKind } from "./kind.ts";
import { cutTo, flag, position, upTo } from "./wire-fields.ts";

/** What a card says to those who read it, out of the fields that are stored. */
const words: Partial<Record<MediaKind, (message: Message) => readonly (string | undefined)[]>> = {
  // A card that can't be decoded gives undefined here, which `cardSays` passes over.
  contact: ({ text }) => [decodeContactCard(text)?.label],
  pay({ text }) {
    const { amount, note, vpa } = decodePayRequest(text);
    return [amount, note, vpa];
  },
  poll({ text }) {
    const { name, options, question } = decodePoll(text);
    return [name, question, ...options];
  },
  callSchedule(message) {
    const { agenda, name } = decodeScheduleCard(message) ?? {};
    return [name, agenda];
  },
};

/** Cards whose text nobody reads. */
export function isMute(kind: MediaKind): boolean {
  // Goes by the missing entry alone, so a new kind is mute until it gets one in `words`.
  return words[kind] === undefined;
}

/**
 * Looks in each part by itself and ignores case. In a poll "Lunch?" with the option "Pizza",
 * "pizz" is found, but "lunch? pizza" isn't, as it spans two parts. A kind without words is never
 * found.
 */
export function cardSays(message: Message, text: string): boolean {
  const found = words[message.mediaKind]?.(message) ?? [];
  return found.some((part) => part?.toLowerCase().includes(text.toLowerCase()));
}

/** What the kinds have in common whose text holds the fields of a card. */
const card = {
  text: "data",
  thumb: () => undefined,
  reportedAs: "other",
  provable: false,
} satisfies Partial<MessageKind>;

/** `content` gives the card's own key and its fields, or nothing when the stored text makes no card. */
function cardBody(content: (message: Message, now: number) => Json | undefined): MessageKind["write"] {
  // Without fields the result is undefined, and no body is made at all. The card's fields are
  // spread last, so they would win over a common field of the same name.
  return (message, { now, sender, ttl }) => {
    const fields = content(message, now);
    return fields && { mid: message.wireId, ...sender, ...ttlWire(ttl), ...msgWire(message), ...fields };
  };
}

/** Any date, and room for later ones. What lies beyond couldn't be shown as a time. */
const liveEnd = v.pipe(v.number(), v.toMaxValue(2 ** 52), v.transform(Math.trunc));

export const location: MessageKind = {
  ...card,
  read: {
    key: "loc",
    schema: v.pipe(
      // In a copy from another device of the user, "until" takes the place of "live".
      v.object({
        loc: v.object({ ...position, live: v.fallback(liveEnd, 0), until: v.fallback(liveEnd, 0) }),
      }),
      v.transform(({ loc }) => {
        // A missing or unusable date has become 0 by now, so "until" counts only when "live" gives
        // nothing. With 0 and 5000 the share is live until 5000; with 0 and 0 it is a plain
        // position.
        const end = loc.live || loc.until;
        return { text: end > 0 ? liveLocText(end, loc) : locText(loc) };
      }),
    ),
    notice: (_, lang) => lang.tx("Location"),
  },
  write: cardBody(({ text }, now) => {
    const at = positionOf(text);
    // 0 stands for a plain position, which has no end. A share until 5000 still leaves at 4999,
    // but no longer at 5000.
    const until = liveUntilOf(text);
    // Once a live share is over, not even its last position may leave.
    if (!at || (until > 0 && until <= now)) return undefined;
    // The 0 of a plain position is sent as undefined, and `read` makes a 0 of that again.
    return { loc: { ...at, live: until || undefined } };
  }),
  preview: () => "📍 Location",
  quote: () => "Location",
  transcript: ({ text }) => `[location · ${text}]`,
  copy: "text",
};

/**
 * For senders that give a number where a text is expected: 250 becomes "250". Infinity is refused.
 */
const numberAsText = v.pipe(v.number(), v.finite(), v.transform(String));

/**
 * Taken only in a chat of two. Without a usable payee or amount there is no card, while an
 * unusable note becomes empty. The amount 250 without a note is stored with `am` "250", `note` ""
 * and `paid` false: a request starts unpaid, whatever its sender claims.
 */
export const pay: MessageKind = {
  ...card,
  read: {
    key: "pay",
    only: "pair",
    schema: v.pipe(
      v.object({
        pay: v.object({
          vpa: v.pipe(upTo(longestUpiId), v.nonEmpty()),
          am: v.union([upTo(64), numberAsText]),
          note: v.fallback(v.union([cutTo(1024), numberAsText]), ""),
        }),
      }),
      v.transform(({ pay }) => ({ text: JSON.stringify({ ...pay, paid: false }) })),
    ),
    notice: (_, lang) => lang.tx("Payment request"),
  },
  write: cardBody(({ text }) => {
    // Names the three fields one by one, so that `paid`, which is kept in the same text, stays on
    // this device.
    const request = readJsonObject(text);
    return request && { pay: { vpa: request.vpa, am: request.am, note: request.note } };
  }),
  preview: () => "₹ Payment request",
  quote: () => "Payment request",
  transcript: () => "[payment request]",
  copy: "text",
};

/**
 * The account is trimmed and put in lower case before it is checked, so other spellings of a valid
 * one pass and are stored alike. A bad account refuses the card, a bad label only empties it.
 */
export const contact: MessageKind = {
  ...card,
  read: {
    key: "cshare",
    schema: v.pipe(
      v.object({
        cshare: v.object({
          acc: v.pipe(v.string(), v.trim(), v.toLowerCase(), v.check(isValidAccountId)),
          label: v.fallback(cutTo(256), ""),
        }),
      }),
      v.transform(({ cshare: { acc, label } }) => ({ text: encodeContactCard({ account: acc, label }) })),
    ),
    notice: (_, lang) => lang.tx("👤 Contact"),
  },
  write: cardBody(({ text }) => {
    const shared = decodeContactCard(text);
    return shared && { cshare: { acc: shared.account, label: shared.label } };
  }),
  preview: () => "👤 Contact",
  quote: () => "Contact",
  transcript: () => "[contact card]",
  copy: "text",
};

const pollText = cutTo(longestPollText);

/**
 * The list is cut before its entries are looked at, so surplus options are dropped instead of
 * spoiling the poll, and a huge list costs little. The minimum of two is counted after the cut.
 */
const pollOptions = v.pipe(
  v.custom<unknown[]>(Array.isArray),
  v.transform((options) => options.slice(0, mostPollOptions).map(wordsOf)),
  v.array(pollText),
  v.minLength(2),
);

export const poll: MessageKind = {
  ...card,
  read: {
    key: "poll",
    only: "group",
    schema: v.pipe(
      v.object({ poll: v.object({ q: pollText, o: pollOptions, a: flag, n: v.fallback(pollText, "") }) }),
      // A poll never disappears, and whatever votes it brings along aren't taken.
      v.transform(({ poll: { q, o, a, n } }) => ({
        text: encodePoll({ question: q, options: o, anonymous: a, name: n, votes: new Map() }),
        ttl: 0,
      })),
    ),
    notice: (_, lang) => lang.tx("📊 Poll"),
  },
  write: cardBody(({ text }) => {
    const { anonymous, name, options, question } = decodePoll(text);
    // The schema above refuses a poll with fewer than two options, so sending one would be
    // pointless.
    if (options.length < 2) return undefined;
    // Votes are left out here, as `read` wouldn't take them. False and an empty name are sent as
    // undefined.
    return { poll: { q: question, o: options, a: anonymous || undefined, n: name || undefined } };
  }),
  preview: () => "📊 Poll",
  quote: () => "Poll",
  transcript: () => "[poll]",
  copy: "never",
};

/**
 * `readMmRef` gives undefined for what it can't read, and the check after it turns that into a
 * refusal. It must stay ahead of the encoding, which needs a reference. `text` has to follow the
 * spread of `card`, whose value it replaces.
 */
export const expression: MessageKind = {
  ...card,
  read: {
    key: "mm",
    schema: v.pipe(
      v.object({ mm: v.unknown() }),
      v.transform(({ mm }) => readMmRef(mm)),
      v.custom<MmRef>((ref) => ref !== undefined),
      v.transform((ref) => ({ text: encodeMmRef(ref) })),
    ),
    notice: (_, lang) => lang.tx("🎭 Reaction"),
  },
  write: cardBody(({ text }) => {
    const ref = decodeMmRef(text);
    return ref && { mm: mmWire(ref) };
  }),
  text: "label",
  preview: () => "🎭 Reaction",
  quote: () => "Reaction",
  transcript: () => "[reaction]",
  copy: "text",
};

/**
 * Refuses an unreadable schedule in the same way as `expression`: the check stands between
 * decoding and encoding.
 */
export const callSchedule: MessageKind = {
  ...card,
  read: {
    key: "scall",
    schema: v.pipe(
      v.object({ scall: v.unknown() }),
      v.transform(({ scall }) => scheduleFromWire(scall, 0)),
      v.custom<CallSchedule>((schedule) => schedule !== undefined),
      v.transform((schedule) => ({ text: encodeScheduleCard(schedule) })),
    ),
    notice: (_, lang) => lang.tx("VidovAr"),
  },
  write: cardBody((message) => {
    // Takes the whole message, not only its text as most of the other cards do.
    const schedule = decodeScheduleCard(message);
    return schedule && { scall: scheduleToWire(schedule) };
  }),
  preview: () => "📅 VidovAr",
  quote: () => "VidovAr",
  // The title is read straight from the stored JSON. Without one the brackets hold just the name
  // of the kind and the dot.
  transcript: ({ text }) => `[VidovAr · ${asText(readJsonObject(text)?.n)?.trim() ?? ""}]`,
  copy: "never",
};

/**
 * Has no form on the wire: with neither `read` nor `write`, it can't arrive as a message or be
 * sent as one.
 */
export const callLog: MessageKind = {
  ...card,
  read: undefined,
  write: undefined,
  preview: callName,
  quote: () => "Call",
  transcript: (message) => `[${callName(message)}]`,
  copy: "never",
};

/**
 * Searches the raw text instead of parsing it, which relies on JSON without spaces, as
 * `JSON.stringify` writes it by default. Anything else counts as a voice call. It has to stay a
 * function declaration, since `callLog` above uses it while the module loads.
 */
function callName({ text }: Message): string {
  return text.includes('"video":true') ? "🎥 Video call" : "📞 Voice call";
}
