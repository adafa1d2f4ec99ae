import styles from "./handle-avatar.module.css";

/** The small face before a name. Its letter is drawn by the style, so that nobody copies it with a text. */
export function HandleAvatar({ label, size }: { label: string; size: number }) {
  const [initial = "?"] = label.replaceAll(":", "").trim();
  return (
    <span
      className={styles.avatar}
      style={{ width: size, height: size, fontSize: size * 0.55 }}
      data-initial={initial.toUpperCase()}
      aria-hidden="true"
    />
  );
}
