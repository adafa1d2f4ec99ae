/*
 * The settings card for locking the app: a switch for the lock, one for face or fingerprint, and a
 * row that locks at once. The switches show the app's state and not their own, so a change that is
 * given up or fails leaves them where they were. Setting a PIN and proving who is there are left
 * to the flows of the neighbouring folders.
 */
import { useApp } from "#ui/app-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { PanelSection } from "#ui/settings/panels.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { useAction } from "#ui/use-action.ts";
import { provePinOwner } from "../owner/confirm-owner.tsx";
import { runSetPinFlow } from "../pin/app-pin-flows.tsx";

/** Turns the lock on and off, and closes it at once. */
export function AppLockCard() {
  const here = usePlace();
  const { appLock, biometrics, program } = here.app;
  const enabled = useApp(({ appLock }) => appLock.appLockEnabled);
  const toggle = useAction(async (on: boolean) => {
    // The lock needs a PIN to open it again, so turning it on without one asks for it first.
    // Giving up there leaves the lock off. Turning it off skips this step.
    if (on && !appLock.hasAppPin && !(await runSetPinFlow(here))) return;
    await appLock.setAppLockEnabled(on);
  });
  // Both values matter for the tile: one that is on stays visible even when it is no longer
  // offered, so that it can still be turned off.
  const bio = useApp(({ biometrics }) => ({ isOn: biometrics.isOn, offered: biometrics.offered }));
  const toggleBio = useAction(async (on: boolean) => {
    // A finger or face opens the lock and guards the words, so an open window alone isn't enough to add it or take it away.
    if (!(await provePinOwner(here))) return;
    tellOutcome(here, await biometrics.setOn(on));
  });
  const lock = useAction(() => appLock.lockNow());
  return (
    <PanelSection padding="4px 0">
      <VelmuraSwitchTile
        secondary={<IconOrb name="lock" size={42} />}
        contentPadding={0}
        title="Require unlock"
        subtitle={`Your Velmura PIN or recovery phrase to open Velmura, never the ${program.platform.device.word}’s passcode`}
        value={enabled}
        onChanged={toggle.run}
      />
      {(bio.offered || bio.isOn) && (
        <VelmuraSwitchTile
          secondary={<IconOrb name="fingerprint" size={42} />}
          contentPadding={0}
          title="Face ID / fingerprint"
          subtitle={`Stands in for your Velmura PIN, and is asked before your 12 words are shown. The ${program.platform.device.word} may accept its own passcode for it.`}
          value={bio.isOn}
          onChanged={toggleBio.run}
        />
      )}
      {enabled && (
        <PanelRow icon="lockClock" title="Lock now" subtitle="Lock Velmura immediately" onTap={lock.run} />
      )}
    </PanelSection>
  );
}
