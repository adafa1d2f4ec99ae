/*
 * Shows the battery facts as a settings row and keeps them fresh. The facts live in the app's
 * power object; the row asks it for a reading and draws what it finds there, in a warning style
 * when the device is hot.
 */
import { useEffect } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { useAction } from "#ui/use-action.ts";
import { isHot, powerSummary } from "./power-summary.ts";

export function BatteryRow() {
  const app = useAppState();
  const facts = useApp(({ power }) => power.powerInfo);
  const refresh = useAction(() => app.power.refreshPowerInfo("settings_tap"));
  // The age is checked when the row appears, not on each render. The refresh button skips that
  // check and reads at once.
  useEffect(() => {
    if (app.power.isStale) app.aside("power_info_fail", app.power.refreshPowerInfo("settings"));
  }, [app]);
  const hot = isHot(facts);
  return (
    <PanelRow
      icon={hot ? "thermostat" : "batteryChargingFull"}
      danger={hot}
      title="Battery & performance"
      subtitle={powerSummary(facts)}
      control={<IconButton icon="refresh" label="Refresh" onClick={refresh.run} />}
    />
  );
}
