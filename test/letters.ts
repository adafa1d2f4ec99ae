import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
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

/** The text in it, or why there is none. */
export async function read(by: Phone, from: Phone, envelope: string): Promise<string> {
  const { body, why } = await by.app.sessions.ratchetDecrypt(idOf(from), envelope);
  return body ? JSON.parse(fromUtf8(body)) : why;
}
