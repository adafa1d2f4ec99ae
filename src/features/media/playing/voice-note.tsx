import { type ReactNode, useEffect, useEffectEvent } from "react";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { fmtDur } from "../recording-time.ts";
import { ScrubBar, useScrub } from "./scrub-bar.tsx";
import { messageSource } from "./sources.ts";
import { usePlayer } from "./use-player.ts";
import styles from "./voice-note.module.css";

interface VoiceNoteProps {
  message: Message;
  /** For a tap on a note that isn't here. */
  onRetry: () => void;
  /** Hands a note that the browser can't play to another program. */
  onOpen: () => void;
  /** The message's time and status. */
  footer: ReactNode;
}

/** How the card looks in each state. Without a line of its own, it shows the time. */
const looks = {
  gone: {
    label: "Download voice note again",
    line: "Unavailable · tap to retry",
    sign: <Icon name="cloudOff" size={30} />,
  },
  coming: { label: "Play voice note", line: "Voice note", sign: <ProgressRing size={26} /> },
  unplayable: {
    label: "Open voice note",
    line: "Opens in another app",
    sign: <Icon name="openInNew" size={28} />,
  },
  offered: {
    label: "Download voice note",
    line: "Tap to download",
    sign: <Icon name="download" size={28} />,
  },
  noRoom: { label: "Make room", line: "No room", sign: <Icon name="storage" size={28} /> },
  playing: { label: "Pause voice note", line: undefined, sign: <Icon name="pauseCircle" size={34} /> },
  paused: { label: "Play voice note", line: undefined, sign: <Icon name="playCircle" size={34} /> },
};

/** A voice note in a bubble. It is loaded as soon as it is drawn, so that it can tell its length. */
export function VoiceNote({ message, onRetry, onOpen, footer }: VoiceNoteProps) {
  const app = useAppState();
  const file = useApp(({ media }) => media.downloads.stateOf(message));
  const [player, state] = usePlayer({ kind: "voice", source: messageSource(app, message) });
  const scrub = useScrub(state, state.duration);
  const unplayable = state.phase === "refused";
  const logUnplayable = useEffectEvent(() => {
    app.log("media", "voice_unplayable", { ext: /\.(\w{1,5})$/.exec(message.mediaName ?? "")?.[1] ?? "" });
  });
  useEffect(() => {
    if (file !== "local") return;
    player.load();
    return () => player.unload();
  }, [file, player]);
  useEffect(() => {
    if (unplayable) logUnplayable();
  }, [unplayable]);

  function lookOf(): keyof typeof looks {
    if (file !== "local") return file === "held" ? "offered" : file;
    if (unplayable) return "unplayable";
    return state.playing ? "playing" : "paused";
  }

  const look = lookOf();
  const { label, line, sign } = looks[look];
  const toggle = () => player.toggle();
  const action = {
    gone: onRetry,
    offered: onRetry,
    noRoom: onRetry,
    coming: undefined,
    unplayable: onOpen,
    playing: toggle,
    paused: toggle,
  }[look];
  const seek = (fraction: number) => player.playFrom(fraction);
  return (
    <div className={styles.card} data-look={look}>
      {/* biome-ignore lint/a11y/useMediaCaption: what people send has no captions */}
      <audio ref={player.attach} />
      <button
        type="button"
        className={styles.button}
        aria-label={useLang().tx(label)}
        disabled={!action}
        onClick={action}
      >
        {sign}
      </button>
      <ScrubBar scrub={scrub} onSeek={line ? undefined : seek} testId="voice-scrub" />
      <Icon name="volumeUp" size={16} />
      <div className={styles.below}>
        <Text verbatim={!line}>{line ?? fmtDur(scrub.isUnderWay ? scrub.shown : scrub.total)}</Text>
        {footer}
      </div>
    </div>
  );
}
