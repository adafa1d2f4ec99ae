/*
 * Draws the bar from its props alone and keeps no state: whatever the user taps goes back through
 * `onReturn`, `onMute` or `onEnd`. The middle shows either an open question or the title with its
 * time, and tapping it leads to the call's screen, where the question can be answered.
 */
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { noClickYet } from "#ui/gestures/no-click-yet.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./docked-call-banner.module.css";

interface DockedCallBannerProps {
  title: string;
  /** None while it connects. */
  elapsed: string | undefined;
  /**
   * Chooses the camera or the phone icon, but only while `isRecorded` is false, since the
   * recording sign takes the same place.
   */
  video: boolean;
  muted: boolean;
  microphoneLost: boolean;
  /** Stands in the place of the title until the user has answered it on the call's screen. */
  question: Words | undefined;
  isRecorded: boolean;
  onReturn: () => void;
  onMute: () => void;
  onEnd: () => void;
}

/** The bar of a call that goes on while the user is elsewhere in the application. */
export function DockedCallBanner({
  title,
  elapsed,
  video,
  muted,
  microphoneLost,
  question,
  isRecorded,
  onReturn,
  onMute,
  onEnd,
}: DockedCallBannerProps) {
  const lang = useLang();
  // Icon and `data-muted` treat both cases alike, and only the label tells them apart. "No mic"
  // wins when the microphone is lost and muted too, because "Unmute" would promise sound that
  // can't come.
  const isSilent = muted || microphoneLost;
  return (
    <section
      ref={noClickYet}
      className={styles.bar}
      aria-label={lang.tx("Velmura call")}
      data-testid="docked-call-banner"
    >
      {isRecorded ? (
        <Icon name="fiberManualRecord" size={20} label={lang.tx("Recording")} />
      ) : (
        <Icon name={video ? "videocam" : "call"} size={20} />
      )}
      {/* "Return" beside it does the same for the keyboard. */}
      <button
        type="button"
        tabIndex={-1}
        className={styles.title}
        data-testid="docked-call-title"
        onClick={onReturn}
      >
        {question ? (
          <Text {...worded(question)} role="alert" maxLines={2} className={styles.question} />
        ) : (
          <TitleAndTime title={title} elapsed={elapsed} />
        )}
      </button>
      <button type="button" className={styles.back} data-testid="docked-call-return" onClick={onReturn}>
        <Text>Return</Text>
      </button>
      <IconButton
        icon={isSilent ? "micOff" : "mic"}
        label={microphoneLost ? "No mic" : muted ? "Unmute" : "Mute"}
        className={styles.mute}
        data-muted={isSilent}
        data-testid="docked-call-mute"
        onClick={onMute}
      />
      <IconButton
        icon="callEnd"
        label="End call"
        className={styles.end}
        data-testid="docked-call-end"
        onClick={onEnd}
      />
    </section>
  );
}

/**
 * Only undefined counts as connecting. The title goes in through the slot "{0}", which keeps the
 * sentence one fixed text for every call.
 */
function TitleAndTime({ title, elapsed }: Pick<DockedCallBannerProps, "title" | "elapsed">) {
  if (elapsed === undefined)
    return (
      <Text maxLines={1} slots={[title]}>
        {"{0} · connecting…"}
      </Text>
    );
  // Two texts, so that the limit of one line applies to the title and not to the time. With "Ada"
  // and "04:07" they read "Ada" and "· 04:07".
  return (
    <>
      <Text maxLines={1} verbatim>
        {title}
      </Text>
      <Text verbatim>{`· ${elapsed}`}</Text>
    </>
  );
}
