import type { AppState } from "#core/hall.ts";
import { type Tab, tabs } from "#core/tabs.ts";
import { openVaro } from "#features/zidure/private-varos/open-varo.ts";
import { openPublicVaro } from "#features/zidure/public-varos/open-public-varo.ts";
import type { Conversation } from "#records/conversation.ts";
import { Place } from "#ui/over/place.ts";
import { unfinished } from "./home.ts";

/**
 * Carries out the navigation that notifications and links ask for, both pending and future. Don't call it while
 * rendering, which may be repeated or discarded. Returns a function that stops it.
 */
export function followNavRequests(app: AppState): () => void {
  let taking = false;
  const take = () => {
    // Each step announces a change, which calls this again. Don't re-enter, or later requests would overtake
    // earlier ones.
    if (taking) return;
    taking = true;
    try {
      takeRequests(app);
    } finally {
      taking = false;
    }
  };
  take();
  return app.listen(take);
}

function takeRequests(app: AppState): void {
  const { home, navigation, orgs, pages, snacks, zidure } = app;
  // Nothing that was asked for is put off: a film that is sent goes to the chat that is open now.
  const mayLeave = () => {
    if (pages.isKept) snacks.showVelmuraSnack(unfinished);
    return !pages.isKept;
  };
  const showTab = (tab: Tab) => {
    if (!mayLeave()) return;
    home.show(tab);
    home.showList();
    home.uncover();
    pages.closeLayer("main");
  };
  if (navigation.takeNavToChats() && mayLeave()) {
    home.show(tabs.chats);
    home.uncover();
  }
  if (navigation.takeNavToCalls()) showTab(tabs.calls);
  if (navigation.takeNavToData()) showTab(tabs.data);
  // Right after the lock, nobody knows yet where its page belongs.
  const echo = zidure.home.isOpen ? navigation.takeNavToEcho() : undefined;
  if (echo !== undefined && mayLeave()) {
    showTab(tabs.echoes);
    void openPublicVaro(noticePlace(app), echo);
  }

  const conversation = navigation.takeNavToConvo();
  if (!conversation || (conversation.group?.echo && orgs.isWorkAccount)) return;
  const { jumpWire } = navigation;
  const jumpToId = navigation.takeNavJumpMessage(conversation);
  if (!mayLeave()) return;
  // Open pages would cover the chat.
  pages.closeLayer("main");
  if (conversation.group?.echo) {
    home.show(tabs.echoes);
    void openVaro(noticePlace(app), conversation.contact.id);
  } else {
    home.show(tabs.chats);
    home.openPane(conversation, { jumpToId });
    if (jumpWire && !jumpToId) app.aside("jump_fail", jumpToOlder(app, conversation, jumpWire));
  }
}

/** Leads to an older message, since only the latest of a chat are loaded. */
async function jumpToOlder(
  { home, messageStore }: AppState,
  chat: Conversation,
  wire: string,
): Promise<void> {
  const [message] = await messageStore.messagesNamed(chat.contact.id, [wire]);
  if (message && home.paneConversation === chat) home.openPane(chat, { jumpToId: message.id });
}

function noticePlace(app: AppState): Place {
  return new Place(app, "main", false, undefined, app.zidure.front.areaForNotice(), true);
}
