/*
 * Reads one setting through useApp and pairs it with a function that saves a new value by way of
 * the caller's place.
 */
import { useApp } from "../ui/app-scope.tsx";
import { attempt } from "../ui/attempt.ts";
import { usePlace } from "../ui/over/place-scope.tsx";
import type { SettingName, SettingValues } from "./user-settings.ts";

/** A setting and what changes it: `const [policy, choosePolicy] = useSetting("notifyPolicy")`. */
export function useSetting<Name extends SettingName>(
  name: Name,
): [value: SettingValues[Name], choose: (value: SettingValues[Name]) => void] {
  const here = usePlace();
  const value: SettingValues[Name] = useApp(({ settings }) => settings[name]);
  // The result is dropped, so a caller can't tell when the write is done.
  return [value, (chosen) => void attempt(here, () => here.app.settings.set(name, chosen))];
}
