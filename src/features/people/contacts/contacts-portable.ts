import { asObjects, asText, readJsonObject } from "#core/json.ts";

/** One person in a contacts file. */
export interface PortableContact {
  name: string;
  handle: string;
  acct: string;
}

export const contactsFileName = "velmura-contacts.json";

export function encodeContacts(contacts: readonly PortableContact[], now: number): string {
  return JSON.stringify({ velmura_contacts: 1, exported: new Date(now).toISOString(), contacts }, null, 1);
}

/** Gives nothing for a text that is no contacts file. Entries without an account id are dropped. */
export function decodeContacts(text: string): PortableContact[] | undefined {
  const file = readJsonObject(text);
  if (file?.velmura_contacts !== 1 || !Array.isArray(file.contacts)) return undefined;
  return asObjects(file.contacts)
    .map(({ name, handle, acct }) => ({ name: trimmed(name), handle: trimmed(handle), acct: trimmed(acct) }))
    .filter(({ acct }) => acct !== "");
}

function trimmed(value: unknown): string {
  return asText(value)?.trim() ?? "";
}
