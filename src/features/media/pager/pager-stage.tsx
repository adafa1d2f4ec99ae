import {
  type CSSProperties,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
} from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { useInReach } from "#ui/reach.tsx";
import styles from "./media-pager.module.css";
import { useSwipe } from "./use-swipe.ts";

interface ShownPage {
  key: string;
  /** What a screen reader calls it. */
  label: string;
  testId: string;
  content: ReactNode;
}

interface PagerStageProps {
  count: number;
  index: number;
  /** Turns so many pages; 0 lets the one in sight glide back. */
  go: (step: number) => void;
  /** The last change came from `go`, and is shown as a movement. */
  turned: boolean;
  /** Drags belong to the page in sight. */
  zoomed: boolean;
  /** Shows the arrows. */
  controls?: boolean;
  /** The user looks for a button. */
  onTab?: () => void;
  /** Draws a page. Its neighbours are drawn as well, so that they can be pulled into sight. */
  children: (index: number, current: boolean) => ShownPage;
}

/** Pages beside each other, one of them in sight. A finger, the mouse, a touchpad, the arrows and their keys turn them. */
export function PagerStage({
  count,
  index,
  go,
  turned,
  zoomed,
  controls = true,
  onTab,
  children,
}: PagerStageProps) {
  const lang = useLang();
  const stage = useRef<HTMLDivElement>(null);
  const { pulled, gestures } = useSwipe(stage, !zoomed, go);
  useKeys(stage, go, onTab);
  const isFirst = index === 0;
  const isLast = index === count - 1;
  const pullsBeyond = pulled !== undefined && (pulled > 0 ? isFirst : isLast);
  return (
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
        const at = index + place;
        if (at < 0 || at >= count) return null;
        const { content, key, label, testId } = children(at, place === 0);
        return (
          <section
            key={key}
            className={styles.page}
            style={{ "--place": place } as CSSProperties}
            inert={place !== 0}
            aria-label={lang.tx(label)}
            data-testid={testId}
          >
            {content}
          </section>
        );
      })}
      {controls && !isFirst && <PagerArrow step={-1} go={go} />}
      {controls && !isLast && <PagerArrow step={1} go={go} />}
    </div>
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
  onTab: (() => void) | undefined,
): void {
  const inReach = useInReach();
  const key = useEffectEvent((pressed: KeyboardEvent) => {
    // Whoever looks for a button must find one.
    if (pressed.key === "Tab") onTab?.();
    const step = pressed.key === "ArrowLeft" ? -1 : pressed.key === "ArrowRight" ? 1 : 0;
    if (step === 0 || pressed.altKey || pressed.ctrlKey || pressed.metaKey || pressed.shiftKey) return;
    pressed.preventDefault();
    go(step);
  });
  // At once: a key that follows what the user sees must not be lost.
  useLayoutEffect(() => {
    if (!inReach) return;
    const over = new AbortController();
    window.addEventListener("keydown", (pressed) => key(pressed), { signal: over.signal });
    return () => over.abort();
  }, [inReach]);

  // Buttons come and go with the page that is shown, and one that goes would take the cursor with it.
  useEffect(() => {
    const { activeElement, body } = document;
    if (inReach && (activeElement === body || activeElement?.closest("[inert]")))
      stage.current?.focus({ preventScroll: true });
  });
}
