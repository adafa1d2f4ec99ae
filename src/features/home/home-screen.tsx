import { type RefObject, useEffect, useRef } from "react";
import { tabs } from "#core/tabs.ts";
import { useGroupCallNews } from "#features/calls/group/screen/use-group-call-news.ts";
import { useRingQuestion } from "#features/calls/preferences/use-ring-question.ts";
import { useDiscoveryPrompts } from "#features/people/discovery/screens/show-discovery.ts";
import { ShareInArea } from "#features/sharing/share-in/share-in-area.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraTabBar } from "#ui/elements/choosers/tab-bar.tsx";
import { lastWasKey } from "#ui/over/popups/last-press.tsx";
import { focusGround, giveCursor, SightScope } from "#ui/reach.tsx";
import { useTyped } from "#ui/text/use-typing.tsx";
import { TwoPaneScope, useWideWindow } from "#ui/two-pane.tsx";
import { DetailPane } from "./detail-pane.tsx";
import { loadChatPage } from "./home.ts";
import { HomeRail } from "./home-rail.tsx";
import styles from "./home-screen.module.css";
import { followNavRequests } from "./nav-requests.ts";
import { TabPages, tabItem } from "./tabs/tab-pages.tsx";

/**
 * The main screen of an open account: tabs above a bar, or in a wide window a rail, the tabs and a chat side by
 * side. The tabs and the chat keep their positions in the element tree in both layouts, or React would reset their
 * state.
 */
export function HomeScreen() {
  const app = useAppState();
  const { home } = app;
  const wide = useWideWindow();
  const { tab, open, listHidden } = useApp(({ settings }) => ({
    tab: home.tab,
    open: home.paneConversation?.contact.id,
    listHidden: settings.desktopListHidden,
  }));
  useEffect(() => home.fitInto({ isNarrow: !wide }), [home, wide]);
  useEffect(() => followNavRequests(app), [app]);
  useEffect(() => app.zidure.refreshes.follow(), [app]);
  useChatAhead();
  useRingQuestion();
  useGroupCallNews();
  useDiscoveryPrompts();
  const isOpen = open !== undefined;
  const list = useCursorAfterChat(open);

  /** The public side has panes of its own. */
  const fillsWindow = tab === tabs.echoes;
  const twoPanes = wide && !fillsWindow;
  const covered = !wide && !fillsWindow && isOpen;
  const folded = twoPanes && listHidden && isOpen;
  return (
    <TwoPaneScope value={wide}>
      <ShareInArea>
        <div className={styles.home} data-wide={wide} data-testid="home-screen">
          <HomeRail tab={tab} back={fillsWindow} hidden={!wide} />
          <div
            ref={list}
            className={twoPanes ? styles.column : styles.whole}
            inert={folded || covered}
            data-covered={covered}
            data-testid={twoPanes ? "desktop-master" : undefined}
          >
            <SightScope shown={!covered}>
              <TabPages shown={tab} />
            </SightScope>
          </div>
          {!fillsWindow && <DetailPane wide={wide} />}
          {!wide && !fillsWindow && !covered && <HomeTabBar />}
        </div>
      </ShareInArea>
    </TwoPaneScope>
  );
}

/** Loads the code of the chat page while the computer is idle, so that also the first chat opens at once. */
function useChatAhead(): void {
  const areShown = useApp(({ storeBoot }) => storeBoot.dataReady);
  useEffect(() => {
    // Not every browser tells when it is idle.
    const whenIdle = window.requestIdleCallback ?? queueMicrotask;
    // If that fails, it is loaded again when a chat is opened, and the user is told then.
    if (areShown) whenIdle(() => void loadChatPage().catch(() => {}));
  }, [areShown]);
}

/**
 * Once the chat has closed, the cursor is on its row: on that of another one, the next space would open that. Whoever hasn't noticed and
 * writes on opens it again with the first letter. Beside the calls and the files, the cursor is back where it was. It never
 * leaves the list, or whoever moves by keys would begin at the top of the window.
 */
function useCursorAfterChat(open: string | undefined): RefObject<HTMLDivElement | null> {
  const { conversations, home } = useAppState();
  const list = useRef<HTMLDivElement>(null);
  const last = useRef<HTMLElement>(null);
  useEffect(() => {
    const note = ({ target }: Event) => {
      last.current = target as HTMLElement;
    };
    const element = list.current;
    element?.addEventListener("focusin", note);
    return () => element?.removeEventListener("focusin", note);
  }, []);
  const before = useRef(open);
  /** The chat that was closed last, until one is open, and what got the cursor then. */
  const after = useRef<{ chat: string; cursor: Element | null }>(null);
  useTyped((letter) => {
    const chat = after.current && conversations.byId(after.current.chat);
    // A space scrolls the list.
    if (!letter?.trim() || !chat || document.activeElement !== after.current?.cursor) return;
    const { id } = chat.contact;
    // The field is there for the next one.
    const draft = home.drafts.get(id);
    home.drafts.set(id, { ...draft, text: (draft?.text ?? "") + letter });
    home.openPane(chat);
  });
  useEffect(() => {
    const closed = before.current;
    before.current = open;
    after.current = null;
    if (open || !closed || document.activeElement !== document.body) return;
    const row = `[data-shown="true"] [data-chat="${CSS.escape(closed)}"]`;
    const elsewhere = last.current?.matches("[data-chat]") ? undefined : last.current;
    const element = list.current?.querySelector<HTMLElement>(row) ?? elsewhere;
    if (element) giveCursor(element, { focusVisible: lastWasKey() });
    // Its row may have gone, as from the view of unread chats.
    const rows = list.current?.querySelector<HTMLElement>('[data-shown="true"] [data-scrolls]');
    if (rows && document.activeElement === document.body) focusGround(rows);
    const cursor = document.activeElement;
    if (cursor !== document.body) after.current = { chat: closed, cursor };
  }, [open]);
  return list;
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
