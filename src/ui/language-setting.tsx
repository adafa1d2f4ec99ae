/*
 * Draws the dropdown row that switches the app's language. It asks for the published list when it
 * appears, builds the choices from that list and the installed packs, and hands the chosen code to
 * `languages`. While a language is being fetched, the row has no `onChange`, so a second choice
 * can't start.
 */
import { useEffect, useRef } from "react";
import { useApp, useAppState } from "./app-scope.tsx";
import { sizeLabel } from "./lang-index.ts";
import { useLang } from "./lang-scope.tsx";
import type { SettingsChoice } from "./settings-choice.tsx";
import { SettingsDropdownRow } from "./settings-dropdown-row.tsx";
import { tr } from "./tr.ts";

/** The language among the settings of how Velmura looks. */
export function LanguageSetting() {
  const { languages, snacks } = useAppState();
  const { langIndex, langBusyCode, langInstalled } = useApp(({ languages }) => ({
    langIndex: languages.langIndex,
    langBusyCode: languages.langBusyCode,
    langInstalled: languages.langInstalled,
  }));
  const { code, pack } = useLang();
  const row = useRef<HTMLDivElement>(null);
  useEffect(() => void languages.refreshLangIndex(), [languages]);

  const choices: SettingsChoice<string>[] = [{ value: "en", label: "English", subtitle: "Built in" }];
  for (const { code, name, english, bytes, sha256 } of langIndex ?? []) {
    // Compared by checksum, not by mere presence: an installed pack that differs from the listed
    // one is offered as a download again. A listed pack of 300,000 bytes then reads "download ·
    // 293 KB".
    const isHere = langInstalled.get(code) === sha256;
    const subtitle = `${english} · ${isHere ? "on this device" : `download · ${sizeLabel(bytes)}`}`;
    choices.push({ value: code, label: name, verbatim: true, subtitle });
  }
  // Without a list, the language in use would have no choice that matches `value`, so it gets one
  // from its own pack.
  if (!langIndex && pack)
    choices.push({
      value: code,
      label: pack.name,
      verbatim: true,
      subtitle: `${pack.english} · on this device`,
    });

  async function choose(chosen: string): Promise<void> {
    const problem = await languages.chooseLanguage(chosen);
    // The fetch may outlast this view. Once the row has left the page, `row.current` is null and
    // the problem is not shown.
    if (problem !== undefined && row.current) snacks.showVelmuraSnack(problem, { kind: "error" });
  }

  return (
    <div ref={row} data-testid="settings-language">
      <SettingsDropdownRow
        icon="language"
        title={tr("language")}
        subtitle={
          langBusyCode
            ? "Getting the language from our website…"
            : "Every word in the app, in the language you pick"
        }
        choices={choices}
        value={code}
        onChange={langBusyCode ? undefined : choose}
      />
    </div>
  );
}
