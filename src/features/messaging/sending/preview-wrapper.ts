import { asText, readJsonObject } from "#core/json.ts";

const opening = '{"v":2';

/** An envelope with a sealed preview beside it, for the program that shows notifications. */
export function wrapPv(envelope: string, preview: string): string {
  return JSON.stringify({ v: 2, r: envelope, pv: preview });
}

/** Gives whatever isn't wrapped as it is. */
export function unwrapPv(text: string): string {
  return readWrapped(text)?.envelope ?? text;
}

/** Nothing for an envelope that comes alone. */
export function readWrapped(text: string): { envelope: string; preview: string | undefined } | undefined {
  if (!text.startsWith(opening)) return undefined;
  const { v, r, pv } = readJsonObject(text) ?? {};
  return v === 2 && typeof r === "string" ? { envelope: r, preview: asText(pv) } : undefined;
}
