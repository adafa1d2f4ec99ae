import { useApp, useAppState } from "#ui/app-scope.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSnack } from "#ui/over/snacks.ts";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { SettingsDropdownRow } from "#ui/settings/settings-dropdown-row.tsx";
import { useSetting } from "#ui/use-setting.ts";
import { callLanguages, languageName } from "./languages.ts";

export function TranscriptLanguage() {
  const [language, choose] = useSetting("transcriptLang");
  const { calls, program } = useAppState();
  const { word } = program.platform.device;
  const lang = useLang();
  const own = lang.tx(languageName(calls.transcripts.deviceLocaleTag));
  return (
    <SettingsDropdownRow
      testId="settings-transcript-lang"
      icon="translate"
      title="Transcript language"
      subtitle={`The language spoken in your calls, recognised on this ${word} by its own speech engine.`}
      choices={choicesAfter(`Your ${word}'s language (${own})`)}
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
      choices={choicesAfter("Off")}
      value={listed(language)}
      onChanged={choose}
    />
  );
}

/** No computer has a speech engine that Velmura could use, so it says that for every language. */
export function SpeechPack() {
  const here = usePlace();
  const lang = useLang();
  const { word } = useAppState().program.platform.device;
  const name = lang.tx(languageName(useApp(({ calls }) => calls.transcripts.transcribeLocale)));
  const explain = () =>
    showVelmuraSnack(
      here,
      [
        "This {0} has no on-device speech engine for {1}. Nothing is ever sent to a server, so no transcript is made.",
        lang.tx(word),
        name,
      ],
      { kind: "error" },
    );
  return (
    <PanelRow
      icon="downloadForOffline"
      title="Offline speech model"
      subtitle={["No on-device engine for {0} here", name]}
      onTap={explain}
      testId="speech-pack-row"
    />
  );
}

function choicesAfter(first: string) {
  return [{ value: "", label: first }, ...Array.from(callLanguages, ([value, label]) => ({ value, label }))];
}

/** One that isn't listed stays stored until the user chooses. */
function listed(tag: string): string {
  return [...callLanguages.keys()].find((one) => one.toLowerCase() === tag.toLowerCase()) ?? "";
}
