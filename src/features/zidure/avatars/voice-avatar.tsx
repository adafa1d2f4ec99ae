import { AvatarPack } from "#records/zidure/avatar-pack.ts";
import { ScallopFrame } from "#ui/avatars/scallop.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { addresses } from "../service/echo-api.ts";
import { EchoAvatarPhoto } from "./echo-avatar-photo.tsx";
import styles from "./faces.module.css";
import { EchoPnAvatar } from "./pack-avatar.tsx";
import { VerifiedCorner } from "./verified-corner.tsx";
import { WaveMark } from "./wave-mark.tsx";

/** The face that every new @handle begins with. */
export const voiceStarter = "paw:0";

interface VoiceAvatarProps {
  /** A face from the pack. */
  pav?: string | undefined;
  /** The @handle's id and the version of its photo. */
  id?: string | undefined;
  avatar?: string | undefined;
  /** Is drawn when they have neither. */
  tag?: string | undefined;
  size: number;
}

/** The picture of an @handle. */
export function VoiceAvatar({ pav, id, avatar, tag = "", size }: VoiceAvatarProps) {
  const drawn = AvatarPack.parse(pav) ? (
    <EchoPnAvatar code={pav} size={size} />
  ) : tag.length >= 5 ? (
    <WaveMark mark={tag} size={size} />
  ) : (
    <EchoOrb icon="recordVoiceOver" size={size} />
  );
  return (
    <VerifiedCorner id={id} size={size}>
      {id && avatar ? (
        <EchoAvatarPhoto address={addresses.avatar(id, avatar)} size={size} fallback={drawn} />
      ) : (
        drawn
      )}
    </VerifiedCorner>
  );
}

/** Stands for an echo without a picture. */
export function EchoOrb({ icon, size, quiet = false }: { icon: IconName; size: number; quiet?: boolean }) {
  return (
    <ScallopFrame size={size}>
      <span className={styles.orb} data-quiet={quiet}>
        <Icon name={icon} size={size * 0.6} />
      </span>
    </ScallopFrame>
  );
}
