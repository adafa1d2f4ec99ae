/*
 * Lets the user write, reuse or clear the short line shown beside their name, and stores the
 * result. VezeSheet only gathers the choice: the text lives in its own state, chips fill that
 * text, and closing hands back either the text to save or "clear". editStatus opens the sheet,
 * waits for that choice and is the one place that writes it. Dismissing the sheet therefore
 * changes nothing.
 */
import { useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { longestStatus } from "#features/people/handles/handle-rules.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import styles from "./veze-sheet.module.css";

/**
 * Each line, once translated, is also the React key of its chip, so no two may read the same.
 */
const suggestions = [
  "Right now busy, catch up later",
  "Text only, can't take calls",
  "Heads down — replies will be slow",
  "On the road, back tonight",
  "Free to talk",
  "In meetings all day",
  "Do not disturb unless urgent",
  "Away from my phone",
];

/**
 * The text is wrapped in an object so that a Veze that reads "clear" can't be taken for the
 * command to clear.
 */
type Choice = { save: string } | "clear";

/** Lets the user write or clear their Veze: the line that contacts see beside their name. */
export async function editStatus(here: Place): Promise<void> {
  const choice = await showVelmuraSheet<object, Choice>(here, VezeSheet, {}, { title: "Veze" });
  // The sheet was dismissed without Save or Clear: nothing is stored and no notice appears.
  if (choice === undefined) return;
  // Undefined stands for no Veze at all. The notices below come after the wait, so they appear
  // only once the change has gone through.
  await here.app.handles.setMyStatus(choice === "clear" ? undefined : choice.save);
  if (choice === "clear") showVelmuraSnack(here, "Veze cleared");
  else showVelmuraSnack(here, "Veze updated", { kind: "success" });
}

function VezeSheet({ close }: PageProps<Choice>) {
  const here = usePlace();
  const lang = useLang();
  const status = useApp(({ handles }) => handles.myStatus);
  const earlier = useApp(({ handles }) => handles.myStatusPast);
  // Starts from the Veze in force and is then the user's draft: a later change of status doesn't
  // replace what they have typed.
  const [text, setText] = useState(status ?? "");
  const body = useRef<HTMLDivElement>(null);
  // Translated before the comparison, because the earlier Vezes hold the text as the user saved
  // it. Once "Free to talk" is among them, it appears only under the earlier ones and not twice.
  const unused = suggestions.map((line) => lang.tx(line)).filter((line) => !earlier.includes(line));

  // Replaces the whole draft but doesn't save it. The focus goes back to the field so that the
  // user can go on editing the line before pressing Save.
  function take(line: string): void {
    setText(line);
    // The field is found through the DOM, so this relies on TextField drawing a textarea. If it
    // finds none, the text is still set and only the focus stays where it was.
    body.current?.querySelector("textarea")?.focus();
  }

  const save = () => close({ save: text });

  // Asks on top of the open sheet and closes it only after a yes; after a no, the sheet and the
  // draft stay as they were. The button for it is there only while a Veze is in force.
  async function clear(): Promise<void> {
    const sure = await velmuraConfirm(here, {
      icon: "backspace",
      title: "Clear your Veze?",
      body: "Your :Handles will stop seeing a line beside your name. The Veze itself stays in your earlier Vezes, so you can set it again in one tap.",
      confirmLabel: "Clear",
      danger: true,
    });
    if (sure) close("clear");
  }

  return (
    <div className={styles.sheet}>
      <div ref={body} className={styles.body}>
        <Text as="p">
          One line your :Handles see with your name. Shared end-to-end encrypted and quantum-safe — the relay
          never sees it.
        </Text>
        <TextField
          name="Veze"
          hint="Say something…"
          value={text}
          onChange={setText}
          onEnter={save}
          maxLines={3}
          maxLength={longestStatus}
          capitalization="sentences"
          autofocus
        />
        <Text verbatim className={styles.count}>{`${text.length}/${longestStatus}`}</Text>
        <Chips heading="Your earlier Vezes" lines={earlier} take={take} own />
        <Chips heading="Or start from one of these" lines={unused} take={take} />
      </div>
      <div className={styles.buttons}>
        <VelmuraButtonBar>
          <VelmuraButton label="Save" onPressed={save} />
          {status && <VelmuraButton label="Clear" kind="secondary" onPressed={() => attempt(here, clear)} />}
        </VelmuraButtonBar>
      </div>
    </div>
  );
}

interface ChipsProps {
  heading: string;
  lines: readonly string[];
  take: (line: string) => void;
  /** The user wrote them. */
  own?: boolean;
}

function Chips({ heading, lines, take, own = false }: ChipsProps) {
  // Drops the heading along with the chips, so a user without earlier Vezes, or one who has used
  // every suggestion, doesn't see a title over nothing.
  if (lines.length === 0) return null;
  return (
    <>
      <SettingsLabel text={heading} />
      <div className={styles.chips}>
        {lines.map((line) => (
          <button key={line} type="button" className={styles.chip} data-own={own} onClick={() => take(line)}>
            <Text verbatim maxLines={1}>
              {line}
            </Text>
          </button>
        ))}
      </div>
    </>
  );
}
