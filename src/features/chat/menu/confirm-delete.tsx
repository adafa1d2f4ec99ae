import type { ReactNode } from "react";
import { whatElseGoes } from "#features/messaging/messages/what-else-goes.tsx";
import type { Conversation } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";

/** Deletes a chat from the list, once the user has said that they mean it. */
export async function confirmDeleteChat(here: Place, conversation: Conversation): Promise<void> {
  const { contacts, conversations } = here.app;
  const confirmed = await velmuraConfirm(here, {
    icon: "delete",
    title: "Delete chat",
    body: [
      "This removes your local history with {0} on this device. It can’t be undone.",
      shownName(contacts.contactDisplay(conversation.contact)),
    ],
    extra: await whatGoesWithChat(here, conversation),
    confirmLabel: "Delete",
    danger: true,
  });
  if (confirmed) await conversations.deleteConversation(conversation);
}

/** Says what goes with a chat: a person goes from the contacts together with it, which clearing it would leave. */
export async function whatGoesWithChat(here: Place, { contact }: Conversation): Promise<ReactNode> {
  return (
    <>
      {await whatElseGoes(here, { chat: contact.id })}
      {contact.accountId && (
        <Text as="p">
          They become a stranger to you: their calls no longer ring, and what you planned to send them later
          won’t go. To delete only the messages, tap their name in the chat and choose “Clear chat”.
        </Text>
      )}
    </>
  );
}
