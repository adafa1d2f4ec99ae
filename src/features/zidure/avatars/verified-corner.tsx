import type { ReactNode } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { VerifiedBadge } from "../profiles/verified/verified-badge.tsx";
import styles from "./faces.module.css";

/** Below this size of the avatar nobody could make out the badge. */
const smallest = 24;

interface VerifiedCornerProps {
  /** The id of the @handle. */
  id: string | undefined;
  /** That of the avatar. */
  size: number;
  children: ReactNode;
}

/** An avatar with the badge of its @handle, if Velmura has verified that. */
export function VerifiedCorner({ id, size, children }: VerifiedCornerProps) {
  const kind = useApp(({ zidure }) => zidure.access.verified.of(id));
  if (!kind || size < smallest) return children;
  const badge = Math.min(Math.max(size * 0.34, 12), 30);
  const out = -0.12 * badge;
  return (
    <span className={styles.verified}>
      {children}
      <span className={styles.corner} style={{ insetInlineEnd: out, insetBlockEnd: out }}>
        <VerifiedBadge kind={kind} size={badge} ring />
      </span>
    </span>
  );
}
