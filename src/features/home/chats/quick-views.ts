import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";

export interface QuickView {
  icon: IconName;
  title: Words;
  /** Where it shows circles: one, or without an id all of them. */
  circle?: { id?: string; name?: string };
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
  {
    icon: "graphicEq",
    title: "Zidure :Handles",
    shows: (chat, { zidure }) => zidure.met.isEchoesHandle(chat),
  },
];

export const allCircles: QuickView = {
  icon: "workspaces",
  title: "All from Circles",
  circle: {},
  shows: ({ contact }, { circles }) => circles.circleForContact(contact.id) !== undefined,
};

/** Shows the notebooks in place of any chat. */
export const notebooks: QuickView = { icon: "centerFocusStrong", title: "Reruv", shows: () => false };

export function oneCircle(circle: { id: string; name: string }): QuickView {
  return {
    icon: "workspaces",
    title: ["{0} :Handles", circle.name],
    circle,
    shows: ({ contact }, { circles }) => circles.circleForContact(contact.id)?.id === circle.id,
  };
}
