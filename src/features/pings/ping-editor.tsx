/*
 * Edits the name, action and moment of a ping, either a new one on a message or an existing one,
 * as `subject` says. The fields start from a snapshot, and saving checks them, stores the ping and
 * closes the sheet with the result. Two times are in play: `now` drives what is drawn, while the
 * clock is asked directly when a choice or a save has to be exact.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { shownWords } from "#features/safety/texts/shown-words.ts";
import type { Ping } from "#records/cards/ping.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { VelmuraCapsule } from "#ui/elements/choosers/capsule.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { ValueBox } from "#ui/over/sheets/value-box.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChangedForm } from "#ui/use-changed-form.ts";
import { boxesOf, defaultAt, quickChoices } from "./moments.ts";
import styles from "./sheets.module.css";
import type { PingEditorProps } from "./show-ping-sheet.ts";
import { pingDistance, pingWhen } from "./time-texts.ts";
import { useNow } from "./use-now.ts";

export function PingEditor({ here, subject, close }: PingEditorProps & PageProps<Ping>) {
  const { clock, pings } = here.app;
  const lang = useLang();
  const now = useNow();
  // The subject carries either `existing` or a conversation and message; which key is there tells
  // the two cases apart.
  const existing = "existing" in subject ? subject.existing : undefined;
  const quote = useApp((app) =>
    "message" in subject ? shownWords(app, subject.conversation, subject.message) : undefined,
  );
  // Kept in state without a setter, so it stays as it was at the first drawing. Worked out anew
  // each time, the default moment would move with `now` and an untouched form would count as
  // changed.
  const [begun] = useState(existing ?? { name: "", action: "", at: defaultAt(now) });
  const [name, setName] = useState(begun.name);
  const [action, setAction] = useState(begun.action);
  const [at, setAt] = useState(begun.at);
  const [problem, setProblem] = useState<string>();
  const save = useAction(async () => {
    // One of the two is enough. Spaces count as nothing, in line with the trimming when the ping
    // is stored.
    if (!name.trim() && !action.trim()) return setProblem("Give the Ping a name or an action.");
    // A moment equal to the present is refused too, since a reminder is planned only for a later
    // one. An overdue ping therefore can't be saved until it is moved ahead.
    if (at <= clock.now()) return setProblem("Pick a moment in the future.");
    setProblem(undefined);
    const details = { action, at, name };
    // When storing fails, `close` isn't reached and the sheet stays open with what was typed. An
    // existing ping that was deleted meanwhile closes it with undefined.
    close(
      await ("existing" in subject
        ? pings.updatePing(subject.existing, details)
        : pings.addPing(subject.conversation, subject.message, details)),
    );
  });

  // Compares with the snapshot, so a field that is changed and then put back counts as unchanged.
  const isChanged = name !== begun.name || action !== begun.action || at !== begun.at;
  useChangedForm(isChanged && !save.busy);

  // Shared by the quick choices and the boxes. A complaint about the old moment no longer holds,
  // so it goes; one about a missing name comes back at the next save.
  function moveTo(time: number): void {
    setAt(time);
    setProblem(undefined);
  }

  return (
    <div className={styles.editor}>
      {quote !== undefined && (
        <Text as="p" maxLines={2} slots={[quote]} className={styles.lead}>
          {"On: {0}"}
        </Text>
      )}
      <Text as="h3">Name</Text>
      <TextField
        name="Name"
        hint="e.g. Electricity bill"
        value={name}
        onChange={setName}
        autofocus
        testId="ping-name"
      />
      <Text as="h3">Action</Text>
      <TextField
        name="Action"
        hint="What to do, e.g. Pay it online"
        value={action}
        onChange={setAction}
        maxLines={3}
        testId="ping-action"
      />
      <Text as="h3">When</Text>
      <div className={styles.quick}>
        {Object.entries(quickChoices).map(([label, momentAfter]) => (
          <VelmuraCapsule key={label} label={label} compact onTap={() => moveTo(momentAfter(clock.now()))} />
        ))}
      </div>
      <div className={styles.boxes}>
        {Object.entries(boxesOf(at, now)).map(([part, { choose, ...box }]) => (
          <ValueBox
            key={part}
            {...box}
            here={here}
            onPicked={(option) => moveTo(choose(option))}
            testId={`ping-${part}`}
          />
        ))}
      </div>
      <Text as="p" verbatim role="status" className={styles.muted} data-testid="ping-summary">
        {`${pingWhen(at, now, lang)} · ${pingDistance(at, now, lang)}`}
      </Text>
      {problem && (
        <Text as="p" role="alert" className={styles.problem}>
          {problem}
        </Text>
      )}
      <VelmuraButtonBar
        fullWidth
        note="A Ping stays on this device. Nobody is told — not even the person who sent the message."
      >
        <VelmuraButton
          label={existing ? "Save" : "Set Ping"}
          icon="notificationsActive"
          busy={save.busy}
          onPressed={save.run}
          testId="ping-save"
        />
      </VelmuraButtonBar>
    </div>
  );
}
