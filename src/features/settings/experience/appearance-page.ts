/*
 * Describes the Appearance page as a table of rows, which the settings frame draws. Some rows are
 * whole components, others are plain objects that open a screen or name the setting they switch.
 * The two screens opened from here are imported dynamically, so this table doesn't pull in their
 * code.
 */
import type { AppState } from "#core/hall.ts";
import { LanguageSetting } from "#ui/language/language-setting.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { ThemeSelector } from "./theme-selector.tsx";

const AddOnsScreen = lazyView(() => import("#features/faces/add-ons/add-ons-screen.tsx"), "AddOnsScreen");
const CustomThemesScreen = lazyView(() => import("../themes/custom-themes-screen.tsx"), "CustomThemesScreen");

/**
 * One waiting update of either kind is enough. The Add-ons row uses this for its dot as well as
 * its subtitle, so the two can't disagree.
 */
const hasUpdates = ({ faces, languages }: AppState) =>
  faces.packs.mmUpdatesAvailable > 0 || languages.langUpdates.length > 0;

export const appearancePage: SettingsPage = {
  title: "Appearance",
  rows: [
    LanguageSetting,
    {
      icon: "extension",
      title: "Add-ons",
      // A function of the app's state, since the text depends on whether updates are waiting.
      subtitle: (app) =>
        hasUpdates(app)
          ? "Languages, stickers and reactions, GIFs · updates available"
          : "Languages, stickers and reactions, GIFs",
      dot: hasUpdates,
      run: (here) => openSettingsPage(here, AddOnsScreen, {}),
      testId: "add-ons",
    },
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
