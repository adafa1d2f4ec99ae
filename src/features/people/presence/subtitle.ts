/*
 * Chooses the line below a chat's name, where the first state that applies wins. For a person,
 * being official comes before online, and online before the last seen; for a group, somebody
 * typing comes before its end, and that before the number of members.
 */
import type { AppState } from "#core/hall.ts";
import { type Conversation, isGroup } from "#records/conversation.ts";
import { type Lang, verbatim, type Words } from "#ui/language/lang.ts";
import { formatLastSeen } from "#ui/language/time-labels.ts";

/** What stands below the name of a chat. That a single person types is shown among the messages. */
export function subtitleOf(
  { connection, contacts, presence }: AppState,
  { contact, group, typers }: Conversation,
  lang: Lang,
): Words | undefined {
  if (!isGroup(contact)) {
    if (contacts.isOfficial(contact.accountId)) return "Official Handle";
    if (presence.isOnline(contact)) return "Online";
    const lastSeen = presence.presenceFor(contact.accountId)?.lastSeen;
    return lastSeen === undefined
      ? undefined
      : verbatim(formatLastSeen(lastSeen, connection.sharedNow, lang));
  }
  const { ended = false, members = [] } = group ?? {};
  if (typers.size === 0 && ended) return "Group ended";
  if (typers.size === 0) return members.length === 1 ? "1 member" : ["{0} members", members.length];
  // At most two are named, in the order of the set, but the verb follows the full count.
  const names = [...typers].slice(0, 2).map((member) => contacts.groupSenderLabel(member));
  return [typers.size === 1 ? "{0} is typing…" : "{0} are typing…", names.join(", ")];
}
