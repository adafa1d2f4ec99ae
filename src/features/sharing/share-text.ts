/*
 * Gives the plain text under which a message can leave the app, by a table with one function for
 * each kind that has such a text. The bodies are parsed anew here and may be malformed, so a
 * function checks the types it needs and gives undefined otherwise.
 */
import type { Build } from "#build";
import { asText, readJsonObject } from "#core/json.ts";
import { decodeContactCard } from "#records/cards/contact-card.ts";
import { mapsAddress, positionOf } from "#records/cards/location.ts";
import type { MediaKind, Message } from "#records/message.ts";

/**
 * A kind without an entry, such as an image, gives undefined through the optional call below.
 */
const forms: Partial<Record<MediaKind, (body: string, build: Build) => string | undefined>> = {
  none: (text) => (text.trim() ? text : undefined),
  location(body, build) {
    const at = positionOf(body);
    return at && mapsAddress(at, build);
  },
  pay(body) {
    const { am, note } = readJsonObject(body) ?? {};
    // An object must not reach the template: `{"toString":1}` would make it throw.
    if (typeof am !== "string" && typeof am !== "number") return undefined;
    // A missing or blank note is filtered out, so no separator is left dangling at the end.
    return ["Payment request", `₹${am}`, asText(note)?.trim()].filter(Boolean).join(" · ");
  },
  poll(body) {
    // A poll without `o` is shared as its question alone. Null isn't replaced by the default, and
    // fails the array check.
    const { q, o = [] } = readJsonObject(body) ?? {};
    if (typeof q !== "string" || !Array.isArray(o)) return undefined;
    return [q, ...o.map((option) => `• ${asText(option) ?? ""}`)].join("\n");
  },
  contact(body) {
    const label = decodeContactCard(body)?.label.trim();
    return label ? `${label} on Velmura` : undefined;
  },
};

/** What a text or a card reads as outside Velmura. Nothing for media, nor for a card that is malformed. */
export function shareTextOf({ mediaKind, text }: Message, build: Build): string | undefined {
  return forms[mediaKind]?.(text, build);
}
