/*
 * Puts the card for the message menu and the selector for its order into one list panel with a
 * shared icon tone.
 */
import { SettingsIconTone } from "../../../ui/elements/icon-orb.tsx";
import { ListPanel } from "../../../ui/elements/panels.tsx";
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
