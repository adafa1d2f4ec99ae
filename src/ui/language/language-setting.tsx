/*
 * Draws the dropdown row for picking the app's language and hands the pick to `languages`. The
 * choices are built anew on each render from the published index, the digests of the installed
 * packs and the pack in use. Mounting asks for a fresh index, and the row takes no pick while a
 * pack is being installed.
 */
import { useEffect } from "react";
import { useApp } from "../app-scope.tsx";
import { showVelmuraSnack } from "../over/notices/snacks.ts";
import { usePlace } from "../over/place-scope.tsx";
import type { SettingsChoice } from "../settings/settings-choice.tsx";
import { SettingsDropdownRow } from "../settings/settings-dropdown-row.tsx";
import { sizeLabel } from "./lang-index.ts";
import { useLang } from "./lang-scope.tsx";
import { tr } from "./tr.ts";

/** The language among the settings of how Velmura looks. */
export function LanguageSetting() {
  const here = usePlace();
  const { languages } = here.app;
  const { langIndex, langBusyCode, langInstalled } = useApp(({ languages }) => ({
    langIndex: languages.langIndex,
    langBusyCode: languages.langBusyCode,
    langInstalled: languages.langInstalled,
  }));
  const { code, pack } = useLang();
  useEffect(() => void languages.refreshLangIndex(), [languages]);

  const choices: SettingsChoice<string>[] = [
    { value: "en", label: "English", verbatim: true, subtitle: "Built in" },
  ];
  for (const { code, name, english, bytes, sha256 } of langIndex ?? []) {
    // An installed pack with another digest counts as not here, so the published one is offered as
    // a download with its size.
    const isHere = langInstalled.get(code) === sha256;
    const subtitle = `${english} · ${isHere ? "on this device" : `download · ${sizeLabel(bytes)}`}`;
    choices.push({ value: code, label: name, verbatim: true, subtitle });
  }
  // This `code` is the language in use, not the loop's. Without this entry, `value` would match no
  // choice while the index is unfetched or lacks that language.
  if (pack && !langIndex?.some((one) => one.code === code))
    choices.push({
      value: code,
      label: pack.name,
      verbatim: true,
      subtitle: `${pack.english} · on this device`,
    });

  async function choose(chosen: string): Promise<void> {
    const problem = await languages.chooseLanguage(chosen);
    // Undefined also comes back for a pick that was dropped because another install was running. A
    // place that went away during the wait gets no notice.
    if (problem !== undefined && !here.gone) showVelmuraSnack(here, problem, { kind: "error" });
  }

  return (
    <SettingsDropdownRow
      testId="settings-language"
      icon="language"
      title={tr("language")}
      subtitle={
        langBusyCode
          ? "Getting the language from our website…"
          : "Every word in the app, in the language you pick"
      }
      choices={choices}
      value={code}
      onChanged={langBusyCode ? undefined : choose}
    />
  );
}
