import styles from "./handle-avatar.module.css";

/** The small avatar before a name. CSS draws its letter, so that it isn't copied along with the text. */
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
