import * as v from "valibot";
import { linkPreviewFromJson } from "#records/link-preview.ts";

/** A field that may be missing. One that doesn't fit counts as missing, and the rest of the body stands. */
export function maybe<Schema extends v.GenericSchema>(schema: Schema) {
  return v.fallback(v.optional(schema), undefined);
}

/** Only `true` switches something on. */
export const flag = v.fallback(v.boolean(), false);

/** Names a message on all devices. */
export const wireId = v.pipe(v.string(), v.nonEmpty());

/** Of a timer; 0 for none. */
export const seconds = v.fallback(v.pipe(v.number(), v.minValue(0), v.transform(Math.trunc)), 0);

export const linkCard = v.pipe(v.unknown(), v.transform(linkPreviewFromJson));
