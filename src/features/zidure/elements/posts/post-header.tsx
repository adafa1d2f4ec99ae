import type { ReactNode } from "react";
import { Text } from "#ui/text/text.tsx";
import styles from "./post-header.module.css";

interface V4PostHeaderProps {
  avatar: ReactNode;
  name: string;
  /** As CSS writes it. */
  nameColour?: string | undefined;
  handle?: string | undefined;
  age?: string | undefined;
  /** A further line below the name. */
  second?: ReactNode;
  onName?: (() => void) | undefined;
  nameTestId?: string;
  /** The badge of a verified @handle. */
  badge?: ReactNode;
  /** What stands at the end: marks, a button, a menu. */
  children?: ReactNode;
}

/** Who wrote a post, and when. */
export function V4PostHeader({
  avatar,
  name,
  nameColour,
  handle,
  age,
  second,
  onName,
  nameTestId,
  badge,
  children,
}: V4PostHeaderProps) {
  const shown = (
    <Text verbatim maxLines={1} dir="auto" style={{ color: nameColour }}>
      {name}
    </Text>
  );
  return (
    <div className={styles.header} data-lines={second ? 2 : 1}>
      {avatar}
      <div className={styles.texts}>
        <div className={styles.line}>
          {onName ? (
            <button type="button" className={styles.name} data-testid={nameTestId} onClick={onName}>
              {shown}
            </button>
          ) : (
            <span className={styles.name} data-testid={nameTestId}>
              {shown}
            </span>
          )}
          {badge}
          {handle && (
            <Text verbatim maxLines={1} className={styles.handle}>
              {handle}
            </Text>
          )}
          {age && (
            <Text verbatim className={styles.age}>
              {handle ? `· ${age}` : age}
            </Text>
          )}
        </div>
        {second}
      </div>
      {children}
    </div>
  );
}
