/*
 * Turns the stored rules text into editable rows and back. `CommunityRule.parse` makes the rows,
 * every edit goes through `setRows`, and `CommunityRule.write` joins them again into the one text
 * that is compared with the stored one and saved. The common rules sheet adds to the same rows
 * through `adopt`, so nothing it adds is stored before the user saves.
 */
import { useMemo, useRef, useState } from "react";
import { CommunityRule } from "#records/zidure/communities/community-rule.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { ToolPage } from "../elements/tool-page.tsx";
import { CommonRules } from "./common-rules.tsx";
import styles from "./settings.module.css";
import { useOwnInfo, useSaving } from "./use-saving.ts";

interface Row extends CommunityRule {
  /**
   * Names the row while the page is open, for React's keys and for edits. It isn't the rule's
   * number, which comes from its position.
   */
  readonly id: number;
}

/**
 * Counts for all rules together, as written. The fields allow 80 and 500 characters a rule, so
 * seven full ones, 4060 characters, are already too long: `dirty` is then false, while `changed`
 * stays true.
 */
const longestText = 4000;
const blank: CommunityRule = { name: "", body: "" };

/** The rules of a community, each with a name and what it means. */
export function RulesPage({ community }: { community: string }) {
  const here = usePlace();
  const { settings } = useAppState().zidure.communities;
  const info = useOwnInfo(community);
  const lastId = useRef(0);
  // Counts on and doesn't reuse a number, so when a row is removed the others keep their keys, and
  // with them their fields and focus.
  const rowOf = (rule: CommunityRule): Row => ({ ...rule, id: ++lastId.current });
  // biome-ignore lint/correctness/useExhaustiveDependencies: only other rules make new rows
  const stored = useMemo(() => {
    const rules = CommunityRule.parse(info?.rules ?? "");
    // Without any rules there is still one blank row to write in.
    return (rules.length > 0 ? rules : [blank]).map(rowOf);
  }, [info?.rules]);
  // Until the user writes, it follows what another device may have saved.
  const [written, setWritten] = useState<Row[]>();
  const [added, setAdded] = useState<number>();
  const rows = written ?? stored;
  // The first edit starts from the stored rows; from then on `written` counts, and newer stored
  // rules no longer replace what the user sees.
  const setRows = (change: (before: Row[]) => Row[]) => setWritten((before = stored) => change(before));
  const rules = CommunityRule.write(rows);
  const save = useSaving(() => settings.updateSettings(community, { rules }));
  if (!info) return <ToolPage title="Rules">{null}</ToolPage>;

  function change(id: number, changes: Partial<CommunityRule>): void {
    setRows((before) => before.map((row) => (row.id === id ? { ...row, ...changes } : row)));
  }

  function add(): void {
    const row = rowOf(blank);
    // The field of the row with this id takes the focus when it appears. Adopted rules don't set
    // it.
    setAdded(row.id);
    setRows((before) => [...before, row]);
  }

  /** Adds a rule, which takes the place of the only one that has no words yet. */
  function adopt(rule: CommunityRule): void {
    const row = rowOf(rule);
    // Decided on the rows at the time of the change, not those of the render that opened the
    // sheet, so several taps add up: one blank row becomes the first rule, and the second is put
    // after it.
    setRows((before) => (before.length === 1 && before.every(isBlank) ? [row] : [...before, row]));
  }

  return (
    <ToolPage
      title="Rules"
      changed={written !== undefined && rules !== info.rules.trim()}
      dirty={rules !== info.rules.trim() && rules.length <= longestText}
      saving={save.busy}
      onSave={save.run}
    >
      <div className={styles.page} inert={save.busy}>
        {rows.map(({ body, id, name }, index) => (
          <section key={id} className={styles.rule}>
            <header>
              <Text as="h2" slots={[index + 1]}>
                {"Rule {0}"}
              </Text>
              {rows.length > 1 && (
                <IconButton
                  icon="deleteOutline"
                  label="Remove"
                  onClick={() => setRows((before) => before.filter((row) => row.id !== id))}
                />
              )}
            </header>
            <TextField
              name="Rule name"
              hint="Rule name"
              value={name}
              onChange={(name) => change(id, { name })}
              maxLength={80}
              capitalization="sentences"
              autofocus={id === added}
              testId={`v4-rule-name-${index}`}
            />
            <TextField
              name="Description"
              hint="Description"
              value={body}
              onChange={(body) => change(id, { body })}
              minLines={2}
              maxLines={5}
              maxLength={500}
              capitalization="sentences"
              testId={`v4-rule-body-${index}`}
            />
          </section>
        ))}
        <div className={styles.buttons}>
          <V4CapsuleButton icon="add" label="Add a rule" onPressed={add} testId="v4-rule-add" />
          <V4CapsuleButton
            icon="playlistAdd"
            label="Choose from common rules"
            onPressed={() => {
              // Trimmed because the sheet compares names exactly; "Be kind " would otherwise be
              // offered again as "Be kind".
              const present = rows.map(({ name }) => name.trim());
              void showVelmuraSheet(here, CommonRules, { present, adopt }, { title: "Common rules" });
            }}
            testId="v4-rule-presets"
          />
        </div>
      </div>
    </ToolPage>
  );
}

function isBlank({ body, name }: CommunityRule): boolean {
  // Spaces alone count as no words.
  return !name.trim() && !body.trim();
}
