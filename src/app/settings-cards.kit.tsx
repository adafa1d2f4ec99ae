/*
 * Puts the settings cards into one list panel inside SettingsIconTone; they get no props, so their
 * state has to come from elsewhere.
 */
import { SettingsIconTone } from "../ui/elements/icon-orb.tsx";
import { ListPanel } from "../ui/elements/panels.tsx";
import { DoubleTapCard, NotificationsCard, QuickActionsCard, ThemeSelector } from "./settings-cards.tsx";

export function SettingsCards() {
  return (
    <SettingsIconTone>
      <ListPanel>
        <NotificationsCard />
        <QuickActionsCard />
        <DoubleTapCard />
        <ThemeSelector />
      </ListPanel>
    </SettingsIconTone>
  );
}
