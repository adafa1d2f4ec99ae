/*
 * Lets the user choose between the light theme, the dark one and that of the system, and keeps the
 * choice in `themeMode`.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { SettingsRadioGroup } from "#ui/settings/settings-rows.tsx";
import { useSetting } from "#ui/use-setting.ts";

const themeModes = [
  { value: "system", label: "System", icon: "brightnessAuto" },
  { value: "light", label: "Light", icon: "lightMode" },
  { value: "dark", label: "Dark", icon: "darkMode" },
] as const;

export function ThemeSelector() {
  // The platform supplies this word, so the subtitle can name what the app runs on.
  const { word } = useAppState().program.platform.device;
  const [mode, choose] = useSetting("themeMode");
  return (
    <SettingsRadioGroup
      icon="contrast"
      title="Default Themes"
      subtitle={`System follows your ${word}; Light and Dark stay put`}
      choices={themeModes}
      value={mode}
      onChanged={choose}
    />
  );
}
