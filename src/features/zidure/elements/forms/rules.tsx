import styles from "./rules.module.css";

/** Divides what follows each other on a page. */
export function V4Hairline() {
  return <div className={styles.line} />;
}

/** Divides the posts of a feed. */
export function V4Band() {
  return <div className={styles.line} data-testid="v4-band" />;
}
