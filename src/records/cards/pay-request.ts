import { asText, readJsonObject } from "#core/json.ts";

export const longestUpiId = 512;

/** Asks for rupees by UPI. Velmura moves no money: `paid` means that the payer has said so. */
export interface PayRequest {
  /** The UPI id of whoever asks. */
  readonly vpa: string;
  /** "?" when the request doesn't say. */
  readonly amount: string;
  readonly note: string;
  readonly paid: boolean;
}

/** The text of a payment message. */
export function encodePayRequest({ amount, note, paid, vpa }: PayRequest): string {
  return JSON.stringify({ vpa, am: amount, note, paid });
}

export function decodePayRequest(text: string): PayRequest {
  const { am, note, paid, vpa } = readJsonObject(text) ?? {};
  const amount = typeof am === "number" ? String(am) : (asText(am) ?? "?");
  return {
    vpa: plain(asText(vpa) ?? ""),
    amount: plain(amount),
    note: asText(note) ?? "",
    paid: paid === true,
  };
}

/**
 * UPI ids and amounts are printable ASCII. Other characters could be invisible, look like a letter or reverse the text,
 * so that the payer reads one payee and pays another: they become a mark that shows, and that no bank accepts.
 */
function plain(value: string): string {
  return value.replace(/[^ -~]/gu, "\ufffd");
}

export function asPaid(text: string): string {
  return encodePayRequest({ ...decodePayRequest(text), paid: true });
}

/** With two decimals; nothing for what can't be asked for, such as 0.004 or 1e21. */
export function amountText(rupees: number): string | undefined {
  const text = rupees.toFixed(2);
  return /^\d+\.\d\d$/.test(text) && Number(text) > 0 ? text : undefined;
}

/** What the user has typed, if it is a plain decimal that can be asked for. */
export function readAmount(typed: string): number | undefined {
  const rupees = /^(\d+\.?\d*|\.\d+)$/.test(typed.trim()) ? Number(typed) : 0;
  return amountText(rupees) === undefined ? undefined : rupees;
}
