import { useState } from "react";
import { Icon } from "./icon.tsx";
import styles from "./initials-avatar.module.css";
import { useLang } from "./lang-scope.tsx";
import { ScallopFrame } from "./scallop.tsx";
import { VelmuraLogo } from "./velmura-logo.tsx";

interface InitialsAvatarProps {
  size: number;
  /** Where their picture can be read; until it is there, and without one, a sign stands in its place. */
  picture?: string | undefined;
  group?: boolean;
  /** Velmura itself. */
  official?: boolean;
  /** A notebook for one matter. */
  focus?: boolean;
  online?: boolean;
}

/** Somebody's picture, or that of a group. */
export function InitialsAvatar({
  size,
  picture,
  group = false,
  official = false,
  focus = false,
  online = false,
}: InitialsAvatarProps) {
  const lang = useLang();
  const [broken, setBroken] = useState<string>();
  return (
    <span className={styles.avatar}>
      <ScallopFrame size={size}>
        <span className={styles.ground}>
          {official ? <VelmuraLogo size={size} /> : <Sign {...{ size, group, focus }} />}
          {picture !== undefined && picture !== broken && (
            <img className={styles.picture} src={picture} alt="" onError={() => setBroken(picture)} />
          )}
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
