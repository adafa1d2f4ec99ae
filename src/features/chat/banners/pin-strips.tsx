/*
 * Draws the pinned messages of a chat in up to two strips: one for a group's shared pins, and a
 * button for the user's own. Both take the last entry of their list as the preview and leave the
 * drawing to LastPin. An empty list gives undefined, and the strip is left out.
 */
import { useEffect } from "react";
import { shownWords } from "#features/safety/texts/shown-words.ts";
import type { Conversation } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { showPinnedSheet } from "../menu/pinned-sheet.tsx";
import styles from "./pin-strips.module.css";

/** What a group has pinned for all of its members. */
export function GroupPinsStrip({ conversation }: { conversation: Conversation }) {
  // A preview that reads "Pinned message" is the app's own phrase and goes to Text without
  // verbatim; other previews are shown word for word.
  const last = useApp(({ messagePins }) => {
    const pins = messagePins.pinnedForAll(conversation);
    const wireId = pins.at(-1);
    if (wireId === undefined) return undefined;
    const text = messagePins.pinnedPreview(conversation, wireId);
    return { text, verbatim: text !== "Pinned message", count: pins.length };
  });
  return (
    last && (
      <div className={styles.strip}>
        <LastPin {...last} />
      </div>
    )
  );
}

/** What the user has pinned for themselves. It leads to all of them. */
export function PinnedBar({ conversation }: { conversation: Conversation }) {
  const here = usePlace();
  const { app } = here;
  // Read so that the effect below runs again when the chat changes, even if the conversation is
  // still the same object.
  const rev = useApp(() => conversation.rev);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the chat may have changed a pinned message.
  useEffect(
    () => void app.aside("pins_fail", app.messagePins.readOlder(conversation)),
    [app, conversation, rev],
  );
  // Separate from the effect: this draws the pins known now, while readOlder runs without holding
  // up the strip.
  const last = useApp((app) => {
    const pinned = app.messagePins.pinnedIn(conversation);
    const message = pinned.at(-1);
    return message && { text: shownWords(app, conversation, message), verbatim: true, count: pinned.length };
  });
  return (
    last && (
      <button
        type="button"
        className={styles.bar}
        aria-haspopup="dialog"
        onClick={() => showPinnedSheet(here, conversation)}
      >
        <LastPin {...last} />
        <Icon name="chevronRight" size={18} />
      </button>
    )
  );
}

function LastPin({ text, verbatim, count }: { text: string; verbatim: boolean; count: number }) {
  // The number counts the pins that aren't previewed: with three pins the last is shown beside
  // "+2", and with one there is no number.
  return (
    <>
      <span className={styles.pin}>
        <Icon name="pushPin" size={15} label={useLang().tx("Pinned message")} />
      </span>
      <Text verbatim={verbatim} maxLines={1} className={styles.preview}>
        {text}
      </Text>
      {count > 1 && <Text verbatim className={styles.more}>{`+${count - 1}`}</Text>}
    </>
  );
}
