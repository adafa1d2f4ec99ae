import * as v from "valibot";
import { linkPreviewFromJson } from "#records/cards/link-preview.ts";

/** A field that may be missing. One that doesn't fit counts as missing, and the rest of the body stands. */
export function maybe<Schema extends v.GenericSchema>(schema: Schema) {
  return v.fallback(v.optional(schema), undefined);
}

/** Only `true` switches something on. */
export const flag = v.fallback(v.boolean(), false);

/** A text that is of no use when it is cut, such as a name or a key. */
export function upTo(length: number) {
  return v.pipe(v.string(), v.maxLength(length));
}

/** A text for reading, of which the beginning will do. It isn't cut inside a character. */
export function cutTo(length: number) {
  return v.pipe(
    v.string(),
    v.transform((text) =>
      text.length > length ? text.slice(0, length).replace(/[\ud800-\udbff]$/, "") : text,
    ),
  );
}

/** A list of at most `most` items. Its length is looked at first, since each item costs time. */
export function listOf<Item extends v.GenericSchema>(item: Item, most: number) {
  return v.pipe(
    v.custom<v.InferInput<Item>[]>((list) => Array.isArray(list) && list.length <= most),
    v.array(item),
  );
}

/** Names a message on all devices. */
export const wireId = v.pipe(upTo(256), v.nonEmpty());

const hundredYears = 100 * 365 * 86_400;

/** Of a timer; 0 for none. */
export const seconds = v.fallback(
  v.pipe(v.number(), v.minValue(0), v.toMaxValue(hundredYears), v.transform(Math.trunc)),
  0,
);

/** Milliseconds. Any date, and room for later ones. */
export const time = v.pipe(v.number(), v.minValue(0), v.maxValue(2 ** 52), v.transform(Math.trunc));

const degrees = v.pipe(v.number(), v.finite());

/** The fields of a place on the earth. */
export const position = { lat: degrees, lon: degrees };

export const linkCard = v.pipe(v.unknown(), v.transform(linkPreviewFromJson));
