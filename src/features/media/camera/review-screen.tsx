/*
 * Lets the user look at a capture, mark it for one view, trim it if it is a video, and send or
 * discard it. The mark and the trim are state of the screen, while the `Review` does the cutting
 * and remembers which cut has failed. A trim goes from the bar up to the screen's state, and on
 * Send into `review.send`, whose result closes the page. Without a result the page stays and says
 * so, and the next Send for the same cut gives the whole file.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { ChosenFile } from "#platform/platform.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { useInSight } from "#ui/reach.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useKeptPage, useNoWayBack } from "#ui/use-way-back.ts";
import { VideoTrimBar } from "../composing/video-trim-bar.tsx";
import { usePlayer } from "../playing/use-player.ts";
import styles from "./camera.module.css";
import { RoundButton } from "./camera-buttons.tsx";
import type { Captured, Review, Trim } from "./review.ts";

const cropFailed = "Could not crop the photo. Send again to send all that the camera saw.";
const trimFailed = "Could not trim the video. Send again to send all of it.";

interface ReviewProps {
  review: Review;
  viewOnce?: boolean;
  trim?: Trim | undefined;
  /** It was just taken and lies nowhere else, so only "Discard" leads away. */
  isOnlyCopy?: boolean;
  /** Everybody may see it, so it can't be for once only. */
  isPublic?: boolean;
}

/** Shows a capture before it is sent. It closes with nothing when the user discards it. */
export function ReviewScreen({
  review,
  viewOnce: wasOnce = false,
  trim: before,
  isOnlyCopy = false,
  isPublic = false,
  close,
}: ReviewProps & PageProps<Captured>) {
  const lang = useLang();
  const [viewOnce, setViewOnce] = useState(wasOnce);
  useNoWayBack(isOnlyCopy);
  useKeptPage(isOnlyCopy);
  // Stays undefined until the bar reports a range, and a video without one is sent whole.
  const [trim, setTrim] = useState(before);
  const [hasFailed, setFailed] = useState(false);
  // A photo is drawn from its bytes and needs no address. A video's is made in an effect, so the
  // first drawing has none yet.
  const address = useAddress(review.photo ? undefined : review.file);
  // A ref, because `send` reads the signal again after waiting, when the screen may have gone.
  const shown = useRef<AbortSignal>(undefined);
  const page = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Made in the effect and not in the drawing, so that an effect which runs anew gets a signal
    // that isn't aborted yet.
    const over = new AbortController();
    shown.current = over.signal;
    // The shutter, which had the focus, is gone.
    page.current?.focus();
    return () => over.abort();
  }, []);

  const send = useAction(async () => {
    const captured = await review.send(viewOnce, trim, shown.current);
    // A screen that has gone must neither close its page again nor take the aborted trim for a
    // failure.
    if (shown.current?.aborted) return;
    if (captured) close(captured);
    else setFailed(true);
  });

  // `Review` compares trims by identity, not by their numbers. The state therefore keeps the same
  // object from one Send to the next, and a new one from the bar is cut afresh instead of being
  // sent whole. The notice goes too, as its promise held for the old trim only.
  function changeTrim(next: Trim): void {
    setTrim(next);
    setFailed(false);
  }

  /** Sends by Enter. Held down on the shutter, the key must not send what it has just taken. */
  function sendByEnter({ currentTarget, key, repeat, target }: KeyboardEvent): void {
    // Enter on a button inside bubbles up to here as well. Without the check of the target, Enter
    // on "Discard" would also send.
    if (key === "Enter" && !repeat && target === currentTarget) send.run();
  }

  return (
    <div
      ref={page}
      className={styles.page}
      role="dialog"
      tabIndex={-1}
      aria-label={lang.tx("Review")}
      onKeyDown={sendByEnter}
    >
      <div className={styles.middle} inert={send.busy}>
        {review.photo && <BytesPicture bytes={review.photo} testId="camera-review-photo" />}
        {address && <ReviewVideo address={address} trim={trim} onTrim={changeTrim} />}
      </div>
      {send.busy && (
        <div className={`${styles.middle} ${styles.veil}`}>
          <ProgressRing size={36} label="Loading…" />
        </div>
      )}
      <div className={styles.top}>
        {isPublic ? (
          <span />
        ) : (
          <button
            type="button"
            className={styles.once}
            aria-pressed={viewOnce}
            disabled={send.busy}
            onClick={() => setViewOnce(!viewOnce)}
          >
            <Icon name={viewOnce ? "localFireDepartment" : "localFireDepartmentOutlined"} size={18} />
            <Text>One-time</Text>
          </button>
        )}
        <RoundButton icon="close" label="Discard" data-testid="camera-review-close" onClick={() => close()} />
      </div>
      {hasFailed && (
        <Text as="p" role="alert" className={`${styles.prompt} ${styles.failure}`}>
          {review.photo ? cropFailed : trimFailed}
        </Text>
      )}
      <div className={styles.bottom}>
        <button type="button" className={styles.send} aria-disabled={send.busy} onClick={send.run}>
          <Icon name="send" size={20} />
          <Text>Send</Text>
        </button>
      </div>
    </div>
  );
}

interface ReviewVideoProps {
  address: string;
  trim: Trim | undefined;
  onTrim: (trim: Trim) => void;
}

/**
 * Plays the film in a loop and puts the trim bar below it. The bar speaks in milliseconds, the
 * player seeks by a fraction of the length: 3000 ms of 12,000 is 0.25.
 */
function ReviewVideo({ address, trim, onTrim }: ReviewVideoProps) {
  const { front } = useAppState().program.platform;
  const [player, { duration, phase }] = usePlayer({
    kind: "video",
    loop: true,
    source: { open: async () => address },
  });
  const inSight = useInSight();
  // The film stays silent during a call, even if the user's window is in front.
  const inCall = useApp(({ calls }) => calls.live !== undefined);
  // The player counts in seconds. While this is 0 there is no trim bar, so `onSeek` never divides
  // by zero.
  const durationMs = Math.round(duration * 1000);
  useEffect(() => {
    // A recording that ended because its window was hidden, or a call covered it, doesn't begin to sound from there.
    const playWhenSeen = () => void (front.visible && inSight ? player.play() : player.pause());
    // Once for how things stand now. `follow` then calls it for later changes, and what it returns
    // ends that with the effect.
    playWhenSeen();
    return front.follow(playWhenSeen);
  }, [front, inSight, player]);
  // A film that can't be played here can still be sent, so an icon and a line of text take its
  // place.
  const isRefused = phase === "refused";
  return (
    <>
      {isRefused && (
        <>
          <Icon name="videocam" size={48} />
          <Text>Video ready to send</Text>
        </>
      )}
      {/* Without its element, the player would forget that it was refused. */}
      <video
        ref={player.attach}
        hidden={isRefused}
        className={styles.video}
        playsInline
        muted={inCall}
        data-testid="camera-review-video"
      />
      {durationMs > 0 && (
        <div className={styles.trim}>
          <VideoTrimBar
            address={address}
            durationMs={durationMs}
            initial={trim}
            onChanged={(startMs, endMs) => onTrim({ durationMs, startMs, endMs })}
            onSeek={(ms) => player.seekTo(ms / durationMs)}
          />
        </div>
      )}
    </>
  );
}

/** Whatever the file calls itself, the address says that it is a video. */
function useAddress(file: ChosenFile | undefined): string | undefined {
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    if (!file) return;
    // The slice spans the whole file and changes its type alone, so a WebM recording gets the same
    // label.
    const made = URL.createObjectURL(file.content.slice(0, file.size, "video/mp4"));
    setAddress(made);
    // An address keeps its content in memory until it is revoked. The player and the trim bar
    // can't load from it afterwards.
    return () => URL.revokeObjectURL(made);
  }, [file]);
  return address;
}
