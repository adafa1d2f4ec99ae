import { memo, type ReactNode, type UIEvent, useState } from "react";
import { useApp, useAppData } from "#ui/app-scope.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { FlashAuthor } from "./flash-records.ts";
import { FlashRing, MyFlashRing } from "./flash-ring.tsx";
import styles from "./flashes-row.module.css";

const drawnAtOnce = 20;

/** Whose Flashes wait for the user, above a feed. */
export const V4FlashesRow = memo(function V4FlashesRow() {
  const here = usePlace();
  const lang = useLang();
  const authors = useAppData(({ zidure }) => zidure.flashes.authors);
  // The user may follow hundreds. More are drawn when they come near them.
  const [drawn, setDrawn] = useState(drawnAtOnce);
  const { flashWays } = here.app.zidure;
  const showAll = useAction(() => flashWays.openFlashList(here));

  function drawMore({ currentTarget }: UIEvent): void {
    const { clientWidth, scrollLeft, scrollWidth } = currentTarget;
    if (scrollWidth - Math.abs(scrollLeft) - clientWidth < clientWidth) setDrawn(drawn + drawnAtOnce);
  }

  return (
    <div className={styles.row} data-testid="v4-flashes-row">
      <ul className={styles.authors} aria-label={lang.tx("Flashes")} onScroll={drawMore}>
        <li>
          <MyBubble />
        </li>
        {authors.slice(0, drawn).map((author) => (
          <li key={author.id}>
            <AuthorBubble author={author} />
          </li>
        ))}
      </ul>
      <TipButton className={styles.all} label="All Flashes" data-testid="v4-flash-all" onClick={showAll.run}>
        <GradientIcon name="bolt" size={24} />
      </TipButton>
    </div>
  );
});

function MyBubble() {
  const here = usePlace();
  const { flashWays, flashes, profile } = here.app.zidure;
  const hasHandle = useApp(() => profile.myVoice !== undefined);
  const open = useAction(() => {
    const { myVoice } = profile;
    return myVoice && flashes.mine.length > 0
      ? flashWays.openFlashes(here, myVoice.id)
      : flashWays.addFlash(here);
  });
  const lookBack = useAction(() => flashWays.openFlashbacks(here));
  return (
    <Bubble onTap={open.run} onLongPress={hasHandle ? lookBack.run : undefined} testId="v4-flash-mine">
      <MyFlashRing adds />
      <Text maxLines={1} className={styles.name}>
        Your Vazad
      </Text>
    </Bubble>
  );
}

function AuthorBubble({ author }: { author: FlashAuthor }) {
  const here = usePlace();
  const { handle, id, unseen } = author;
  const { flashWays } = here.app.zidure;
  const open = useAction(() => flashWays.openFlashes(here, id));
  return (
    <Bubble onTap={open.run} testId={`v4-flash-${id}`}>
      <FlashRing of={author} ring={unseen ? "unseen" : "seen"} />
      <Text verbatim maxLines={1} className={styles.name}>
        {`@${handle}`}
      </Text>
    </Bubble>
  );
}

interface BubbleProps {
  onTap: () => void;
  onLongPress?: (() => void) | undefined;
  testId: string;
  children: ReactNode;
}

function Bubble({ onTap, onLongPress, testId, children }: BubbleProps) {
  const press = useLongPress(onLongPress);
  return (
    <button type="button" className={styles.bubble} data-testid={testId} {...press} onClick={onTap}>
      {children}
    </button>
  );
}
