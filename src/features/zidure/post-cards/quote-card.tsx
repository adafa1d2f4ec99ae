/*
 * Draws a quoted post as a small card with its source, title, text and first picture. A missing
 * post ends early with a notice; otherwise the same content goes into a button or a plain box,
 * depending on whether a tap was given.
 */
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import { PublicPicture } from "../media/public-picture.tsx";
import styles from "./quote-card.module.css";
import type { EchoQuoteData } from "./quote-data.ts";

interface EchoQuoteCardProps {
  quote: EchoQuoteData;
  onTap?: (() => void) | undefined;
}

/** A post inside another one. */
export function EchoQuoteCard({ quote, onTap }: EchoQuoteCardProps) {
  const testId = `quote-${quote.postId}`;
  // Comes before anything else is read, since a missing quote has only its ids filled in. It
  // cannot be tapped, even when onTap is given.
  if (quote.missing)
    return (
      <div className={styles.card} data-testid={testId}>
        <Text className={styles.missing}>This post is no longer available.</Text>
      </div>
    );
  const { author, cut, echoName, image, title } = quote;
  // Line breaks become single spaces, so "One\n\ntwo" reads "One two" and blank lines don't use up
  // the five that are shown.
  const body = quote.body.replace(/\s+/g, " ").trim();
  // Made of spans because it may end up in a button, where block elements are not allowed.
  const inside = (
    <>
      <span className={styles.texts}>
        <Text verbatim maxLines={1} className={styles.from}>
          {author && author !== echoName ? `${author} · ${echoName}` : echoName}
        </Text>
        {title && (
          <Text verbatim maxLines={2} className={styles.title}>
            {title}
          </Text>
        )}
        {body && (
          <Text verbatim maxLines={5} className={styles.body}>
            {cut ? `${body}…` : body}
          </Text>
        )}
      </span>
      {image && (
        <span className={styles.picture}>
          <PublicPicture address={image} broken={<Icon name="image" size={22} />} />
        </span>
      )}
    </>
  );
  if (!onTap)
    return (
      <div className={styles.card} data-testid={testId}>
        {inside}
      </div>
    );
  return (
    <button type="button" className={`${styles.card} ${styles.tap}`} data-testid={testId} onClick={onTap}>
      {inside}
    </button>
  );
}
