/*
 * Takes a name for a new notebook and lists the existing ones below, sorted by name. Both ways end
 * in close with a conversation: the one that createFocus returns, or the one whose row is tapped.
 * A typed name is first checked against empty, reserved and taken names; a refusal stays on the
 * field until the next keystroke or a try that passes.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import { isReservedName, reservedMessage } from "#records/zidure/reserved-names.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useAppState } from "#ui/app-scope.tsx";
import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { PanelSection } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { EntryCount } from "./entry-count.tsx";
import styles from "./reruv.module.css";
import { useNotebooks } from "./use-notebooks.ts";

/** Closes with the notebook to open: a new one, or one of those that there are. */
export function NewFocusScreen({ close }: PageProps<Conversation>) {
  const { contacts, reruv } = useAppState();
  const [name, setName] = useState("");
  const [problem, setProblem] = useState<Words>();
  // Sorted by the folded nickname, so "health" and "Trip" aren't split by case. toSorted makes a
  // new array and leaves the hook's own alone.
  const rows = useNotebooks().rows.toSorted((a, b) =>
    foldedName(a.notebook).localeCompare(foldedName(b.notebook)),
  );
  const create = useAction(async () => {
    const refusal = refusalOf(name.trim(), reruv.focusConversations);
    // Set even when there is no refusal, which clears that of an earlier try.
    setProblem(refusal);
    // The name goes on untrimmed, since createFocus trims it itself. It gives undefined for a
    // reserved name, which the check above has already turned away.
    if (!refusal) close(await reruv.createFocus(name));
  });

  function type(text: string): void {
    setName(text);
    setProblem(undefined);
  }

  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar title="New Reruv" />}>
      <div className={styles.form}>
        <Text as="p">
          A Reruv is a place to keep messages and notes — filed from any chat, or written straight in. It
          lives on this device only.
        </Text>
        <TextField
          name="Reruv name"
          hint="e.g. Finance, Health"
          value={name}
          onChange={type}
          problem={problem}
          capitalization="words"
          autofocus
          testId="new-focus-name"
        />
        <GradientButton
          label="Create Reruv"
          icon="add"
          busy={create.busy}
          onTap={create.run}
          testId="new-focus-create"
        />
        {rows.length > 0 && (
          <section>
            <Text as="h2">Your Focuses</Text>
            <PanelSection>
              {rows.map(({ count, notebook }) => (
                <PanelRow
                  key={notebook.contact.id}
                  icon="centerFocusStrong"
                  title={verbatim(contacts.contactDisplay(notebook.contact))}
                  trailing={<EntryCount count={count} />}
                  onTap={() => close(notebook)}
                  testId={`new-focus-row-${notebook.contact.id}`}
                />
              ))}
            </PanelSection>
          </section>
        )}
      </div>
    </PageScaffold>
  );
}

function refusalOf(name: string, notebooks: readonly Conversation[]): Words | undefined {
  // Without this, createFocus would take an empty name and call the notebook "Reruv".
  if (!name) return "Give the Reruv a name.";
  if (isReservedName(name)) return reservedMessage("Reruv name");
  // The name comes in trimmed, so both sides are folded alike: "trip " arrives as "trip" and meets
  // the folded "Trip".
  const isTaken = notebooks.some((notebook) => foldedName(notebook) === name.toLowerCase());
  return isTaken ? ["You already have a Reruv called {0}.", name] : undefined;
}

function foldedName({ contact }: Conversation): string {
  return contact.nickname.trim().toLowerCase();
}
