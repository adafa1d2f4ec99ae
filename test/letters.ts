import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { noLimit, type RelayItem } from "#net/channel/relay-item.ts";
import type { Phone } from "./phone.ts";

/** The relay's name for somebody's account. */
export function idOf({ app }: Phone): string {
  return app.relayAccountId ?? "";
}

/** What an earlier version of `from` would send to the whole account, without sending it; empty when there can't be a session. */
export async function write(from: Phone, to: Phone, text: string): Promise<string> {
  from.app.rows.certifiedTold.delete(idOf(to));
  to.app.rows.certifiedOnly.delete(idOf(from));
  return (await from.app.sessions.ratchetEncrypt(idOf(to), utf8(JSON.stringify(text)))) ?? "";
}

/** Hands an envelope to the relay as it is. */
export function post(from: Phone, to: Phone, ciphertext: string, more: Partial<RelayItem> = {}): void {
  const item = { to: idOf(to), ciphertext, type: "seal", wake: "none", ...more } as const;
  from.app.relayChannel?.sendBatch([item], { until: noLimit });
}

/** The text in it, or why there is none. */
export async function read(by: Phone, from: Phone, envelope: string): Promise<string> {
  const { body, why } = await by.app.sessions.ratchetDecrypt(idOf(from), envelope);
  return body ? JSON.parse(fromUtf8(body)) : why;
}
