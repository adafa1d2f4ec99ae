/*
 * Draws one button for each conversation, labelled with the contact's display name; a click passes
 * the whole chat to the function from `useOpenChat`, and an empty list renders nothing.
 */
import { useOpenChat } from "../../chat/open-chat.ts";
import { useApp, useAppState } from "../../ui/app-scope.tsx";
import { Text } from "../../ui/text/text.tsx";

/** All chats of the account. */
export function ChatsScreen() {
  const { contacts } = useAppState();
  const chats = useApp(({ conversations }) => conversations.chatConversations);
  const open = useOpenChat();
  return chats.map((chat) => (
    <button
      key={chat.contact.id}
      type="button"
      data-testid={`chat-${chat.contact.id}`}
      onClick={() => open(chat)}
    >
      <Text verbatim>{contacts.contactDisplay(chat.contact)}</Text>
    </button>
  ));
}
