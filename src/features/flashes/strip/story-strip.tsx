/*
 * Puts a row of authors above the chats, those with something unseen first, and opens the viewer
 * on a tap or the full list from the button at the end. The strip itself follows only who is in
 * the row, while each bubble follows the name and ring of its author. When the row appears or
 * vanishes, the scroll position is moved by the change in height.
 */
import { memo, type RefObject, useLayoutEffect, useRef } from "react";
import { useApp, useAppData } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { openStoryViewer } from "../viewer/open-viewer.ts";
import { AuthorRing } from "./author-ring.tsx";
import { AuthorBubble, AuthorStrip } from "./author-strip.tsx";
import styles from "./story-strip.module.css";

/**
 * The import sits inside a function, so loading the strip doesn't load the screen with it.
 */
const StatusListScreen = lazyView(() => import("./status-list-screen.tsx"), "StatusListScreen");

const keyOf = (author: string) => author;

/** Who has posted a Vazad, above the chats. It takes no room when nobody has. */
export const StoryStrip = memo(function StoryStrip() {
  const here = usePlace();
  const authors = useAppData(({ flashes }) => flashes.list.storyAuthors);
  const strip = useRef<HTMLDivElement>(null);
  const showAll = useAction(() => here.app.pages.open(StatusListScreen, {}, { layer: here.layer }).answer);
  // The outer div is drawn even without authors, so the ref still has a box to measure, then
  // without the row's height.
  useKeptPlace(strip, authors.length > 0);
  return (
    <div ref={strip}>
      {authors.length > 0 && (
        <AuthorStrip
          authors={authors}
          keyOf={keyOf}
          onShowAll={showAll.run}
          className={styles.strip}
          testId="story-strip"
        >
          {(author) => <Bubble author={author} />}
        </AuthorStrip>
      )}
    </div>
  );
});

/**
 * Its only prop is a string, so a new array of authors doesn't draw it again while the id is the
 * same.
 */
const Bubble = memo(function Bubble({ author }: { author: string }) {
  const here = usePlace();
  const { isNew, name } = useApp(({ flashes }) => ({
    isNew: flashes.list.hasUnviewedFrom(author),
    name: flashes.list.nameFor(author),
  }));
  const open = useAction(() => openStoryViewer(here, author));
  return (
    <AuthorBubble name={verbatim(name)} onTap={open.run} testId="story-bubble">
      <AuthorRing isNew={isNew}>
        <Avatar of={author} size={46} />
      </AuthorRing>
    </AuthorBubble>
  );
});

/** The chats below stay where the user sees them when the strip comes or goes above. */
function useKeptPlace(strip: RefObject<HTMLDivElement | null>, isThere: boolean): void {
  // The height at the last coming or going. It starts at 0, so a strip that is there from the
  // first render counts as having come.
  const height = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only its coming and going moves the chats
  useLayoutEffect(() => {
    const box = strip.current;
    const scroller = box?.closest("[data-scrolls]");
    const now = box?.offsetHeight ?? 0;
    const by = now - height.current;
    height.current = now;
    // Only when the user has scrolled past the top of the box. If a strip of 90 comes while
    // scrollTop is 500 and the box starts at 0, it becomes 590, and goes back by 90 when the strip
    // leaves. At the very top nothing moves, so the new strip is seen.
    if (box && scroller && by !== 0 && scroller.scrollTop > box.offsetTop) scroller.scrollTop += by;
  }, [isThere]);
}
