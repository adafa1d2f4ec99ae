/*
 * Two settings controls: the switches for the items of the message menu, and the choice of the
 * time by which messages are ordered. Neither keeps a state of its own. They draw what the app
 * holds and write changes back through attempt.
 */
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsRadioGroup, SettingsToggleGroup } from "#ui/settings/settings-rows.tsx";
import { messageMenuItems } from "./menu-items.ts";

/**
 * The toggle group knows its entries by id, so key is renamed and the label and icon pass through.
 */
const toggles = messageMenuItems.map(({ key, ...look }) => ({ id: key, ...look }));

export function MessageMenuCard() {
  const here = usePlace();
  const { settings } = here.app;
  // The value isn't used. Watching it draws the card again after a switch, when isOn asks
  // menuShows anew.
  useApp(() => settings.messageMenuOff);
  return (
    <SettingsToggleGroup
      testId="settings-message-menu"
      icon="expandCircleDownOutlined"
      title="Message menu"
      subtitle="What the ⌄ on a message offers. Everything is on; switch off what you never use. Each item still shows only where it applies."
      toggles={toggles}
      isOn={(key) => settings.menuShows(key)}
      onChanged={(key, on) => attempt(here, () => settings.setMenuItem(key, on))}
    />
  );
}

const orders = [
  { value: "sent", label: "Sender's time", icon: "send" },
  { value: "received", label: "When I received it", icon: "moveToInbox" },
] as const;

/**
 * Keyed by the values in orders, so an order added there needs its sentence here.
 */
const meanings = {
  sent: "When the sender wrote each message, oldest at the top",
  received: "When each message reached this device, oldest at the top",
};

export function MessageOrderSelector() {
  const here = usePlace();
  const order = useApp(({ chatHistory }) => chatHistory.messageOrder);
  return (
    <SettingsRadioGroup
      icon="schedule"
      title="Order messages by"
      subtitle={meanings[order]}
      choices={orders}
      value={order}
      onChanged={(chosen) => attempt(here, () => here.app.chatHistory.setMessageOrder(chosen))}
    />
  );
}
