import type { ReactNode } from "react";
import { VelmuraLogo } from "../brand/velmura-logo.tsx";
import { Icon } from "../elements/icons/icon.tsx";
import { useLang } from "../language/lang-scope.tsx";
import { AvatarPhoto } from "./avatar-photo.tsx";
import styles from "./initials-avatar.module.css";
import { ScallopFrame } from "./scallop.tsx";

interface InitialsAvatarProps {
  size: number;
  /** Where their picture lies. Until it is seen, and without one, a sign stands in its place. */
  avatarPath?: string | undefined;
  group?: boolean;
  /** Velmura itself. */
  official?: boolean;
  /** A notebook for one matter. */
  focus?: boolean;
  online?: boolean;
  /** Drawn over their picture. */
  mood?: ReactNode;
}

/** Somebody's picture, or that of a group. */
export function InitialsAvatar({
  size,
  avatarPath,
  group = false,
  official = false,
  focus = false,
  online = false,
  mood,
}: InitialsAvatarProps) {
  const lang = useLang();
  const sign = official ? <VelmuraLogo size={size} /> : <Sign size={size} group={group} focus={focus} />;
  return (
    <span className={styles.avatar}>
      <ScallopFrame size={size}>
        <span className={styles.ground}>
          {avatarPath === undefined ? (
            sign
          ) : (
            <AvatarPhoto path={avatarPath} small={size <= 64} placeholder={sign} />
          )}
          {mood}
        </span>
      </ScallopFrame>
      {online && (
        <span
          className={styles.online}
          style={{ width: size * 0.28, height: size * 0.28 }}
          role="img"
          aria-label={lang.tx("Online")}
        />
      )}
    </span>
  );
}

function Sign({ size, group, focus }: { size: number; group: boolean; focus: boolean }) {
  if (group) return <Icon name="groups" size={size * 0.52} />;
  if (focus) return <Icon name="centerFocusStrong" size={size * 0.52} />;
  return <Icon name="person" size={size * 0.56} />;
}
