/*
 * Gives a view one user setting, read by its name from the app's settings, and a function that
 * stores another value through `attempt`, on behalf of the place where the view is.
 */
import type { SettingName, SettingValues } from "#core/settings/user-settings.ts";
import { useApp } from "./app-scope.tsx";
import { attempt } from "./attempt.ts";
import { usePlace } from "./over/place-scope.tsx";

/** A setting and what changes it: `const [policy, choosePolicy] = useSetting("notifyPolicy")`. */
export function useSetting<Name extends SettingName>(
  name: Name,
): [value: SettingValues[Name], choose: (value: SettingValues[Name]) => void] {
  const here = usePlace();
  const value: SettingValues[Name] = useApp(({ settings }) => settings[name]);
  return [value, (chosen) => void attempt(here, () => here.app.settings.set(name, chosen))];
}
