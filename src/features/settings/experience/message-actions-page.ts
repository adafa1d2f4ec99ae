/*
 * Lists the cards about acting on a message, two from this folder and two from the chat feature,
 * as one page.
 */
import { MessageMenuCard, MessageOrderSelector } from "#features/chat/bubble/actions/menu/menu-settings.tsx";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { DoubleTapCard, QuickActionsCard } from "./message-action-cards.tsx";

export const messageActionsPage: SettingsPage = {
  title: "Message actions",
  rows: [QuickActionsCard, DoubleTapCard, MessageMenuCard, MessageOrderSelector],
};
