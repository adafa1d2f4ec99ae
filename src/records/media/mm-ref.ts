import { asObject, readJsonObject } from "#core/json.ts";

/**
 * All that a reaction says of itself. It travels without a picture: each device draws it from its own packs, and into it
 * the face of one of the pack's characters, or with "self" that of whoever sent it.
 */
export interface MmRef {
  readonly packId: string;
  readonly templateId: string;
  readonly identity: string;
}

export const selfIdentity = "self";

/** What "mm" holds in a body. */
export interface MmWire {
  p: string;
  t: string;
  i: string;
}

const idPattern = /^[a-z0-9_]{1,40}$/;

/** Nothing for whatever isn't a reference. */
export function readMmRef(value: unknown): MmRef | undefined {
  const { p, t, i } = asObject(value) ?? {};
  return isId(p) && isId(t) && isId(i) ? { packId: p, templateId: t, identity: i } : undefined;
}

export function mmWire({ packId, templateId, identity }: MmRef): MmWire {
  return { p: packId, t: templateId, i: identity };
}

/** The text of a message that holds a reaction. */
export function encodeMmRef(ref: MmRef): string {
  return JSON.stringify(mmWire(ref));
}

export function decodeMmRef(text: string): MmRef | undefined {
  return readMmRef(readJsonObject(text));
}

function isId(value: unknown): value is string {
  return typeof value === "string" && idPattern.test(value);
}
