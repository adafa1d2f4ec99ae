import { LanguageSetting } from "#ui/language/language-setting.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import { openSettingsPage } from "#ui/over/sheets.tsx";
import type { SettingsPage } from "../frame/rows.ts";
import { ThemeSelector } from "./theme-selector.tsx";

const CustomThemesScreen = lazyView(() => import("../themes/custom-themes-screen.tsx"), "CustomThemesScreen");

export const appearancePage: SettingsPage = {
  title: "Appearance",
  rows: [
    LanguageSetting,
    ThemeSelector,
    {
      icon: "palette",
      title: "Custom Themes",
      subtitle: "Themes, bubbles, background, wallpaper and buttons",
      run: (here) => openSettingsPage(here, CustomThemesScreen, {}),
    },
    {
      setting: "calmMode",
      icon: "spa",
      title: "Calm mode",
      subtitle: "Reduce motion & dim the ambient glow (low-stimulation)",
    },
  ],
};
