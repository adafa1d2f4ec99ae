/*
 * Gives a list two ways to be fetched anew, a button and a pull by the finger. Both go through
 * `useRefresh`, which ignores them while a fetch is running, so the owner of the list has to keep
 * `busy` up to date.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import iconButton from "#ui/elements/buttons/icon-button.module.css";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import styles from "./refreshing.module.css";

export interface RefreshProps {
  busy: boolean;
  onRefresh: () => void;
}

/** Fetches a list anew, and the pictures on it that couldn't be had. */
export function useRefresh({ busy, onRefresh }: RefreshProps): () => void {
  const { pictures } = useAppState().zidure;
  return () => {
    if (busy) return;
    // Comes before the list is fetched.
    pictures.tryAgain();
    onRefresh();
  };
}

/** Fetches a list anew, for those who have no finger to pull it with. */
export function V4RefreshButton({ busy, onRefresh }: RefreshProps) {
  const refresh = useRefresh({ busy, onRefresh });
  return (
    <TipButton
      className={iconButton.button}
      label="Refresh"
      aria-disabled={busy}
      data-testid="v4-refresh"
      onClick={refresh}
    >
      {busy ? <ProgressRing size={18} /> : <Icon name="refresh" />}
    </TipButton>
  );
}

/**
 * In pixels of the opened gap, which follows the finger at half its speed: the finger has to
 * travel 112.
 */
const farEnough = 56;

/** At the top of a list: fetches it anew when a finger pulls it down. */
export function V4Pull({ busy, onRefresh }: RefreshProps) {
  const ground = useRef<HTMLDivElement>(null);
  const [pulled, setPulled] = useState(0);
  // The listeners are added only once, and this lets them see the current `busy` and `onRefresh`.
  const refresh = useEffectEvent(useRefresh({ busy, onRefresh }));
  useEffect(() => {
    const scroller = ground.current?.closest<HTMLElement>("[data-scrolls]");
    if (!scroller) return;
    const listening = new AbortController();
    const how = { passive: true, signal: listening.signal };
    let from: number | undefined;
    // Kept beside the state, since `end` would otherwise read `pulled` from the first render.
    let far = 0;
    const pull = (distance: number) => {
      far = distance;
      setPulled(distance);
    };
    scroller.addEventListener(
      "touchstart",
      ({ touches }) => {
        // A pull counts only if one finger begins it with the list at its top.
        from = touches.length === 1 && scroller.scrollTop <= 0 ? touches[0]?.clientY : undefined;
      },
      how,
    );
    scroller.addEventListener(
      "touchmove",
      ({ touches }) => {
        const to = touches[0]?.clientY;
        if (from === undefined || to === undefined) return;
        // A finger 80 pixels down opens 40, and from about 146 on the gap stays at 72.8. Upward
        // movement gives 0.
        pull(scroller.scrollTop > 0 ? 0 : Math.min(Math.max((to - from) / 2, 0), farEnough * 1.3));
      },
      how,
    );
    const end = () => {
      if (far >= farEnough) refresh();
      from = undefined;
      pull(0);
    };
    scroller.addEventListener("touchend", end, how);
    scroller.addEventListener("touchcancel", end, how);
    return () => listening.abort();
  }, []);
  return (
    <div ref={ground} className={styles.pull} style={{ height: pulled }}>
      {pulled > 0 && <Icon name={pulled >= farEnough ? "refresh" : "arrowDownward"} />}
    </div>
  );
}
