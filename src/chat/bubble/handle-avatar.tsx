import { ScallopClipper } from "../../ui/avatars/scallop.tsx";
import styles from "./handle-avatar.module.css";

/** The small face before a name. Its letter is drawn by the style, so that nobody copies it with a text. */
export function HandleAvatar({ label, size }: { label: string; size: number }) {
  const [initial = "?"] = label.replaceAll(":", "").trim();
  return (
    <span className={styles.avatar} aria-hidden="true">
      <ScallopClipper size={size}>
        <span
          className={styles.face}
          style={{ fontSize: size * 0.55 }}
          data-initial={initial.toUpperCase()}
        />
      </ScallopClipper>
    </span>
  );
}
