/*
 * Draws a modal sheet with the messages pinned in one conversation, or a short line when there are
 * none. The sheet keeps no state of its own: the list comes from messagePins and each card works
 * out its words, writer and time from the app state. Unpinning goes back through messagePins as
 * well, so the pins have a single owner.
 */
import { shownWords } from "#features/safety/texts/shown-words.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { formatTime } from "#ui/language/time-labels.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetGrabber, showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { scrollable } from "#ui/scrollable.ts";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./pinned-sheet.module.css";

/**
 * The sheet is given no way to hand back a result, so a caller can wait for the promise but has
 * nothing to read from it.
 */
export function showPinnedSheet(here: Place, conversation: Conversation): Promise<unknown> {
  return showVelmuraModal(here, PinnedSheet, { conversation });
}

/** What the user has pinned in a chat, the newest first. */
function PinnedSheet({ conversation }: { conversation: Conversation }) {
  // toReversed makes a copy, so the array that pinnedIn returns keeps its order. Pins a, b, c are
  // drawn as c, b, a.
  const pinned = useApp(({ messagePins }) => messagePins.pinnedIn(conversation).toReversed());
  return (
    <div className={styles.sheet}>
      <SheetGrabber />
      <header className={styles.top}>
        <h2>
          <GradientIcon name="pushPin" size={20} />
          <Text>Pinned in this chat</Text>
        </h2>
        <Text as="p">
          Only you can see these. The other person is not told, and can pin something different.
        </Text>
      </header>
      {pinned.length === 0 ? (
        <Text as="p" className={styles.empty}>
          Nothing pinned yet.
        </Text>
      ) : (
        <ul ref={scrollable} className={styles.cards} data-scrolls>
          {pinned.map((message) => (
            <li key={message.id}>
              <PinnedCard conversation={conversation} message={message} />
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/**
 * One pinned message with its button. The words are cut at six lines and the line with writer and
 * time at one, so a long message can't fill the sheet.
 */
function PinnedCard({ conversation, message }: { conversation: Conversation; message: Message }) {
  const { chatHistory, clock, contacts, messagePins } = useAppState();
  const lang = useLang();
  const words = useApp((app) => shownWords(app, conversation, message));
  // The call toggles. It means unpin here because a card is drawn just for messages that are
  // pinned.
  const unpin = useAction(() => messagePins.togglePin(conversation, message));
  // This is the message's own place in time by the history's order, not the moment it was pinned.
  const time = formatTime(chatHistory.orderTime(message), clock.now(), lang);
  return (
    <SurfaceCard inset="10px 4px 10px 14px">
      <div className={styles.card}>
        <div className={styles.texts}>
          <Text as="p" verbatim maxLines={6} className={styles.preview}>
            {words}
          </Text>
          <Text as="p" verbatim maxLines={1} className={styles.from}>
            {`${contacts.writerOf(conversation, message)} · ${time}`}
          </Text>
        </div>
        <IconButton icon="pushPin" size={18} label="Unpin" className={styles.unpin} onClick={unpin.run} />
      </div>
    </SurfaceCard>
  );
}
