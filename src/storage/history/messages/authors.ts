import type { SqlValue } from "#platform/database.ts";
import { byUser } from "#records/message.ts";

/** Who wrote a row of `messages`: an account, or an empty text for the user. */
export const authorOfMessage = `CASE WHEN messages.mine = 1 THEN '' ELSE
  COALESCE(messages.sender_id, (SELECT account_id FROM contacts WHERE contacts.id = messages.contact_id)) END`;

/** A condition on `messages` with its values, for what one author has called so in one chat. */
export function byWire(conversation: string, wire: string, author: string): [string, ...SqlValue[]] {
  // The plus keeps the engine from reading the whole chat in place of the one wire id.
  const which = "+contact_id = ? AND wire_id = ? AND mine = ? AND (mine = 1 OR COALESCE(sender_id = ?, 1))";
  return [which, conversation, wire, author === byUser ? 1 : 0, author];
}
