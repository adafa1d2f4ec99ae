import { isFocus } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";

/** The chat in which a ping was set; nothing when it is gone. */
export function useChatOf(id: string) {
  return useApp(({ contacts, conversations }) => {
    const chat = conversations.byId(id);
    return chat && { chat, name: contacts.contactDisplay(chat.contact), isNotebook: isFocus(chat.contact) };
  });
}
