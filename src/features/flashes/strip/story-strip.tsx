import { memo, type RefObject, type UIEvent, useLayoutEffect, useRef, useState } from "react";
import { useApp, useAppData } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { openStoryViewer } from "../viewer/open-viewer.ts";
import { AuthorRing } from "./author-ring.tsx";
import styles from "./story-strip.module.css";

const StatusListScreen = lazyView(() => import("./status-list-screen.tsx"), "StatusListScreen");

const drawnAtOnce = 20;

/** Who has posted a Vazad, above the chats. It takes no room when nobody has. */
export const StoryStrip = memo(function StoryStrip() {
  const here = usePlace();
  const lang = useLang();
  const authors = useAppData(({ flashes }) => flashes.list.storyAuthors);
  // Hundreds would slow down every change of the list below. More are drawn when the user comes near them.
  const [drawn, setDrawn] = useState(drawnAtOnce);
  const strip = useRef<HTMLDivElement>(null);
  const showAll = useAction(() => here.app.pages.open(StatusListScreen, {}, { layer: here.layer }).answer);
  useKeptPlace(strip, authors.length > 0);

  function drawMore({ currentTarget }: UIEvent): void {
    const { clientWidth, scrollLeft, scrollWidth } = currentTarget;
    if (scrollWidth - Math.abs(scrollLeft) - clientWidth < clientWidth) setDrawn(drawn + drawnAtOnce);
  }

  return (
    <div ref={strip}>
      {authors.length > 0 && (
        <div className={styles.strip} data-testid="story-strip">
          <ul className={styles.authors} aria-label={lang.tx("Flashes")} onScroll={drawMore}>
            {authors.slice(0, drawn).map((author) => (
              <li key={author}>
                <Bubble author={author} />
              </li>
            ))}
          </ul>
          <TipButton className={styles.all} label="All Flashes" onClick={showAll.run}>
            <GradientIcon name="bolt" size={22} />
          </TipButton>
        </div>
      )}
    </div>
  );
});

const Bubble = memo(function Bubble({ author }: { author: string }) {
  const here = usePlace();
  const { isNew, name } = useApp(({ flashes }) => ({
    isNew: flashes.list.hasUnviewedFrom(author),
    name: flashes.list.nameFor(author),
  }));
  const open = useAction(() => openStoryViewer(here, author));
  return (
    <button type="button" className={styles.bubble} data-testid="story-bubble" onClick={open.run}>
      <AuthorRing isNew={isNew}>
        <Avatar of={author} size={46} />
      </AuthorRing>
      <Text verbatim maxLines={1} className={styles.name}>
        {name}
      </Text>
    </button>
  );
});

/** The chats below stay where the user sees them when the strip comes or goes above. */
function useKeptPlace(strip: RefObject<HTMLDivElement | null>, isThere: boolean): void {
  const height = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only its coming and going moves the chats
  useLayoutEffect(() => {
    const box = strip.current;
    const scroller = box?.closest("[data-scrolls]");
    const now = box?.offsetHeight ?? 0;
    const by = now - height.current;
    height.current = now;
    if (box && scroller && by !== 0 && scroller.scrollTop > box.offsetTop) scroller.scrollTop += by;
  }, [isThere]);
}
