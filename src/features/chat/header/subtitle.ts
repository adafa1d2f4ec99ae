import type { AppState } from "#core/hall.ts";
import { type Conversation, isGroup } from "#records/conversation.ts";
import type { Words } from "#ui/language/lang.ts";

/** What stands below the name of a chat. That a single person types is shown among the messages. */
export function subtitleOf(
  { contacts }: AppState,
  { contact, group, typers }: Conversation,
): Words | undefined {
  if (!isGroup(contact)) {
    if (contacts.isOfficial(contact.accountId)) return "Official Handle";
    return contact.online ? "Online" : undefined;
  }
  if (typers.size === 0) return group?.ended ? "Group ended" : ["{0} members", group?.members.length ?? 0];
  const names = [...typers].slice(0, 2).map((member) => contacts.groupSenderLabel(member));
  return [typers.size === 1 ? "{0} is typing…" : "{0} are typing…", names.join(", ")];
}
