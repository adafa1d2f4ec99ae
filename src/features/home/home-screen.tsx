import { useCallback, useEffect } from "react";
import { tabs } from "#core/tabs.ts";
import { useGroupCallNews } from "#features/calls/group/screen/use-group-call-news.ts";
import { useRingQuestion } from "#features/calls/preferences/use-ring-question.ts";
import { openChatPage } from "#features/chat/open-chat.ts";
import { useDiscoveryPrompts } from "#features/people/discovery/screens/show-discovery.ts";
import { ShareInArea } from "#features/sharing/share-in/share-in-area.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraTabBar } from "#ui/elements/choosers/tab-bar.tsx";
import { PopupSheets } from "#ui/over/place-scope.tsx";
import { type TwoPane, TwoPaneScope, useWideWindow } from "#ui/two-pane.tsx";
import { DetailPane } from "./detail-pane.tsx";
import { HomeRail } from "./home-rail.tsx";
import styles from "./home-screen.module.css";
import { followNavRequests } from "./nav-requests.ts";
import { TabPages, tabItem } from "./tabs/tab-pages.tsx";

/**
 * The main screen of an open account: tabs above a bar, or in a wide window a rail, the tabs and a chat side by
 * side. The tabs keep their position in the element tree in both layouts, or React would reset their state.
 */
export function HomeScreen() {
  const app = useAppState();
  const { home } = app;
  const wide = useWideWindow();
  const { tab, openId, listHidden } = useApp(({ settings }) => ({
    tab: home.tab,
    openId: home.paneConversation?.contact.id,
    listHidden: settings.desktopListHidden,
  }));
  useEffect(() => followNavRequests(app, wide ? undefined : (chat) => openChatPage(app, chat)), [app, wide]);
  useEffect(() => app.zidure.refreshes.follow(), [app]);
  useRingQuestion();
  useGroupCallNews();
  useDiscoveryPrompts();
  const open = useCallback<TwoPane["open"]>((chat, how) => home.openPane(chat, how), [home]);
  const closePane = useCallback(() => home.closePane(), [home]);

  const fills = tab === tabs.echoes;
  const twoPanes = wide && !fills;
  const folded = twoPanes && listHidden && openId !== undefined;
  return (
    <TwoPaneScope when={wide} openId={openId} open={open} closePane={closePane}>
      <PopupSheets when={wide}>
        <ShareInArea>
          <div className={styles.home} data-wide={wide} data-testid="home-screen">
            <HomeRail tab={tab} back={fills} hidden={!wide} />
            <div
              className={twoPanes ? styles.column : styles.whole}
              inert={folded}
              data-testid={twoPanes ? "desktop-master" : undefined}
            >
              <TabPages shown={tab} />
            </div>
            {twoPanes && <DetailPane />}
            {!wide && !fills && <HomeTabBar />}
          </div>
        </ShareInArea>
      </PopupSheets>
    </TwoPaneScope>
  );
}

function HomeTabBar() {
  const { home } = useAppState();
  const offered = useApp(() => home.tabPages);
  const tab = useApp(() => home.tab);
  return (
    <VelmuraTabBar
      items={offered.map((one) => ({ ...tabItem(one), testId: `home-tab-${one}` }))}
      selected={offered.indexOf(tab)}
      onSelect={(index) => home.show(offered[index] ?? tabs.chats)}
    />
  );
}
