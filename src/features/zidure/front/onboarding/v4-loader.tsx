/*
 * Plays a timed emblem over the page and calls `onDone` once when its time is up. An animation
 * frame loop turns elapsed time into a share from 0 to 1, from which the waves and the opacity are
 * computed on each render.
 */
import { useEffect, useState } from "react";
import { Text } from "#ui/text/text.tsx";
import { useMedia } from "#ui/use-media.ts";
import { EchoesMark } from "../../elements/posts/echoes-mark.tsx";
import { fadeAt, wavesAt } from "./loader-motion.ts";
import styles from "./v4-loader.module.css";

const lasts = 1500;
const lastsStill = 350;
/** With all its waves, and not yet fading. */
const still = 0.76;

/** The emblem of the public side, once in each run, before the first look at it. */
export function V4Loader({ onDone }: { onDone: () => void }) {
  const calm = useMedia("(prefers-reduced-motion: reduce)");
  const [passed, setPassed] = useState(0);
  useEffect(() => {
    let frame = 0;
    let start: number | undefined;
    const draw = (now: number) => {
      // Time counts from the first frame drawn: with 1500 ms, a frame 750 ms later gives a share
      // of 0.5.
      start ??= now;
      const share = (now - start) / (calm ? lastsStill : lasts);
      setPassed(Math.min(share, 1));
      if (share < 1) frame = requestAnimationFrame(draw);
      else onDone();
    };
    frame = requestAnimationFrame(draw);
    // A new `onDone` identity would start the animation over, so callers need to pass a stable
    // function.
    return () => cancelAnimationFrame(frame);
  }, [calm, onDone]);
  const time = calm ? still : passed;
  const opacity = fadeAt(time);
  return (
    <div
      className={styles.loader}
      style={{ opacity, pointerEvents: opacity < 0.2 ? "none" : undefined }}
      data-testid="v4-loader"
    >
      <span className={styles.mark}>
        <EchoesMark size={132} logo levels={wavesAt(time)} testId="v4-loader-mark" />
      </span>
      <Text className={styles.name} data-testid="v4-loader-label">
        Zidure
      </Text>
    </div>
  );
}
