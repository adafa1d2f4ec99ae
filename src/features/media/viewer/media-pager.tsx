/*
 * Lets the user leaf through a list of media by swipe, arrow button or key. `MediaPagerScreen`
 * owns the list together with its index and closes once no item is left at that index; `Pager`
 * draws the current item with a neighbour on either side. Turning, deleting and expiring all
 * change the list through `setList` with a function, so each works on the latest list even if
 * several come close together. A tap on the page shows or hides the header and arrows, and zooming
 * switches swiping off.
 */
import { type CSSProperties, type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useScreenHold } from "#features/security/capture/no-save-hold.tsx";
import type { Conversation } from "#records/conversation.ts";
import { isSavable, type Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/tip-button.tsx";
import { useInReach } from "#ui/reach.tsx";
import { ViewerPage } from "../pictures/viewer-page.tsx";
import { mediaKindLabel } from "./info-rows.ts";
import styles from "./media-pager.module.css";
import type { DeleteMedia } from "./menu-verbs.ts";
import { listAt, type PagerList, turnedBy, without } from "./pager-list.ts";
import { hasLeft, PagerPage } from "./pager-page.tsx";
import { useSwipe } from "./use-swipe.ts";
import { MediaViewerHeader } from "./viewer-header.tsx";

export interface MediaPagerProps {
  /** In the order in which they are shown. */
  items: readonly Message[];
  /**
   * Read once, when the screen opens, as is `items`. Later changes to either don't reach the list.
   */
  initialIndex: number;
  /** Without its chat, an item can't be downloaded. */
  convoOf: (message: Message) => Conversation | undefined;
  onDelete?: DeleteMedia | undefined;
}

/** The black page on which the user goes through photos and videos. It closes when the last one has left it. */
export function MediaPagerScreen({ items, initialIndex, close, ...rest }: MediaPagerProps & PageProps) {
  const [list, setList] = useState(() => listAt(items, initialIndex));
  const message = list.items[list.index];
  // Closing has to wait for an effect, as it changes state outside this component. The empty page
  // below fills the render in between.
  useEffect(() => {
    if (!message) close();
  }, [close, message]);
  if (!message) return <ViewerPage label="Photos and videos">{null}</ViewerPage>;
  return <Pager {...{ list, setList, message }} {...rest} />;
}

interface PagerProps extends Pick<MediaPagerProps, "convoOf" | "onDelete"> {
  list: PagerList;
  /**
   * Takes a change rather than a new list, so that a timer or gesture set up earlier can't bring
   * back an outdated one.
   */
  setList: (change: (list: PagerList) => PagerList) => void;
  /** The one in sight. */
  message: Message;
}

function Pager({ list, setList, message, convoOf, onDelete }: PagerProps) {
  const { clock } = useAppState();
  const lang = useLang();
  const stage = useRef<HTMLDivElement>(null);
  const [chrome, setChrome] = useState(true);
  const [zoomed, setZoomed] = useState(false);
  const { index, items, turned } = list;
  const convo = convoOf(message);
  // Read through `useApp`, so that a new expiry, a departure or a changed permission is noticed
  // while the page is open.
  const { expiresAt, left, savable } = useApp((app) => ({
    expiresAt: message.expiresAt,
    left: hasLeft(app, convo, message),
    savable: isSavable(message),
  }));
  const go = (step: number) => setList((last) => turnedBy(last, step));
  // Removes by message and not by index, so the right one goes even if the user has turned the
  // page since.
  const drop = () => setList((last) => without(last, message));
  // While zoomed, a drag belongs to panning and must not turn the page.
  const { pulled, gestures } = useSwipe(stage, !zoomed, go);
  // Follows the item in sight: turning to one that may be saved ends the hold.
  useScreenHold(!savable);
  useKeys(stage, go, () => setChrome(true));

  useEffect(() => {
    // An `expiresAt` of 0 means that the item doesn't expire. Only the item in sight has a timer,
    // and turning the page stops it and sets one for the next.
    const timer =
      expiresAt > 0 ? clock.at(expiresAt, () => setList((last) => without(last, message))) : undefined;
    return () => timer?.stop();
  }, [clock, expiresAt, message, setList]);

  const [isFirst, isLast] = [index === 0, index === items.length - 1];
  // A pull to the right heads for the previous page, one to the left for the next. Where there is
  // none, the stage follows at a quarter of the way: 120 px on the first page moves it by 30 px.
  const pullsBeyond = pulled !== undefined && (pulled > 0 ? isFirst : isLast);
  // Hidden chrome stays in place but is inert, so its buttons can't be focused or pressed. Once
  // the item has left, the header gets no message to act on.
  const header = (
    <div className={styles.chrome} inert={!chrome}>
      <MediaViewerHeader
        message={left ? undefined : message}
        counter={items.length > 1 ? `${index + 1}/${items.length}` : undefined}
        onDeleted={drop}
        {...{ convo, onDelete }}
      />
    </div>
  );
  return (
    <ViewerPage label="Photos and videos" header={header}>
      <div
        ref={stage}
        className={styles.stage}
        style={{ "--pulled": `${(pulled ?? 0) / (pullsBeyond ? 4 : 1)}px` } as CSSProperties}
        tabIndex={-1}
        data-glides={turned && pulled === undefined}
        data-testid="media-pager"
        {...gestures}
      >
        {[-1, 0, 1].map((place) => {
          // Past either end there is no item and so no page. At index 0 of three, only the current
          // and the next are drawn.
          const item = items[index + place];
          if (!item) return null;
          // The chat's id is part of the key, so equal message ids in two chats don't clash. As
          // the place is not in the key, a neighbour stays mounted when it becomes the current
          // page.
          const conversation = convoOf(item);
          return (
            <section
              key={`${conversation?.contact.id}/${item.id}`}
              className={styles.page}
              style={{ "--place": place } as CSSProperties}
              inert={place !== 0}
              aria-label={lang.tx(mediaKindLabel(item))}
              data-testid={`pager-${item.id}`}
            >
              <PagerPage
                message={item}
                conversation={conversation}
                current={place === 0}
                showControls={chrome}
                onTap={() => setChrome((shown) => !shown)}
                onZoom={setZoomed}
              />
            </section>
          );
        })}
        {chrome && !isFirst && <PagerArrow step={-1} go={go} />}
        {chrome && !isLast && <PagerArrow step={1} go={go} />}
      </div>
    </ViewerPage>
  );
}

function PagerArrow({ step, go }: { step: -1 | 1; go: (step: number) => void }) {
  return (
    <TipButton
      label={step < 0 ? "Previous" : "Next"}
      className={styles.arrow}
      data-step={step}
      onClick={() => go(step)}
    >
      <Icon name={step < 0 ? "chevronLeft" : "chevronRight"} size={28} />
    </TipButton>
  );
}

function useKeys(
  stage: RefObject<HTMLElement | null>,
  go: (step: number) => void,
  showChrome: () => void,
): void {
  const inReach = useInReach();
  // An effect event sees the latest `go` and `showChrome`, so the listener needn't be replaced on
  // each render.
  const key = useEffectEvent((pressed: KeyboardEvent) => {
    // Whoever looks for a button must find one.
    if (pressed.key === "Tab") showChrome();
    const step = pressed.key === "ArrowLeft" ? -1 : pressed.key === "ArrowRight" ? 1 : 0;
    // With Shift held, the arrows are left to `GalleryZoom`, which pans with them. Alt, Control
    // and Meta leave them to the browser.
    if (step === 0 || pressed.altKey || pressed.ctrlKey || pressed.metaKey || pressed.shiftKey) return;
    pressed.preventDefault();
    go(step);
  });
  useEffect(() => {
    if (!inReach) return;
    const over = new AbortController();
    // Listens in the bubbling phase, while `GalleryZoom` listens in the capturing one and stops
    // the keys it uses. Those never get here.
    window.addEventListener("keydown", (pressed) => key(pressed), { signal: over.signal });
    return () => over.abort();
  }, [inReach]);

  // Buttons come and go with the page that is shown, and one that goes would take the cursor with it.
  useEffect(() => {
    // Runs after every render, for want of a dependency list. Focus falls back to the body when
    // its element is removed, and may also be stuck in a part that has turned inert. In both cases
    // the stage takes it; focus anywhere else is left alone.
    const { activeElement, body } = document;
    if (inReach && (activeElement === body || activeElement?.closest("[inert]")))
      stage.current?.focus({ preventScroll: true });
  });
}
