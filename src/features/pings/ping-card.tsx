/*
 * Draws one ping as a button that shows its name, how far off it is, its action, its moment and
 * its chat. It keeps no state: the time comes in as `now` and a tap goes out through `onTap`. When
 * `highlighted` turns true, an effect gives the button the focus and scrolls the nearest ancestor
 * marked `data-scrolls`.
 */
import { useEffect, useRef } from "react";
import type { Ping } from "#records/cards/ping.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./pings-view.module.css";
import { pingDistance, pingWhen } from "./time-texts.ts";
import { useChatOf } from "./use-chat-of.ts";

interface PingCardProps {
  ping: Ping;
  now: number;
  /** Also scrolls it into sight, and gives it the cursor. */
  highlighted: boolean;
  onTap: () => void;
}

export function PingCard({ highlighted, now, onTap, ping }: PingCardProps) {
  const lang = useLang();
  const { action, at, conversationId, done, id, name } = ping;
  const chat = useChatOf(conversationId);
  const card = useRef<HTMLButtonElement>(null);
  // Tied to `highlighted` alone, so a card that is drawn again because `now` moved on doesn't pull
  // the list back to itself.
  useEffect(() => {
    if (!highlighted) return;
    // Focusing would make the browser jump to the card, so that is held back and the smooth scroll
    // below does the moving.
    card.current?.focus({ preventScroll: true });
    const list = card.current?.closest<HTMLElement>("[data-scrolls]");
    // Leaves a fifth of the visible height above the card: with an offsetTop of 900 in a list 600
    // high, it scrolls to 780.
    list?.scrollTo({ top: (card.current?.offsetTop ?? 0) - 0.2 * list.clientHeight, behavior: "smooth" });
  }, [highlighted]);

  return (
    <button
      ref={card}
      type="button"
      className={styles.card}
      data-state={done ? "done" : at <= now ? "overdue" : "ahead"}
      data-highlighted={highlighted}
      data-testid={`ping-card-${id}`}
      onClick={onTap}
    >
      <span className={styles.sign}>
        <Icon name={done ? "check" : "notificationsActive"} size={20} />
      </span>
      <span className={styles.lines}>
        <span className={styles.title}>
          <Text verbatim maxLines={1} className={styles.name}>
            {name || lang.tx("Ping")}
          </Text>
          <Text verbatim className={styles.pill}>
            {done ? lang.tx("Done") : pingDistance(at, now, lang)}
          </Text>
        </span>
        {action && (
          <Text verbatim maxLines={2} className={styles.action}>
            {action}
          </Text>
        )}
        <span className={styles.facts}>
          <Icon name="schedule" size={14} />
          <Text verbatim maxLines={1} className={styles.when}>
            {pingWhen(at, now, lang)}
          </Text>
          {chat && <Icon name={chat.isNotebook ? "centerFocusStrong" : "chatBubbleOutline"} size={14} />}
          {chat && (
            <Text verbatim maxLines={1}>
              {chat.name}
            </Text>
          )}
        </span>
      </span>
    </button>
  );
}
