import type { MouseEvent } from "react";
import { type Conversation, isGone } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./pager-pending.module.css";

interface PagerPendingProps {
  message: Message;
  /** Without it, no download is offered. */
  conversation: Conversation | undefined;
  /** A tap anywhere but on the offer. */
  onTap?: (() => void) | undefined;
}

const mebibyte = 1_048_576;

/** A black page in the place of a photo or a video that isn't on this device. */
export function PagerPending({ message, conversation, onTap }: PagerPendingProps) {
  const here = usePlace();
  const gone = useApp(({ media }) => media.downloads.stateOf(message) === "gone");
  const download = useAction(async (chat: Conversation) => {
    const isHere = await here.app.media.downloads.ensureMediaLocal(chat, message);
    // The download may outlast what it was for. The error is shown only if the file is still
    // missing, the place is still there and the message hasn't gone meanwhile.
    if (isHere || here.gone || isGone(chat, message)) return;
    showVelmuraSnack(here, "Could not download it — check your connection and try again.", { kind: "error" });
  });
  const { mediaKind, mediaSize = 0 } = message;
  const missing = mediaKind === "video" ? "Video not downloaded" : "Photo not downloaded";
  const notice = (
    <>
      <Icon name={gone ? "cloudOff" : "download"} size={40} />
      <Text className={styles.title}>{gone ? "Unavailable" : missing}</Text>
      {mediaSize > 0 && <Text>{sizeText(mediaSize)}</Text>}
    </>
  );
  // Clicks on the button bubble up to here too. `closest` then finds the button and `??` stops, so
  // a download doesn't also count as a tap on the page.
  const taps = { onClick: ({ target }: MouseEvent) => (target as Element).closest("button") ?? onTap?.() };
  return (
    <div className={styles.page} {...taps}>
      {conversation ? (
        <button
          type="button"
          className={styles.offer}
          aria-disabled={download.busy}
          onClick={() => download.run(conversation)}
        >
          {download.busy ? (
            <ProgressRing size={36} stroke={3} label="Downloading" />
          ) : (
            <>
              {notice}
              <Text>{gone ? "Tap to retry" : "Tap to download"}</Text>
            </>
          )}
        </button>
      ) : (
        <div className={styles.notice}>{notice}</div>
      )}
    </div>
  );
}

function sizeText(size: number): string {
  // 1,572,864 bytes give "1.5 MB" and 512,000 give "500 KB". One byte short of a mebibyte still
  // counts as kilobytes and rounds to "1024 KB".
  return size >= mebibyte ? `${(size / mebibyte).toFixed(1)} MB` : `${Math.round(size / 1024)} KB`;
}
