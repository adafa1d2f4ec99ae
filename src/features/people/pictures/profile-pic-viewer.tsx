/*
 * Fills the window with one profile picture and turns what the user does there into at most one
 * answer. The page's `close` carries that answer: the buttons in the footer call it with a value,
 * while a tap on the picture calls it with none. Nothing is sent from here; whoever opened the
 * page awaits the answer and acts on it, and `openHandleAvatar` does nothing further when there is
 * none.
 */
import type { PageProps } from "#core/pages.ts";
import { GalleryZoom } from "#features/media/viewer/gallery-zoom.tsx";
import { Broken, ViewerPage } from "#features/media/viewer/viewer-page.tsx";
import type { Conversation } from "#records/conversation.ts";
import { quickReactions } from "#records/reactions.ts";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { AvatarPhoto } from "#ui/avatars/avatar-photo.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { showFullEmojiPicker } from "#ui/emoji/emoji-sheet.ts";
import { ReactionChip, ReactionPlus } from "#ui/emoji/reaction-buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./profile-pic-viewer.module.css";

export interface ProfilePicViewerProps {
  /** None when there is no picture on this device. */
  avatarPath: string | undefined;
  /** None for a user without a :Handle. */
  viewerTitle: string | undefined;
  /** None for the user's own picture. */
  conversation?: Conversation;
  /**
   * Left out for the user's own picture, which hides the footer. `openHandleAvatar` sets it only
   * where the picture is here and the gate admits the account.
   */
  canAnswer?: boolean;
}

/** What the user wants to say to the picture. */
export type AvatarAnswer = "reply" | { emoji: string };

/** A profile picture that fills the window. */
export function ProfilePicViewer({
  avatarPath,
  viewerTitle,
  conversation,
  canAnswer,
  close,
}: ProfilePicViewerProps & PageProps<AvatarAnswer>) {
  const header = (
    <div className={styles.header}>
      <Text as="h1" verbatim={viewerTitle !== undefined} maxLines={1} className={styles.title}>
        {viewerTitle ?? "You"}
      </Text>
      <SheetCloseButton />
    </div>
  );
  // The tap is wrapped so that no argument of it can end up as the answer. Without a path,
  // `Avatar` stands in, and its `conversation` is undefined too when the user's own picture isn't
  // here.
  return (
    <ViewerPage label="Profile photo" header={header} footer={canAnswer && <AvatarActions answer={close} />}>
      <GalleryZoom onTap={() => close()}>
        <div className={styles.picture} data-testid="avatar-viewer">
          {avatarPath ? (
            <AvatarPhoto path={avatarPath} fit="contain" placeholder={<Broken />} />
          ) : (
            <Avatar of={conversation} size={220} />
          )}
        </div>
      </GalleryZoom>
    </ViewerPage>
  );
}

function AvatarActions({ answer }: { answer: (answer: AvatarAnswer) => void }) {
  const here = usePlace();

  // The page may go while the picker is open, so `here.gone` is checked after the wait. Without a
  // choice the viewer stays open.
  async function pickAny(): Promise<void> {
    const emoji = await showFullEmojiPicker(here);
    if (emoji && !here.gone) answer({ emoji });
  }

  return (
    <div className={styles.actions}>
      <fieldset className={styles.reactions} aria-label={useLang().tx("Reactions")}>
        {quickReactions.map((emoji) => (
          <ReactionChip key={emoji} emoji={emoji} onTap={() => answer({ emoji })} />
        ))}
        <span className={styles.divider} />
        <ReactionPlus onTap={pickAny} />
      </fieldset>
      <button type="button" className={styles.reply} onClick={() => answer("reply")}>
        <Icon name="reply" size={20} />
        <Text>Reply to photo</Text>
      </button>
    </div>
  );
}
