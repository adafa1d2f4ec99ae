import { type MouseEvent, useEffect, useMemo } from "react";
import type { PageProps } from "#core/pages.ts";
import type { PlayerState } from "#features/media/playing/player.ts";
import { ScrubBar, useScrub } from "#features/media/playing/scrub-bar.tsx";
import type { Source } from "#features/media/playing/sources.ts";
import { usePlayer } from "#features/media/playing/use-player.ts";
import { fmtDur } from "#features/media/recording-time.ts";
import { Broken } from "#features/media/viewer/viewer-page.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./call-video-player.module.css";

interface CallVideoPlayerProps extends PageProps {
  title: Words;
  source: Source;
  /** Without it, the recording must not leave Velmura. */
  onShare: (() => unknown) | undefined;
}

/** A recorded video call on a page of its own. It has no controls of the browser's, which would offer to save it. */
export function CallVideoPlayerScreen({ title, source, onShare }: CallVideoPlayerProps) {
  const here = usePlace();
  const lang = useLang();
  const options = useMemo(() => ({ kind: "call", source }) as const, [source]);
  const [player, state] = usePlayer(options);
  const { phase } = state;
  useEffect(() => {
    void player.play();
  }, [player]);
  const hasFailed = phase === "missing" || phase === "refused";
  const isReady = phase === "ready";
  const noMenu = (asked: MouseEvent) => asked.preventDefault();
  return (
    <div className={styles.page} role="dialog" aria-label={lang.say(title)} onContextMenu={noMenu}>
      {/* The second half of a double click would take the first one back. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the button below does the same by keyboard */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <div className={styles.picture} onClick={({ detail }) => isReady && detail < 2 && player.toggle()}>
        {hasFailed && <Broken />}
        {!hasFailed && !isReady && <ProgressRing size={36} stroke={3} label="Loading…" />}
        {/* biome-ignore lint/a11y/useMediaCaption: what people record has no captions */}
        <video ref={player.attach} playsInline disablePictureInPicture disableRemotePlayback />
      </div>
      <div className={styles.top}>
        <Text {...worded(title)} maxLines={1} className={styles.title} />
        {onShare && (
          <TipButton
            label="Share recording"
            className={styles.share}
            data-testid="call-video-share"
            onClick={() => attempt(here, onShare)}
          >
            <GradientIcon name="share" size={22} />
          </TipButton>
        )}
        <SheetCloseButton />
      </div>
      {isReady && (
        <CallPlaybackBar
          state={state}
          onToggle={() => player.toggle()}
          onSeek={(fraction) => player.seekTo(fraction)}
        />
      )}
    </div>
  );
}

interface PlaybackBarProps {
  state: PlayerState;
  onToggle: () => unknown;
  /** Given a point from 0 to 1. */
  onSeek: (fraction: number) => unknown;
}

function CallPlaybackBar({ state, onToggle, onSeek }: PlaybackBarProps) {
  const { duration, ended, playing, position } = state;
  // The thumb stays at the end, like the time beside it.
  const scrub = useScrub({ ...state, ended: false }, duration);
  // The picture follows the thumb while it is dragged.
  const onDrag: typeof scrub.onDrag = (fraction) => {
    scrub.onDrag(fraction);
    if (typeof fraction === "number") onSeek(fraction);
  };
  const isAtEnd = !playing && (ended || (duration > 0 && position >= duration - 0.2));
  async function toggle(): Promise<void> {
    if (isAtEnd) await onSeek(0);
    await onToggle();
  }
  return (
    <div className={styles.bar} data-testid="call-playback-bar">
      <TipButton
        label={playing ? "Pause" : "Play"}
        className={styles.toggle}
        data-testid="call-playback-toggle"
        onClick={toggle}
      >
        <Icon name={playing ? "pause" : isAtEnd ? "replay" : "playArrow"} size={26} />
      </TipButton>
      <Text verbatim className={styles.clock}>
        {fmtDur(Math.min(position, duration))}
      </Text>
      <ScrubBar
        scrub={{ ...scrub, onDrag }}
        onSeek={duration > 0 ? onSeek : undefined}
        testId="call-playback-seek"
      />
      <Text verbatim className={styles.clock} data-muted>
        {fmtDur(duration)}
      </Text>
    </div>
  );
}
