import { asText, readJsonObject } from "#core/json.ts";

/** A person whom somebody shares in a chat. */
export interface ContactCard {
  account: string;
  label: string;
}

export function encodeContactCard({ account, label }: ContactCard): string {
  return JSON.stringify({ acc: account, label });
}

/** Nothing for a text that is no card. */
export function decodeContactCard(text: string): ContactCard | undefined {
  const { acc, label = "" } = readJsonObject(text) ?? {};
  const card = { account: asText(acc), label: asText(label) };
  return card.account && card.label !== undefined ? (card as ContactCard) : undefined;
}

const accountIdForm = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

export function isValidAccountId(text: string): boolean {
  return accountIdForm.test(text.trim());
}
