import { useState, useSyncExternalStore } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { LaunchArt } from "#ui/brand/launch-art.tsx";
import styles from "./switcher-cover.module.css";

/**
 * Lies over the chats while another window has the focus, so that nobody reads them there or in the app switcher. It fades once
 * the window is in front again: the click that brought it there must not reach a button that nobody saw.
 */
export function SwitcherCover() {
  const { front } = useAppState().program.platform;
  // Asked directly, since what comes by `useApp` is drawn a frame later.
  const inFront = useSyncExternalStore(front.follow, () => front.inFront);
  const belowCall = useApp(({ calls }) => calls.isDocked);
  const [drawn, draw] = useState(!inFront);
  if (!inFront && !drawn) draw(true);
  if (!drawn) return null;
  return (
    <div
      className={styles.cover}
      data-below-call={belowCall}
      data-leaving={inFront}
      data-testid="switcher-cover"
      onAnimationEnd={() => draw(false)}
    >
      <LaunchArt />
    </div>
  );
}
