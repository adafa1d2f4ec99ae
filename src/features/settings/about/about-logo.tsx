import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import styles from "./about-logo.module.css";

/** The product's mark, in the place of a row's icon. */
export function AboutLogo() {
  return (
    <span className={styles.logo} data-testid="about-logo">
      <VelmuraLogo size={25.2} />
    </span>
  );
}
