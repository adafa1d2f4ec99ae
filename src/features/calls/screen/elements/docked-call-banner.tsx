import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./docked-call-banner.module.css";

interface DockedCallBannerProps {
  title: string;
  /** None while it connects. */
  elapsed: string | undefined;
  video: boolean;
  muted: boolean;
  microphoneLost: boolean;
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
  onReturn,
  onMute,
  onEnd,
}: DockedCallBannerProps) {
  const lang = useLang();
  const isSilent = muted || microphoneLost;
  return (
    <section className={styles.bar} aria-label={lang.tx("Velmura call")} data-testid="docked-call-banner">
      <Icon name={video ? "videocam" : "call"} size={20} />
      {/* "Return" beside it does the same for the keyboard. */}
      <button
        type="button"
        tabIndex={-1}
        className={styles.title}
        data-testid="docked-call-title"
        onClick={onReturn}
      >
        {elapsed === undefined ? (
          <Text maxLines={1} slots={[title]}>
            {"{0} · connecting…"}
          </Text>
        ) : (
          <>
            <Text maxLines={1} verbatim>
              {title}
            </Text>
            <Text verbatim>{`· ${elapsed}`}</Text>
          </>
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
