/*
 * Opens a sheet with the choices for the application's look and stores the one that is tapped. The
 * opening function reads the current mode from the settings, hands it to the sheet and waits. A
 * tapped row closes the sheet with its mode, and that becomes the awaited result. The sheet itself
 * writes nothing to the settings.
 */
import type { PageProps } from "#core/pages.ts";
import type { SettingValues } from "#core/settings/user-settings.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { SettingsRadioMark } from "#ui/settings/settings-choice.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./own.module.css";

type Mode = SettingValues["themeMode"];

/**
 * The order here is the order of the rows. Each mode is also its row's React key and the end of
 * its test id, so none may appear twice.
 */
const modes: readonly { mode: Mode; icon: IconName; label: string }[] = [
  { mode: "light", icon: "lightMode", label: "Light" },
  { mode: "dark", icon: "darkMode", label: "Dark" },
  { mode: "system", icon: "brightnessAuto", label: "Same as this device" },
];

/** Lets the user choose between light and dark, for the whole application. */
export async function chooseEchoesTheme(here: Place): Promise<void> {
  const { settings } = here.app;
  const current = settings.themeMode;
  const chosen = await showVelmuraSheet<{ current: Mode }, Mode>(
    here,
    ThemeSheet,
    { current },
    { title: "Theme" },
  );
  // Neither undefined, which stands for no choice, nor a tap on the row already marked leads to a
  // write. With "light" stored, only Dark or the device's choice does.
  if (chosen !== undefined && chosen !== current) await settings.set("themeMode", chosen);
}

function ThemeSheet({ current, close }: { current: Mode } & PageProps<Mode>) {
  return (
    <div className={styles.sheet}>
      {modes.map(({ icon, label, mode }) => (
        <button
          key={mode}
          type="button"
          className={styles.row}
          aria-pressed={mode === current}
          data-testid={`v4-theme-${mode}`}
          onClick={() => close(mode)}
        >
          <Icon name={icon} />
          <Text className={styles.choice}>{label}</Text>
          <SettingsRadioMark selected={mode === current} />
        </button>
      ))}
      <Text as="p" className={styles.note}>
        Zidure has a light and a dark look only. The messenger follows the same choice.
      </Text>
    </div>
  );
}
