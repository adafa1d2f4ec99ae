/*
 * Draws two dropdown rows: the language spoken in calls, and the one that transcripts are
 * translated into. Both take their choices from `useChoices`, which joins the fixed list of
 * languages with what the device's engine answers, and both store the chosen tag as a setting. The
 * menus work without that answer, just without the notes under the languages.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { SettingsDropdownRow } from "#ui/settings/settings-dropdown-row.tsx";
import { useRead } from "#ui/use-read.ts";
import { useSetting } from "#ui/use-setting.ts";
import { callLanguages, languageName, languageState } from "./languages.ts";
import { noTranscripts } from "./no-transcripts.ts";

export function TranscriptLanguage() {
  const [language, choose] = useSetting("transcriptLang");
  const { calls, program } = useAppState();
  const { word } = program.platform.device;
  const lang = useLang();
  // Taken from the device's tag and not from `transcribeLocale`, which would name the user's own
  // choice once there is one.
  const own = lang.tx(languageName(calls.transcripts.deviceLocaleTag));
  return (
    <SettingsDropdownRow
      testId="settings-transcript-lang"
      icon="translate"
      title="Transcript language"
      subtitle={`The language spoken in your calls, recognised on this ${word} by its own speech engine.`}
      note={noTranscripts}
      choices={useChoices(`Your ${word}'s language (${own})`, false)}
      value={listed(language)}
      onChanged={choose}
    />
  );
}

export function TranslateTranscripts() {
  const [language, choose] = useSetting("transcriptTranslateTo");
  const { word } = useAppState().program.platform.device;
  return (
    <SettingsDropdownRow
      testId="settings-translate-to"
      icon="gTranslate"
      title="Translate transcripts to"
      subtitle={`Each transcript is also translated into this language, on this ${word} when it can, and kept beside the original.`}
      note={noTranscripts}
      choices={useChoices("Off", true)}
      value={listed(language)}
      onChanged={choose}
    />
  );
}

/** Each with what the device can do with it, once that is known. */
function useChoices(first: string, translate: boolean) {
  const { calls, program } = useAppState();
  // Until the engine has answered, `known` is undefined and the languages are listed without a
  // subtitle.
  const { value: known } = useRead(() => {
    const { speech, transcribeLocale } = calls.transcripts;
    return speech.languages(transcribeLocale);
  }, [calls]);
  const languages = Array.from(callLanguages, ([value, label]) => {
    // Also undefined where the device has no engine, and then the subtitle is left out. For
    // `translate` the note says only whether the language is on the device; otherwise it tells
    // "Ready" from "Downloads on first use".
    const subtitle = known && languageState(value, known, translate, program.platform.device.word);
    return { value, label, ...(subtitle && { subtitle }) };
  });
  return [{ value: "", label: first }, ...languages];
}

/** The language as the menu lists it. One that isn't listed stays stored until the user chooses. */
function listed(tag: string): string {
  // A stored `EN-us` selects `en-US`, because the menu needs the tag exactly as it is listed. A
  // tag without a match shows the first choice.
  return [...callLanguages.keys()].find((one) => one.toLowerCase() === tag.toLowerCase()) ?? "";
}
