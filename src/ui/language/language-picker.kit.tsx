/*
 * Shows the language picker and the language setting by themselves, working on the real app state.
 */
import { useEffect } from "react";
import { useAppState } from "../app-scope.tsx";
import { LanguagePicker } from "./language-picker.tsx";
import { LanguageSetting } from "./language-setting.tsx";

export function LanguagePickers() {
  const { languages } = useAppState();
  // The picker only displays the list and doesn't request it.
  useEffect(() => void languages.refreshLangIndex(), [languages]);
  return <LanguagePicker close={() => {}} />;
}

export function LanguageSettings() {
  return <LanguageSetting />;
}
