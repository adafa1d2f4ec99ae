/*
 * Puts the switches of the message menu and the choice of message order into one settings panel.
 */
import { SettingsIconTone } from "#ui/settings/icon-orb.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { MessageMenuCard, MessageOrderSelector } from "./menu-settings.tsx";

export function MessageMenuSettings() {
  return (
    <SettingsIconTone>
      <ListPanel>
        <MessageMenuCard />
        <MessageOrderSelector />
      </ListPanel>
    </SettingsIconTone>
  );
}
