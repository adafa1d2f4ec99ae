import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";
import { tabs } from "./home.ts";

/** Opens a chat as a page of its own. */
type OpenPage = (chat: { conversation: Conversation; jumpToId: string | undefined }) => void;

/**
 * Leads where notices and links ask to lead, from now on and for what has waited; chats open in the pane unless there
 * is `openPage`. Never while drawing, which may happen twice or be thrown away. Gives what ends it.
 */
export function followNavRequests(app: AppState, openPage?: OpenPage): () => void {
  let taking = false;
  const take = () => {
    // Each step announces a change, and the later ones mustn't overtake it from there.
    if (taking) return;
    taking = true;
    try {
      takeRequests(app, openPage);
    } finally {
      taking = false;
    }
  };
  take();
  return app.listen(take);
}

function takeRequests({ home, navigation, pages }: AppState, openPage: OpenPage | undefined): void {
  if (navigation.takeNavToChats()) home.show(tabs.chats);
  if (navigation.takeNavToData()) {
    home.show(tabs.data);
    home.showList();
    pages.closeLayer("main");
  }

  const conversation = navigation.takeNavToConvo();
  if (!conversation) return;
  const jumpToId = navigation.takeNavJumpMessage(conversation);
  // Also for the pane, which nobody would see below them.
  pages.closeLayer("main");
  if (conversation.group?.echo) home.show(tabs.echoes);
  else if (openPage) openPage({ conversation, jumpToId });
  else {
    home.show(tabs.chats);
    home.openPane(conversation, { jumpToId });
  }
}
