import type { ReactNode } from "react";
import { GradientIcon } from "../elements/buttons/gradient.tsx";
import { Icon } from "../elements/icons/icon.tsx";
import { useLang } from "../language/lang-scope.tsx";
import styles from "./handle-name.module.css";

/** The ":" with which every :Handle begins, as an icon. */
export function HandleGlyph({ size }: { size: number }) {
  return (
    <span className={styles.glyph} style={{ width: size, height: size, fontSize: size * 1.15 }}>
      :
    </span>
  );
}

interface HandleBadgesProps {
  verified?: boolean;
  starred?: boolean;
  official?: boolean;
  size: number;
  /** The space between the name and the badges. */
  gap: number;
}

/** The badges after a name, such as the one for a verified contact. */
function HandleBadges({ verified = false, starred = false, official = false, size, gap }: HandleBadgesProps) {
  const lang = useLang();
  if (!verified && !starred) return null;
  const Verified = official ? GradientIcon : Icon;
  return (
    <span className={styles.badges} style={{ marginInlineStart: gap, gap: size * 0.22 }}>
      {verified && <Verified name="verified" size={size} label={lang.tx("Verified")} />}
      {starred && (
        <span className={styles.star}>
          <Icon name="star" size={size} label={lang.tx("Starred")} />
        </span>
      )}
    </span>
  );
}

/** A name and its badges, which stay in sight when the name is too long. */
export function HandleName({ children, ...badges }: HandleBadgesProps & { children: ReactNode }) {
  return (
    <span className={styles.name}>
      {children}
      <HandleBadges {...badges} />
    </span>
  );
}
