import type { MediaState } from "#features/media/receiving/downloads.ts";
import { fmtBytes } from "#features/media/size-text.ts";
import type { Message } from "#records/message.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./file-card.module.css";
import { fileLine } from "./media-texts.ts";

const signs = {
  local: "description",
  gone: "cloudOff",
  held: "download",
  noRoom: "storage",
  offered: "download",
  coming: "downloading",
} as const;

/** What is written in the place of a picture. Where it doesn't say what is wrong, it is the size. */
const offers: Record<"gone" | "held" | "noRoom" | "offered", { what?: string; todo: string }> = {
  gone: { what: "Unavailable", todo: "Tap to retry" },
  held: { todo: "Tap to download" },
  noRoom: { what: "No room", todo: "Tap to make room" },
  offered: { todo: "Tap to download" },
};

interface FileCardProps {
  message: Message;
  state: MediaState;
  /** From 0 to 1, while the file is on its way. */
  progress?: number | undefined;
  onTap?: (() => void) | undefined;
}

/** A file in a bubble. */
export function FileCard({ message, state, progress, onTap }: FileCardProps) {
  const mediaName = withoutBidi(message.mediaName);
  const Card = onTap ? "button" : "div";
  return (
    <Card className={styles.card} {...(onTap && { type: "button", onClick: onTap })}>
      <Icon name={signs[state]} size={30} />
      <span className={styles.words}>
        <Text verbatim={mediaName !== undefined} maxLines={2} className={styles.name}>
          {mediaName ?? "File"}
        </Text>
        <Text className={styles.line}>{fileLine(message, state, progress)}</Text>
      </span>
    </Card>
  );
}

interface PendingOrGoneProps {
  state: Exclude<MediaState, "local">;
  size: number | undefined;
  onFetch: () => void;
}

/** Stands in the place of a picture that isn't here, in the colour of the text around it. */
export function PendingOrGone({ state, size = 0, onFetch }: PendingOrGoneProps) {
  if (state === "coming")
    return (
      <span className={styles.coming}>
        <ProgressRing size={22} label="Downloading" />
      </span>
    );
  const { todo, what = size > 0 && fmtBytes(size) } = offers[state];
  return (
    <button type="button" className={styles.pending} onClick={onFetch}>
      <Icon name={signs[state]} size={22} />
      {what && <Text className={styles.what}>{what}</Text>}
      <Text>{todo}</Text>
    </button>
  );
}
