/*
 * Opens a chat as a page, and tells whether a given page shows a given chat.
 */
import type { AppState } from "#core/hall.ts";
import type { Page } from "#core/pages.ts";
import { tabs } from "#core/tabs.ts";
import { type ChatDetailProps, ChatDetailScreen } from "#features/chat/chat-detail-screen.tsx";
import type { Conversation } from "#records/conversation.ts";

/** Opens a chat above what the user has open, unless it is that chat. */
export function openChatPage({ home, pages }: AppState, conversation: Conversation): void {
  const top = pages.stack.at(-1);
  const isInPane = home.paneConversation === conversation && home.tab !== tabs.echoes;
  // With a page on the stack, only the topmost one counts, even if the pane below holds this chat.
  // The pane decides only when the stack is empty, and not while the echoes tab is open.
  if (top ? isPageOf(top, conversation) : isInPane) return;
  pages.open<ChatDetailProps>(ChatDetailScreen, { conversation, drafts: home.drafts });
}

export function isPageOf({ View, props }: Page, conversation: Conversation | undefined): boolean {
  // Chats are compared as objects, so another object with the same contact would count as a
  // different chat.
  return View === ChatDetailScreen && (props as ChatDetailProps).conversation === conversation;
}
