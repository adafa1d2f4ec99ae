/*
 * Gathers the settings cards in one panel with the icon tone around them, so that the kit page can
 * show them without the settings.
 */
import { SettingsIconTone } from "#ui/settings/icon-orb.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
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
