/*
 * Draws the preview of a shared post as a card: a picture if there is one, the title, the
 * description and a line that says where it opens. The card itself does nothing on a click; an
 * empty button at its end calls onTap, and has its spoken name from the title. The component keeps
 * no state, so what it shows follows from its props.
 */
import type { LinkPreview } from "#records/cards/link-preview.ts";
import type { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./shared-post-card.module.css";

interface SharedPostCardProps {
  preview: LinkPreview;
  /**
   * Gives the card its test id, and says whether the post is a video. The play mark lies within
   * the picture, so a video without an image shows none.
   */
  link: VelmuraPostLink;
  onTap: () => void;
}

/** A post of Zidure that somebody has shared. In a bubble it takes the colours of that side's cards. */
export function SharedPostCard({
  preview: { description, image, title = "" },
  link,
  onTap,
}: SharedPostCardProps) {
  return (
    <div className={styles.card} data-testid={`echo-post-card-${link.postId}`}>
      {image && (
        <span className={styles.picture} data-testid="echo-post-card-picture">
          <BytesPicture bytes={image} broken={null} />
          {link.video && (
            <span className={styles.play} data-testid="echo-post-card-play">
              <Icon name="playArrow" size={30} />
            </span>
          )}
        </span>
      )}
      <span className={styles.words}>
        <span className={styles.title}>
          <Icon name="graphicEq" size={16} />
          <Text verbatim maxLines={1} dir="auto">
            {title}
          </Text>
        </span>
        {description && (
          <Text verbatim maxLines={4} dir="auto">
            {description}
          </Text>
        )}
      </span>
      <span className={styles.footer}>
        <Icon name="openInNew" size={15} />
        <Text>Open in Zidure</Text>
      </span>
      <button
        type="button"
        className={styles.open}
        data-once
        aria-label={useLang().tx("{0}. Open in Zidure", title)}
        onClick={onTap}
      />
    </div>
  );
}
