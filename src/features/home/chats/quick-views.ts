import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";
import type { IconName } from "#ui/elements/icon.tsx";

export interface QuickView {
  icon: IconName;
  title: string;
  shows(chat: Conversation, app: AppState): boolean;
}

export const allChats: QuickView = { icon: "forum", title: "All :Handles", shows: () => true };

/** The ways to narrow the list, in the order of their menu. */
export const quickViews: readonly QuickView[] = [
  allChats,
  { icon: "markChatUnread", title: "Unread :Handles", shows: ({ unread }) => unread > 0 },
  { icon: "groups", title: "Group ::Handles", shows: ({ group }) => group !== undefined },
  {
    icon: "star",
    title: "Starred :Handles",
    shows: ({ contact }, { chatSettings }) => chatSettings.isStarred(contact.id),
  },
];
