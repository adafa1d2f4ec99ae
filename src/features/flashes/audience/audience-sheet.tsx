/*
 * Draws the small sheet for the audience: the on/off switch on top, and below it a row with the
 * current choice that leads on to the full screen. Both parts read the audience from the shared
 * app state, so the sheet keeps no copy of its own.
 */
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import styles from "./audience-screen.module.css";
import { FlashAudienceScreen } from "./audience-screen.tsx";
import { FlashAudienceSwitch } from "./audience-switch.tsx";
import { flashAudienceSummaryTitle } from "./audience-texts.ts";

/** The short form of the audience, with the way to the whole. `opener` is where the sheet was opened. */
export function FlashAudienceSheet({ close, opener }: { opener: Place } & PageProps) {
  const summary = useApp(({ flashes }) => flashAudienceSummaryTitle(flashes.audience.flashAudience));
  function showAll(): void {
    // The sheet closes before the screen opens. The screen goes to the layer of `opener`, not to
    // that of the sheet, which is on its way out.
    close();
    opener.app.pages.open(FlashAudienceScreen, {}, { layer: opener.layer });
  }
  return (
    <div className={styles.sheet}>
      <FlashAudienceSwitch />
      <PanelRow
        icon="visibility"
        title="Who can see"
        subtitle={summary}
        onTap={showAll}
        testId="flash-audience-door"
      />
    </div>
  );
}
