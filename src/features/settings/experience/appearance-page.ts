import { LanguageSetting } from "#ui/language/language-setting.tsx";
import type { SettingsPage } from "../frame/rows.ts";
import { ThemeSelector } from "./theme-selector.tsx";

export const appearancePage: SettingsPage = {
  title: "Appearance",
  rows: [
    LanguageSetting,
    ThemeSelector,
    {
      setting: "calmMode",
      icon: "spa",
      title: "Calm mode",
      subtitle: "Reduce motion & dim the ambient glow (low-stimulation)",
    },
  ],
};
