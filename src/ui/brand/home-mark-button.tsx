/*
 * Wraps the logo in a button that calls goHome on the app of the place around it, so it has to be
 * drawn where usePlace finds one.
 */
import { TipButton } from "../over/notices/tip-button.tsx";
import { usePlace } from "../over/place-scope.tsx";
import styles from "./home-mark-button.module.css";
import { VelmuraLogo } from "./velmura-logo.tsx";

/** The way home from any page. */
export function HomeMarkButton() {
  const { app } = usePlace();
  return (
    <TipButton
      className={styles.button}
      label="Home"
      data-testid="home-mark"
      onClick={() => app.navigation.goHome()}
    >
      <VelmuraLogo size={30} />
    </TipButton>
  );
}
