/*
 * Gathers the pages about how the app looks and behaves under one heading, Experience. It holds no
 * settings itself: its rows lead to further tables, which the settings frame opens in turn.
 */
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { batteryPage } from "../battery/battery-page.ts";
import { appearancePage } from "./appearance-page.ts";
import { chatPage } from "./chat-page.ts";
import { mediaPage } from "./media-page.ts";
import { messageActionsPage } from "./message-actions-page.ts";
import { voicePage } from "./voice-page.ts";

/**
 * These rows give no title, because a row with a `page` goes by the title of that page. Rename a
 * page and its row is found under the new name too, as the test that walks the tables relies on.
 * The subtitles are written by hand, so they need a look when the rows of a page change.
 */
export const experiencePage: SettingsPage = {
  title: "Experience",
  rows: [
    {
      page: appearancePage,
      icon: "palette",
      subtitle: "Language, themes, Calm mode",
      testId: "exp-row-appearance",
    },
    {
      page: chatPage,
      icon: "chatBubbleOutline",
      subtitle: "Under each name, swipes, encryption notice",
      testId: "exp-row-chat",
    },
    {
      page: messageActionsPage,
      icon: "touchApp",
      subtitle: "Quick actions, double-tap, message menu, order",
      testId: "exp-row-actions",
    },
    {
      page: mediaPage,
      icon: "permMedia",
      subtitle: "Photo quality, mobile data, storage",
      testId: "exp-row-media",
    },
    {
      page: voicePage,
      icon: "recordVoiceOver",
      subtitle: "Call notes, transcripts, summaries, noise cancellation",
      testId: "exp-row-voice",
    },
    {
      page: batteryPage,
      icon: "batteryChargingFull",
      subtitle: "Battery saver and what the app uses",
      testId: "exp-row-battery",
    },
  ],
};
