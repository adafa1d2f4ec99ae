import { useLang } from "../../language/lang-scope.tsx";
import { usePlace } from "../../over/place-scope.tsx";
import { IconButton } from "./icon-button.tsx";
import styles from "./scan-close-button.module.css";

/** The way out of a page that shows what the camera sees. */
export function ScanCloseButton() {
  const { leave } = usePlace();
  return (
    <IconButton
      icon="close"
      size={26}
      label="Close"
      aria-label={useLang().tx("Close scanner")}
      className={styles.button}
      onClick={() => leave?.()}
    />
  );
}
