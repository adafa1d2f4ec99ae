/*
 * Describes the Notifications page, from the health of delivery down to what a notification
 * reveals. Its rows come from three sources: components, the table of sounds that is spread in,
 * and switches that name their setting.
 */
import { DeliveryHealthCard } from "#features/notifications/delivery-health-card.tsx";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { NotifyPolicySelector, ReminderDropdown } from "./notification-choices.tsx";
import { soundRows } from "./sound-rows.ts";

/**
 * The order here is the order on the page. "gap" is a row without content, so code that goes
 * through the rows has to expect strings and components beside objects.
 */
export const notificationsPage: SettingsPage = {
  title: "Notifications",
  rows: [
    DeliveryHealthCard,
    "gap",
    NotifyPolicySelector,
    ...soundRows,
    ReminderDropdown,
    {
      setting: "showMessagePreviews",
      icon: "visibility",
      title: "Message previews",
      subtitle: `Show message text in notifications. Decrypted on this device only — off means just "New message".`,
    },
    {
      setting: "showNotifAvatars",
      icon: "person",
      title: "Sender photo on notifications",
      subtitle:
        "Show the sender's picture on the card. Off means the app logo — useful if others can see your lock screen.",
    },
    {
      setting: "richPreviews",
      icon: "lock",
      title: "Rich lock-screen previews",
      subtitle: `Lets your device show sender + text while the app is closed, via a separate preview key (message bodies keep full ratchet protection). Off = just "New message", and your own sends carry no previews.`,
    },
  ],
};
