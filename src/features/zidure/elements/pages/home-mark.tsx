/*
 * Draws the logo as a button that closes the area it stands in, if there is one, and then leads
 * the app to its home.
 */
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import iconButton from "#ui/elements/buttons/icon-button.module.css";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import styles from "./home-mark.module.css";

interface V4HomeMarkProps {
  /**
   * Counts only without `badge`, since on a picture the logo is 22 wide whatever is given here.
   */
  size?: number;
  /** Stands on a picture. */
  badge?: boolean;
  testId?: string;
}

/** The way out of the public side, which fills the window. */
export function V4HomeMark({ size = 26, badge = false, testId = "v4-back-to-chats" }: V4HomeMarkProps) {
  const { app, area } = usePlace();
  function go(): void {
    if (area) app.pages.closeArea(area);
    app.navigation.goHome();
  }
  return (
    <TipButton
      className={`${iconButton.button} ${badge ? styles.badge : ""}`}
      label="Back to Chats"
      data-testid={testId}
      onClick={go}
    >
      <VelmuraLogo size={badge ? 22 : size} />
    </TipButton>
  );
}
