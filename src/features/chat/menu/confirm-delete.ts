/*
 * Asks before a chat is deleted and touches nothing unless the answer is yes.
 */
import { filedNote } from "#features/messaging/messages/filed-note.tsx";
import type { Conversation } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";

/** Deletes a chat from the list, once the user has said that they mean it. */
export async function confirmDeleteChat(here: Place, conversation: Conversation): Promise<void> {
  const { contacts, conversations } = here.app;
  // The body is a sentence and the name that fills its {0}. The extra note is awaited while the
  // arguments are built, so the question opens with it already in place.
  const confirmed = await velmuraConfirm(here, {
    icon: "delete",
    title: "Delete chat",
    body: [
      "This removes your local history with {0} on this device. It can’t be undone. Your keys and the :Handle stay intact.",
      shownName(contacts.contactDisplay(conversation.contact)),
    ],
    extra: await filedNote(here, conversation.contact.id),
    confirmLabel: "Delete",
    danger: true,
  });
  if (confirmed) await conversations.deleteConversation(conversation);
}
