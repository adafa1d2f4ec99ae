/*
 * Shows the app lock card inside the panel and icon tone that it is given here.
 */
import { SettingsIconTone } from "../ui/elements/icon-orb.tsx";
import { ListPanel } from "../ui/elements/panels.tsx";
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
