/*
 * Draws the preview of a public profile as a card with a face, names, an optional bio and a
 * footer. The texts come from the link preview, while the handle and the avatar code come from the
 * link. The face is the preview's picture if it has one, else the avatar that the code names, else
 * a letter.
 */
import type { LinkPreview } from "#records/cards/link-preview.ts";
import { AvatarPack } from "#records/zidure/avatar-pack.ts";
import type { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import { ScallopFrame } from "#ui/avatars/scallop.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./shared-profile-card.module.css";

/**
 * Loaded when first drawn, so chats without such an avatar don't fetch its code.
 */
const EchoPnAvatar = lazyView(() => import("#features/zidure/avatars/pack-avatar.tsx"), "EchoPnAvatar");

const pictureSize = 52;

interface SharedProfileCardProps {
  preview: LinkPreview;
  link: VelmuraProfileLink;
  onTap: () => void;
}

/** A public profile that somebody has shared. It takes the colours of the cards on its side of the chat. */
export function SharedProfileCard({ preview, link: { avatar, handle }, onTap }: SharedProfileCardProps) {
  const { description = "", image, title = "" } = preview;
  const tag = `@${handle}`;
  const bio = description === tag ? "" : withoutStart(description, `${tag} · `);
  const [first = ""] = title.replace("@", "").trim() || handle;
  // Stands in twice: when there is neither picture nor avatar, and when the picture's bytes turn
  // out broken.
  const initial = (
    <Text verbatim className={styles.initial}>
      {first.toUpperCase()}
    </Text>
  );
  return (
    <div className={styles.card}>
      <span className={styles.body}>
        {!image && AvatarPack.parse(avatar) ? (
          <span className={styles.face}>
            <EchoPnAvatar code={avatar} size={pictureSize} />
          </span>
        ) : (
          <ScallopFrame size={pictureSize}>
            {image ? <BytesPicture bytes={image} broken={initial} /> : initial}
          </ScallopFrame>
        )}
        <span className={styles.names}>
          <Text verbatim maxLines={1} className={styles.title}>
            {title}
          </Text>
          <Text verbatim maxLines={1}>
            {tag}
          </Text>
        </span>
        {bio && (
          <Text verbatim maxLines={3} dir="auto" className={styles.bio}>
            {bio}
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
        aria-label={useLang().tx("{0}. Open in Zidure", `${title}, ${tag}`)}
        onClick={onTap}
      />
    </div>
  );
}

/**
 * Cuts the start just where it matches exactly, and otherwise returns the whole text.
 */
function withoutStart(text: string, start: string): string {
  return text.startsWith(start) ? text.slice(start.length) : text;
}
