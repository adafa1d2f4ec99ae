/*
 * Describes the Chat page of the settings. The row for the encryption notice simply names its
 * setting, while the two swipe switches share a single set and therefore get their reading and
 * writing from `swipe`.
 */
import { ChatLine2Selector } from "#features/home/chats/row/chat-line2-selector.tsx";
import type { SettingsPage, SwitchRow } from "#ui/settings/frame/rows.ts";

/**
 * The names as they are stored. A rebuilt set takes this order, whichever switch was turned last.
 */
const swipes = ["archive", "delete"] as const;

export const chatPage: SettingsPage = {
  title: "Chat",
  rows: [
    ChatLine2Selector,
    {
      ...swipe("archive"),
      icon: "archive",
      title: "Swipe right to archive",
      subtitle: "Left to right on a chat in the Chats tab archives it (asks first)",
      testId: "swipe-archive-switch",
    },
    {
      ...swipe("delete"),
      icon: "deleteOutline",
      danger: true,
      title: "Swipe left to delete",
      subtitle: "Right to left on a chat in the Chats tab deletes it (asks first)",
      testId: "swipe-delete-switch",
    },
    {
      setting: "showE2eBanner",
      icon: "lock",
      title: "Encryption notice in chats",
      subtitle: "Show the end-to-end encryption line under every chat header",
    },
  ],
};

/** The switch of one swipe. All swipes share one setting, which lists those that are on. */
function swipe(name: (typeof swipes)[number]): Pick<SwitchRow, "isOn" | "turn"> {
  return {
    isOn: ({ settings }) => settings.chatSwipe.has(name),
    // Builds a new set and leaves the old one alone. With both on, turning "archive" off drops it
    // and keeps "delete" as it was.
    turn: ({ app: { settings } }, on) =>
      settings.set(
        "chatSwipe",
        new Set(swipes.filter((one) => (one === name ? on : settings.chatSwipe.has(one)))),
      ),
  };
}
