/*
 * Draws one link as a card that holds no state of its own: the props decide all of it. Without a
 * preview it shows a progress ring and a line saying that one is being built; with one, the
 * picture or a sign, then the host and whatever title and description there are. The compact form
 * makes the sign smaller and leaves out the description.
 */
import type { LinkPreview } from "#records/cards/link-preview.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./link-card.module.css";

interface LinkCardProps {
  /** None while it is being built. */
  preview: LinkPreview | undefined;
  /** Names the host until the preview does. */
  url?: string | undefined;
  /** As it stands above the composer. */
  compact?: boolean;
  /** A card either closes or opens. */
  onClose?: (() => void) | undefined;
  onTap?: (() => void) | undefined;
  testId?: string;
}

/** What a link leads to. In a bubble it takes the colours of that side's cards. */
export function LinkCard({ preview, url = "", compact = false, onClose, onTap, testId }: LinkCardProps) {
  // HTML allows no button inside a button, so a caller gives `onTap` or `onClose`, not both.
  const Card = onTap ? "button" : "div";
  // Serves twice: in place of a picture that the preview lacks, and as what `BytesPicture` gets
  // for a broken one.
  const sign = <Icon name="link" size={compact ? 20 : 24} />;
  return (
    <Card
      className={onTap ? styles.opens : styles.card}
      {...(onTap && { type: "button", onClick: onTap, "data-once": true })}
      data-compact={compact}
      data-testid={testId}
    >
      <span className={styles.picture}>
        {!preview && <ProgressRing size={18} />}
        {preview && (preview.image ? <BytesPicture bytes={preview.image} broken={sign} /> : sign)}
      </span>
      <span className={styles.words}>
        <span className={styles.host}>
          <Icon name="language" size={12} />
          <Text verbatim maxLines={1} className={styles.site}>
            {preview?.host || (URL.canParse(url) ? new URL(url).hostname : "")}
          </Text>
        </span>
        {preview?.title && (
          <Text verbatim maxLines={2} dir="auto" className={styles.title}>
            {preview.title}
          </Text>
        )}
        {!compact && preview?.description && (
          <Text verbatim maxLines={2} dir="auto">
            {preview.description}
          </Text>
        )}
        {!preview && <Text>Building preview on this device…</Text>}
      </span>
      {onClose && <IconButton icon="close" size={18} label="Remove preview" onClick={onClose} />}
    </Card>
  );
}
