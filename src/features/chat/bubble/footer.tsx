/*
 * Shows a message's time, with a word before it if the message was edited, and a status icon on
 * the user's own. In an album the time comes from the one message given, while the status is
 * combined from all items.
 */
import { MediaAlbum } from "#records/media/media-album.ts";
import { isExpired } from "#records/relay-retention.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { bubbleTime } from "#ui/language/time-labels.ts";
import { tr } from "#ui/language/tr.ts";
import { Text } from "#ui/text/text.tsx";
import type { BubbleProps } from "./bubble-props.ts";
import styles from "./footer.module.css";
import { MessageStatusIcon } from "./message-status-icon.tsx";

/** When a message was written, and how far one of the user's has come. It is drawn again with its bubble. */
export function Footer({
  conversation,
  message,
  album,
}: Pick<BubbleProps, "conversation" | "message" | "album">) {
  // The clock is read only when the footer is drawn. `Bubble` watches for a new day and for
  // expiry, and so brings both up to date here.
  const { chatHistory, clock } = useAppState();
  const lang = useLang();
  const { deleted, edited, mine, status } = message;
  const time = bubbleTime(chatHistory.orderTime(message), clock.now(), lang);
  return (
    <span className={styles.footer} dir="ltr">
      <Text verbatim>{edited && !deleted ? `${lang.tx(tr("edited"))} · ${time}` : time}</Text>
      {mine && !deleted && (
        <MessageStatusIcon
          status={album ? MediaAlbum.combinedStatus(album) : status}
          size={13}
          expired={isExpired(conversation, message, clock.now())}
        />
      )}
    </span>
  );
}
