/*
 * Shows the lock card alone, inside the icon tone and list panel it is given here.
 */
import { SettingsIconTone } from "#ui/settings/icon-orb.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { AppLockCard } from "./app-lock-card.tsx";

export function LockCard() {
  return (
    <SettingsIconTone>
      <ListPanel>
        <AppLockCard />
      </ListPanel>
    </SettingsIconTone>
  );
}
