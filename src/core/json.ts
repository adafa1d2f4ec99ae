import { orNone } from "./or-none.ts";

/** A whole number in decimal digits; nothing for any other text. */
export function readInteger(text: string | undefined): number | undefined {
  if (text === undefined || !/^-?\d+$/.test(text)) return undefined;
  const number = Number(text);
  return Number.isSafeInteger(number) ? number : undefined;
}

const isoTime = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(?:(Z)|([+-]\d\d):?(\d\d))?$/;

/** A time as relays write it, which means UTC unless it says otherwise; nothing for whatever isn't one. */
export function readTime(value: unknown): number | undefined {
  const parts = typeof value === "string" ? isoTime.exec(value) : undefined;
  if (!parts) return undefined;
  const [, day, time, , hours, minutes] = parts;
  const at = Date.parse(`${day}T${time}${hours ? `${hours}:${minutes}` : "Z"}`);
  return Number.isNaN(at) ? undefined : at;
}

/** Nothing when the text isn't JSON, or another value than an object. */
export function readJsonObject(text: string): Record<string, unknown> | undefined {
  return asObject(readJson(text));
}

/** Nothing when the text isn't JSON, or another value than a list. */
export function readJsonList(text: string): unknown[] | undefined {
  const value = readJson(text);
  return Array.isArray(value) ? value : undefined;
}

function readJson(text: string): unknown {
  return orNone(() => JSON.parse(text));
}

export function asObject(value: unknown): Record<string, unknown> | undefined {
  const isObject = typeof value === "object" && value !== null && !Array.isArray(value);
  return isObject ? (value as Record<string, unknown>) : undefined;
}

export function asText(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/** The items of a list, each as a text. */
export function asTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.map(String) : [];
}

/** Reads an object into a map. Entries for which `read` gives nothing are left out. */
export function asMap<Value>(
  value: unknown,
  read: (value: unknown) => Value | undefined,
): Map<string, Value> {
  const entries = Object.entries(asObject(value) ?? {}).map(([id, one]) => [id, read(one)] as const);
  return new Map(entries.filter((entry): entry is readonly [string, Value] => entry[1] !== undefined));
}

/** A number without its fraction. */
export function asInteger(value: unknown): number | undefined {
  return typeof value === "number" ? Math.trunc(value) : undefined;
}

/** The objects in a list; whatever else there is doesn't count. */
export function asObjects(value: unknown): Record<string, unknown>[] {
  return (Array.isArray(value) ? value : []).map(asObject).filter((item) => item !== undefined);
}
