import type { AppState } from "#core/hall.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { type TwoPane, useTwoPane } from "#ui/two-pane.tsx";
import { type ChatDetailProps, ChatDetailScreen } from "./chat-detail-screen.tsx";

export function openChatPage({ home, pages }: AppState, chat: ChatDetailProps): void {
  pages.open(ChatDetailScreen, { drafts: home.drafts, ...chat });
}

/** Opens a conversation beside the list where there is room, and elsewhere as a page. */
export function useOpenChat(): TwoPane["open"] {
  const app = useAppState();
  const asPage: TwoPane["open"] = (conversation, how) => {
    // The second half of a double click may come before the page is drawn.
    if (app.pages.stack.at(-1)?.View !== ChatDetailScreen) openChatPage(app, { conversation, ...how });
  };
  return useTwoPane()?.open ?? asPage;
}
