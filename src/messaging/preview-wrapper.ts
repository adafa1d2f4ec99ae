import { readJsonObject } from "../crypto/encoding.ts";

const opening = '{"v":2';

/** An envelope with a sealed preview beside it, for the program that shows notifications. */
export function wrapPv(envelope: string, preview: string): string {
  return JSON.stringify({ v: 2, r: envelope, pv: preview });
}

/** Gives whatever isn't wrapped as it is. */
export function unwrapPv(text: string): string {
  if (!text.startsWith(opening)) return text;
  const { v, r } = readJsonObject(text) ?? {};
  return v === 2 && typeof r === "string" ? r : text;
}
