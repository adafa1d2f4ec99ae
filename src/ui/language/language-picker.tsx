/*
 * Draws a searchable list of languages and installs the one that is picked. Rows come from the
 * published list, the installed packs and the pack in use; a click goes through `pick` to
 * `chooseLanguage`, which answers with a problem to show or with nothing. `langBusyCode` is shared
 * app state, so an install that was started elsewhere holds back this list too. The published list
 * must be requested by whoever shows the picker.
 */
import { useState } from "react";
import { webHostOf } from "#build";
import { useApp } from "../app-scope.tsx";
import { Icon } from "../elements/icons/icon.tsx";
import { ProgressRing } from "../elements/progress-ring.tsx";
import { showVelmuraSnack } from "../over/notices/snacks.ts";
import { usePlace } from "../over/place-scope.tsx";
import { VelmuraSearchField } from "../text/search-field.tsx";
import { Text } from "../text/text.tsx";
import { useLang } from "./lang-scope.tsx";
import styles from "./language-picker.module.css";
import { type LanguageRow, languageRows, matchesLanguage } from "./language-rows.ts";

/** All languages that Velmura can speak, for a sheet. It closes once the chosen one is spoken. */
export function LanguagePicker({ close }: { close: () => void }) {
  const here = usePlace();
  const { languages, program } = here.app;
  const { langIndex, langIndexError, langBusyCode, langInstalled } = useApp(({ languages }) => ({
    langIndex: languages.langIndex,
    langIndexError: languages.langIndexError,
    langBusyCode: languages.langBusyCode,
    langInstalled: languages.langInstalled,
  }));
  // Also draws the picker again when the language changes, which moves the check mark.
  const lang = useLang();
  const [query, setQuery] = useState("");

  const rows = languageRows({ langIndex, langInstalled }, lang.pack);
  // The current language stays whatever is searched for. That is why fewer than two rows, not
  // zero, counts as no match below.
  const kept = rows.filter((row) => row.code === lang.code || matchesLanguage(query, row));

  async function pick(code: string): Promise<void> {
    // Picking the current language does nothing, except for English: `lang.code` is also "en" when
    // a stored pack could not be opened, and the pick must still go through then.
    if (langBusyCode || (code === lang.code && code !== "en")) return;
    const problem = await languages.chooseLanguage(code);
    // The sheet may have been closed during the download; then there is nothing left to close and
    // no place for a message.
    if (here.gone) return;
    if (problem === undefined) close();
    else showVelmuraSnack(here, problem, { kind: "error" });
  }

  // The ring shows only until there is either a list or an error. An error can stand below rows,
  // since a failed refresh keeps the earlier list.
  return (
    <div className={styles.picker}>
      <Text as="h2" data-testid="language-heading">
        Language
      </Text>
      <div data-testid="language-search">
        <VelmuraSearchField hint="Search languages" value={query} onChange={setQuery} />
      </div>
      <div className={styles.list}>
        {kept.length < 2 && query.trim() !== "" && langIndex && langIndex.length > 0 && (
          <Text as="p" slots={[query.trim()]} data-testid="language-search-empty">
            {"No language matches “{0}”."}
          </Text>
        )}
        {kept.map((row) => (
          <Row
            key={row.code}
            row={row}
            current={row.code === lang.code}
            busy={row.code === langBusyCode}
            waits={langBusyCode !== undefined}
            pick={() => pick(row.code)}
          />
        ))}
        {!langIndex && !langIndexError && (
          <div className={styles.loading}>
            <ProgressRing size={22} label="Loading the languages" />
          </div>
        )}
        {langIndexError && (
          <Text as="p" data-testid="language-index-error">
            {langIndexError}
          </Text>
        )}
      </div>
      <Text as="p" className={styles.note} slots={[webHostOf(program.build)]} data-testid="language-note">
        {
          "Languages come from {0} when you pick one, signed by Velmura and checked on this device. Nothing about you is sent."
        }
      </Text>
    </div>
  );
}

interface RowProps {
  row: LanguageRow;
  current: boolean;
  /**
   * This row's language is the one being installed; a ring then takes the place of the check mark.
   */
  busy: boolean;
  /** Another one is being installed. */
  waits: boolean;
  pick: () => void;
}

/**
 * `waits` is true for all rows during an install, the busy one included. The button is marked with
 * `aria-disabled` rather than `disabled`, so it keeps its focus and still gets clicks, which
 * `pick` ignores. The name is shown verbatim and tagged with its own language, while the English
 * name and the note are translated.
 */
function Row({ row: { code, name, english, note }, current, busy, waits, pick }: RowProps) {
  return (
    <button
      type="button"
      className={styles.row}
      data-testid={`language-${code}`}
      aria-current={current}
      aria-busy={busy}
      aria-disabled={waits}
      onClick={pick}
    >
      <span className={styles.names}>
        <Text verbatim lang={code}>
          {name}
        </Text>
        <Text className={styles.english}>{note ? `${english} · ${note}` : english}</Text>
      </span>
      {busy && <ProgressRing size={20} />}
      {current && !busy && <Icon name="check" />}
    </button>
  );
}
