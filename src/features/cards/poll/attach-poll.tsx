/*
 * Opens a form in which the user writes a poll, and sends it to the conversation. attachPoll turns
 * the user away before the form opens if they may not create one; otherwise PollFields gets the
 * typed values and a change function, and each edit hands back a whole new object. Submitting
 * checks the question and the options first, to tell the user what is wanting, and leaves the last
 * word to createGroupPoll, which checks again.
 */
import { useState } from "react";
import type { Visit } from "#features/chat/visit.ts";
import { longestPollText, mostPollOptions } from "#records/cards/poll.ts";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { velmuraFormSheet } from "#ui/over/dialogs/form-sheet.tsx";
import type { Place } from "#ui/over/place.ts";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import styles from "./attach-poll.module.css";

interface Typed {
  name: string;
  question: string;
  /**
   * Blank ones stay in while the user types, as they are fields still to be filled.
   * createGroupPoll trims and drops them.
   */
  options: readonly string[];
  anonymous: boolean;
}

const onlyAdmins = "Only admins can create polls in this group.";

/** Lets the user ask the group. */
export async function attachPoll(here: Place, visit: Visit): Promise<void> {
  const { app, conversation, list } = visit;
  const { polls } = app.cards;
  if (!polls.canCreatePoll(conversation)) return visit.snack(onlyAdmins, { kind: "error" });
  await velmuraFormSheet<Typed>(here, {
    icon: "poll",
    title: "Create poll",
    confirmLabel: "Create",
    initial: { name: "", question: "", options: ["", ""], anonymous: false },
    form: (typed, change) => <PollFields typed={typed} change={change} />,
    async submit({ anonymous, name, options, question }) {
      if (!question.trim()) return "Ask a question first.";
      // Blank fields don't count: "Sat", " " and "" make one option, and the form gives the
      // message instead of sending.
      if (options.filter((option) => option.trim()).length < 2) return "A poll needs at least two options.";
      // The group may have changed while the user was typing.
      if (!(await polls.createGroupPoll(conversation, question, options, anonymous, name)))
        return (conversation.group && app.groups.sending.refusalFor(conversation.group)) ?? onlyAdmins;
      list.scrollToBottom();
      return undefined;
    },
  });
}

interface PollFieldsProps {
  typed: Typed;
  change: (typed: Typed) => void;
}

function PollFields({ typed, change }: PollFieldsProps) {
  const { anonymous, options } = typed;
  // The place of the option added last. It is undefined until then, so that the question has the
  // focus when the form opens.
  const [added, setAdded] = useState<number>();

  function addOption(): void {
    // The old length is the place of the new option: with two options, this sets 2, and the third
    // field takes the focus. Options are only added at the end and never removed, so their places
    // can serve as keys.
    setAdded(options.length);
    change({ ...typed, options: [...options, ""] });
  }

  const mayAdd = options.length < mostPollOptions;
  return (
    <div className={styles.fields}>
      <Field
        label="Poll name (optional)"
        value={typed.name}
        onChange={(name) => change({ ...typed, name })}
      />
      <Field
        label="Question"
        autofocus
        value={typed.question}
        onChange={(question) => change({ ...typed, question })}
      />
      {[...options.entries()].map(([at, option]) => (
        <Field
          key={at}
          label={`Option ${at + 1}`}
          autofocus={at === added}
          value={option}
          onChange={(text) => change({ ...typed, options: options.with(at, text) })}
          // Whoever writes one option after the other presses Enter after each, and once more after the last.
          onEnter={at === options.length - 1 && option.trim() && mayAdd ? addOption : undefined}
        />
      ))}
      {mayAdd && (
        <div>
          <TextButton label="Add option" icon="add" onPressed={addOption} />
        </div>
      )}
      <VelmuraSwitchTile
        title="Anonymous votes"
        subtitle={
          anonymous
            ? "Nobody — not even you — is shown who chose what, and no Velmura app keeps it. Each member’s app casts one vote."
            : "Members can see who voted for what."
        }
        contentPadding={0}
        value={anonymous}
        onChanged={(on) => change({ ...typed, anonymous: on })}
      />
    </div>
  );
}

interface FieldProps {
  label: string;
  value: string;
  onChange: (text: string) => void;
  /**
   * Undefined where Enter adds nothing: in a field that is not the last, in a blank one, or when
   * the poll is full.
   */
  onEnter?: (() => void) | undefined;
  autofocus?: boolean;
}

function Field({ label, ...field }: FieldProps) {
  return (
    <TextField {...field} name={label} hint={label} maxLength={longestPollText} capitalization="sentences" />
  );
}
