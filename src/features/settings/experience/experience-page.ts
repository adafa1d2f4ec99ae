import type { SettingsPage } from "../frame/rows.ts";
import { appearancePage } from "./appearance-page.ts";

export const experiencePage: SettingsPage = {
  title: "Experience",
  rows: [
    {
      page: appearancePage,
      icon: "palette",
      subtitle: "Language, themes, Calm mode",
      testId: "exp-row-appearance",
    },
  ],
};
