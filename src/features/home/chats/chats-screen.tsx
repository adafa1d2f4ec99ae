import {
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { StoryStrip } from "#features/flashes/strip/story-strip.tsx";
import { EmptyState, LoadingState } from "#features/people/contacts/empty-states.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientFab } from "#ui/elements/buttons/gradient-fab.tsx";
import { slop } from "#ui/gestures/long-press.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { ChatList } from "./chat-list.ts";
import styles from "./chats-screen.module.css";
import { CircleCapsuleRow } from "./circle-capsule-row.tsx";
import { showComposeMenu } from "./compose-menu.tsx";
import { notebooks } from "./quick-views.ts";
import { RequestsSection } from "./requests-section.tsx";
import { HandlesSection, MatchesSection } from "./sections.tsx";
import { StatusCards, TrustCard } from "./status-cards.tsx";
import { TopBar } from "./top-bar.tsx";

const FocusListView = lazyView(() => import("#features/reruv/focus-list-view.tsx"), "FocusListView");

/** How long somebody may look at a row with the pointer on it, or with the finger above the screen, until they press. */
const aimLasts = 5000;

/** How long the pointer may rest on its way to a row. */
const stopLasts = 800;

/** All chats of the account. It fills the box that it is given. */
export function ChatsScreen() {
  const here = usePlace();
  const list = useMemo(() => new ChatList(here.app), [here.app]);
  useEffect(() => list.follow(), [list]);
  useEffect(() => here.app.presence.polls.followList(), [here.app]);
  const { quick, anyUnread } = useApp(() => ({
    quick: list.listing.quick,
    anyUnread: list.listing.anyUnread,
  }));
  const [query, setQuery] = useState("");
  const scroller = useRef<HTMLDivElement>(null);
  useStillRows(list, scroller);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another list is read from its top
  useLayoutEffect(() => {
    if (scroller.current) scroller.current.scrollTop = 0;
  }, [query, quick]);

  function search(text: string): void {
    setQuery(text);
    list.search(text);
  }

  const firstRow = () => scroller.current?.querySelector<HTMLElement>('section [aria-posinset="1"] button');

  async function openFirst(): Promise<void> {
    if (!query.trim()) return;
    if (quick === notebooks) return firstRow()?.click();
    const { home } = here.app;
    const isStillThere = home.watchUser();
    const first = await list.findFirst();
    if (!first || !isStillThere()) return;
    // What is typed next is for that chat, also if it was open already.
    (document.activeElement as HTMLElement).blur();
    home.openPane(first.chat, { found: first.found });
  }

  function press(event: KeyboardEvent): void {
    if (event.key !== "ArrowDown") return;
    event.preventDefault();
    firstRow()?.focus();
  }

  return (
    <main className={styles.screen}>
      <TopBar list={list} quick={quick} anyUnread={anyUnread} />
      <search className={styles.search} data-testid="chats-search-sticky" onKeyDown={press}>
        <VelmuraSearchField
          hint="Search anything"
          value={query}
          onChange={search}
          onSubmit={() => attempt(here, openFirst)}
        />
      </search>
      <div ref={scroller} className={styles.scroller} data-scrolls data-testid="chats-list">
        <div className={styles.content}>
          <StatusCards />
          <StoryStrip />
          {quick === notebooks ? (
            <FocusListView query={query} />
          ) : (
            <Sections list={list} isSearch={query.trim() !== ""} />
          )}
          <TrustCard />
        </div>
      </div>
      <div className={styles.compose}>
        <GradientFab
          icon="addComment"
          tooltip="New chat"
          testId="chats-compose-fab"
          onTap={() => attempt(here, () => showComposeMenu(here))}
        />
      </div>
    </main>
  );
}

/** Keeps the chats where they are while somebody may aim at one. */
function useStillRows(list: ChatList, scroller: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const isOnList = ({ target }: Event) => scroller.current?.contains(target as Node) === true;
    let from = { x: 0, y: 0 };
    const lead = (event: PointerEvent | WheelEvent) => {
      const { clientX: x, clientY: y, type } = event;
      // A hand that trembles doesn't lead it.
      if (type === "pointermove" && Math.hypot(x - from.x, y - from.y) <= slop) return;
      from = { x, y };
      list.holdRows(isOnList(event) ? aimLasts : stopLasts);
    };
    const press = (event: PointerEvent) => {
      if (isOnList(event)) list.holdRows(aimLasts);
      else list.releaseRows();
    };
    const over = new AbortController();
    const options = { capture: true, passive: true, signal: over.signal };
    // Anywhere in the window: most clicks on a chat come from the one that is open.
    window.addEventListener("pointermove", lead, options);
    window.addEventListener("wheel", lead, options);
    window.addEventListener("pointerdown", press, options);
    // Nobody sees where a finger goes next, and one that has scrolled tells of its end only here.
    window.addEventListener("touchend", () => list.holdRows(aimLasts), options);
    return () => over.abort();
  }, [list, scroller]);
}

function Sections({ list, isSearch }: { list: ChatList; isSearch: boolean }) {
  const { quick, requests, main, matches, archived, isArchiveFirst, blocked, unread, vacancy } = useApp(
    () => list.listing,
  );
  const strangers = requests.length > 0 && <RequestsSection chats={requests} />;
  const archive = archived.length > 0 && (
    <HandlesSection section="archived" icon="archive" title="Archived :Handles" chats={archived} />
  );
  return (
    <>
      {quick.circle && <CircleCapsuleRow list={list} quick={quick} />}
      {!isSearch && strangers}
      {isArchiveFirst && archive}
      <HandlesSection
        section="main"
        icon={quick.icon}
        title={quick.title}
        chats={main}
        unread={unread}
        showCircleTag={quick.circle?.id === undefined}
      />
      {vacancy && (vacancy === "loading" ? <LoadingState /> : <EmptyState why={vacancy} />)}
      {matches.length > 0 && <MatchesSection matches={matches} />}
      {!isArchiveFirst && archive}
      {blocked.length > 0 && (
        <HandlesSection section="blocked" icon="block" title="Blocked :Handles" chats={blocked} />
      )}
      {isSearch && strangers}
    </>
  );
}
