import { type MouseEvent, type ReactNode, useEffect, useEffectEvent, useRef } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { useInReach, useInSight } from "#ui/reach.tsx";
import { Broken } from "../viewer/viewer-page.tsx";
import { ScrubBar, useScrub } from "./scrub-bar.tsx";
import type { Source } from "./sources.ts";
import { usePlayer } from "./use-player.ts";
import styles from "./video-player.module.css";

export interface VideoPlayerProps {
  source: Source;
  /** It is loaded and plays only while this is true and its page can be seen. */
  active?: boolean;
  loop?: boolean;
  /** Shows the progress bar. With `onTap`, it also keeps the pause button while it plays. */
  showControls?: boolean;
  /** For a tap beside the button. Without it, any tap plays or pauses. */
  onTap?: (() => void) | undefined;
  /** Called once, when it first reaches its end. */
  onEnded?: (() => void) | undefined;
  /** Lies behind the video until that shows a picture. */
  poster?: ReactNode;
  /** Shown when it can't be played. */
  failed?: ReactNode;
}

/** The space bar does it, unless it writes, or presses a button that was reached by keys. */
function useSpaceBar(active: boolean, toggle: () => void): void {
  const takesKeys = useInReach() && active;
  const key = useEffectEvent((pressed: KeyboardEvent) => {
    const { defaultPrevented, key, repeat, target } = pressed;
    if (key !== " " || defaultPrevented || (target as Element).matches("a, button, :read-write")) return;
    pressed.preventDefault();
    if (!repeat) toggle();
  });
  useEffect(() => {
    if (!takesKeys) return;
    const over = new AbortController();
    window.addEventListener("keydown", (pressed) => key(pressed), { signal: over.signal });
    return () => over.abort();
  }, [takesKeys]);
}

/** A video on a black ground. It fills what it lies in. */
export function VideoPlayer(props: VideoPlayerProps) {
  const {
    source,
    active = true,
    loop = true,
    showControls = true,
    onTap,
    onEnded,
    poster,
    failed = <Broken />,
  } = props;
  const [player, state] = usePlayer({ kind: "video", source, loop, onEnded });
  const { buffered, duration, ended, phase, playing } = state;
  const scrub = useScrub(state, duration);
  const runs = useInSight() && active;
  const { calls } = useAppState();
  const hasRun = useRef(false);
  const wasPaused = useRef(false);
  // Whether the video was only covered, as by a call that rings, and the user hasn't turned away from it.
  const isOnlyCovered = useEffectEvent(() => active);
  useEffect(() => {
    if (!runs) return;
    // A call that covered it was minimised: it would sound into that call, and waits for a tap.
    if (wasPaused.current || (hasRun.current && calls.live)) player.load();
    else player.play();
    hasRun.current = true;
    return () => {
      const { phase, playing, starting } = player.state;
      wasPaused.current = isOnlyCovered() && phase === "ready" && !playing && !starting;
      player.unload({ keepsPlace: isOnlyCovered() });
    };
  }, [calls, player, runs]);

  const ready = phase === "ready";
  const hasFailed = phase === "missing" || phase === "refused";
  const toggle = () => ready && player.toggle();
  useSpaceBar(runs, toggle);
  // The second half of a double click would take the first one back.
  const taps = { onClick: onTap ?? (({ detail }: MouseEvent) => detail < 2 && toggle()) };
  return (
    <div className={styles.player} data-phase={phase} data-testid="video-player">
      <div className={styles.picture} {...taps}>
        {!hasFailed && poster}
        {/* biome-ignore lint/a11y/useMediaCaption: what people send has no captions */}
        <video ref={player.attach} playsInline disablePictureInPicture disableRemotePlayback />
      </div>
      {hasFailed && <div className={styles.failed}>{failed}</div>}
      {runs && !ready && !hasFailed && <ProgressRing size={36} stroke={3} label="Loading…" />}
      {!active && (
        <span className={styles.mark}>
          <Icon name="playArrow" size={40} />
        </span>
      )}
      {ready && (
        <TipButton
          label={playing ? "Pause" : "Play"}
          className={styles.mark}
          data-hidden={playing && !(onTap && showControls)}
          onClick={toggle}
        >
          <Icon name={playing ? "pause" : ended ? "replay" : "playArrow"} size={40} />
        </TipButton>
      )}
      {ready && showControls && (
        <div className={styles.progress}>
          <ScrubBar
            scrub={scrub}
            buffered={duration && buffered / duration}
            onSeek={(fraction) => player.seekTo(fraction)}
            testId="video-scrub"
          />
        </div>
      )}
    </div>
  );
}
