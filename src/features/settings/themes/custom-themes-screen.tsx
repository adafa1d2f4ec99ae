/*
 * Shows the themes and a row for each part of the app that has its own editor, and offers one
 * reset for all of it. The rows are made from a single table. Each entry carries its texts, a test
 * that reads from the app's state whether the user has coloured that part, and a function that
 * opens its editor. The entries for surfaces are derived from the surface groups, so a new group
 * gets its row without a change here. The reset asks first, and leaves everything alone if the
 * answer is no.
 */
import type { AppState } from "#core/hall.ts";
import { useApp } from "#ui/app-scope.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { isPlain } from "#ui/theme/chat-skin.ts";
import { useTheme } from "#ui/theme/themed.tsx";
import { useAction } from "#ui/use-action.ts";
import { ChatSkinPreview } from "./chat/chat-previews.tsx";
import { ChatWindowThemeScreen } from "./chat/chat-window-screen.tsx";
import { DataCardsThemeScreen } from "./data-cards-screen.tsx";
import { EditorHeading, ResetButton } from "./editor-parts.tsx";
import { isPainted, surfaceGroups } from "./surfaces/surface-groups.ts";
import { SurfaceThemeScreen } from "./surfaces/surface-theme-screen.tsx";
import { ThemeGrid } from "./theme-grid.tsx";

/** A part of the application that can be coloured on top of the theme. */
interface Area {
  /**
   * Has to be unique: it is the row's React key and the end of its test id, as in
   * "theme-menu-chat".
   */
  name: string;
  icon: IconName;
  title: string;
  subtitle: string;
  /**
   * Handed to useApp as it is, so it should do no more than read the state it is given.
   */
  isPainted: (app: AppState) => boolean;
  open: (here: Place) => void;
}

/**
 * The order here is the order on screen: the chat, the surface groups in their own order, then the
 * Data tab cards.
 */
const areas: readonly Area[] = [
  {
    name: "chat",
    icon: "chatBubble",
    title: "Chat window",
    subtitle: "Bubbles, background, buttons, wallpaper",
    isPainted: ({ appearance }) => !isPlain(appearance.chatSkin),
    open: (here) => openSettingsPage(here, ChatWindowThemeScreen, {}),
  },
  ...surfaceGroups.map(
    (group): Area => ({
      ...group,
      // The call goes to the imported function, not to the property being defined. It is also true
      // for a group without a single chosen colour whose border is switched off.
      isPainted: ({ appearance }) => isPainted(appearance.surfaceSkin, group),
      open: (here) => openSettingsPage(here, SurfaceThemeScreen, { group }),
    }),
  ),
  {
    name: "data-cards",
    icon: "dashboard",
    title: "Data tab cards",
    subtitle: "Voice, Pings and Links cards",
    isPainted: ({ cardPrefs }) => cardPrefs.hasColours,
    open: (here) => openSettingsPage(here, DataCardsThemeScreen, {}),
  },
];

/**
 * Looked up by the palette's brightness, so each value that brightness can have needs its own note
 * here.
 */
const themeNotes = {
  light:
    "A theme colours the whole app — buttons, icons, headings, cards, the chat. Each one has a light and a dark look; light is showing now.",
  dark: "A theme colours the whole app — buttons, icons, headings, cards, the chat. Each one has a light and a dark look; dark is showing now.",
};

/** The built-in themes, and the way to each editor. Every choice shows and is stored at once. */
export function CustomThemesScreen() {
  const here = usePlace();
  const { brightness } = useTheme().tokens.palette;
  const reset = useAction(() => resetToDefault(here));
  return (
    <SettingsFrame title="Custom Themes">
      <ChatSkinPreview />
      <EditorHeading title="Themes" note={themeNotes[brightness]} />
      <ThemeGrid />
      <EditorHeading
        title="Make it yours"
        note="Colour each part of the app your way, on top of the theme. Text on a colour you choose is picked for you to stay readable, unless you choose the text colour too."
      />
      <ListPanel>
        {areas.map((area) => (
          <AreaRow key={area.name} area={area} />
        ))}
      </ListPanel>
      <ResetButton label="Reset to Velmura Default Theme" onPressed={reset.run} testId="skin-reset" />
    </SettingsFrame>
  );
}

/**
 * The `isPainted` taken from the area hides the imported function of that name, which needs a
 * group as well.
 */
function AreaRow({ area: { name, icon, title, subtitle, isPainted, open } }: { area: Area }) {
  const here = usePlace();
  return (
    <PanelRow
      icon={icon}
      title={title}
      subtitle={useApp(isPainted) ? `${subtitle} · your colours` : subtitle}
      onTap={() => open(here)}
      testId={`theme-menu-${name}`}
    />
  );
}

/**
 * The default is checked before anything is asked, so the user never confirms a reset that would
 * change nothing. Nothing is touched until the answer is in.
 */
async function resetToDefault(here: Place): Promise<void> {
  const { appearance } = here.app;
  if (appearance.isDefault) return showVelmuraSnack(here, "This is already the Velmura default theme.");
  const confirmed = await velmuraConfirm(here, {
    icon: "restartAlt",
    title: "Reset to the Velmura default theme?",
    body: "The Velmura theme, with its own bubble colours, chat background, buttons and wallpaper, menus, pop-ups, Settings, messages and Data tab cards. You can pick a theme or colours again any time.",
    confirmLabel: "Reset",
  });
  if (confirmed) await appearance.resetToDefault();
}
