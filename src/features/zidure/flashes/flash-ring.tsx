import type { VoiceRef } from "#records/zidure/public-post.ts";
import { useApp } from "#ui/app-scope.tsx";
import { InitialsAvatar } from "#ui/avatars/initials-avatar.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { VoiceAvatar } from "../avatars/voice-avatar.tsx";
import styles from "./flash-ring.module.css";

const size = 46;

interface FlashRingProps {
  of: Pick<VoiceRef, "id" | "pav" | "avatar">;
  /** Whether the user has seen all of their Flashes. */
  ring: "unseen" | "seen";
}

/** The picture of an @handle with Flashes. */
export function FlashRing({ of: { avatar, id, pav }, ring }: FlashRingProps) {
  return (
    <span className={styles.ring} data-ring={ring} data-testid={`v4-flash-ring-${ring}`}>
      <VoiceAvatar avatar={avatar} id={id} pav={pav} size={size} />
    </span>
  );
}

/** The user's own picture, which never counts as unseen. With `adds`, it is where they add a Vazad. */
export function MyFlashRing({ adds = false, always = false }: { adds?: boolean; always?: boolean }) {
  const { hasAny, me } = useApp(({ zidure: { flashes, profile } }) => ({
    hasAny: flashes.mine.length > 0,
    me: profile.ownVoice,
  }));
  const ring = hasAny || always ? "seen" : "none";
  return (
    <span className={styles.ring} data-ring={ring} data-testid={`v4-flash-ring-${ring}`}>
      {me ? (
        <VoiceAvatar id={me.id} pav={me.pav} avatar={me.avatar} size={size} />
      ) : (
        <InitialsAvatar size={size} />
      )}
      {adds && (
        <span className={styles.add}>
          <Icon name="add" size={14} />
        </span>
      )}
    </span>
  );
}
