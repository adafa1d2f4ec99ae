/*
 * A logo button that closes all open pages through the `app` of its place. The translated "Home"
 * is both its accessible name and its tip.
 */
import styles from "./home-mark-button.module.css";
import { useLang } from "./lang-scope.tsx";
import { usePlace } from "./place-scope.tsx";
import { VelmuraLogo } from "./velmura-logo.tsx";

/** The way home from any page. */
export function HomeMarkButton() {
  const { app } = usePlace();
  const said = useLang().tx("Home");
  return (
    <button
      type="button"
      className={styles.button}
      aria-label={said}
      data-tip={said}
      data-testid="home-mark"
      onClick={() => app.pages.closeAll()}
    >
      <VelmuraLogo size={30} />
    </button>
  );
}
