import { Text } from "../text/text.tsx";
import styles from "./launch-art.module.css";
import { VelmuraLogo } from "./velmura-logo.tsx";

/** What one sees while Velmura starts. */
export function LaunchArt() {
  return (
    <div className={styles.art}>
      <div className={styles.mark}>
        <VelmuraLogo size={136} />
      </div>
      <Text verbatim className={styles.name ?? ""}>
        Velmura
      </Text>
    </div>
  );
}
