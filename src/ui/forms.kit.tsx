/*
 * Offers a button for each prompt, form and text popup, with sample values. The entries are
 * functions, so nothing opens before its button is pressed. The handler waits for what the opened
 * one returns and shows it as the last text, which makes the result of each visible on the page.
 */
import { useState } from "react";
import { VelmuraButton } from "./buttons.tsx";
import { velmuraFormSheet } from "./form-sheet.tsx";
import { usePlace } from "./place-scope.tsx";
import { velmuraPrompt } from "./prompt.tsx";
import { askRecoveryCodeText } from "./recovery-code-text.tsx";
import { Text } from "./text.tsx";
import { TextField } from "./text-field.tsx";
import { showTextPopup } from "./text-popup.tsx";
import { thinkTwiceMedia } from "./think-twice.ts";

/**
 * Twelve times the same paragraph, for a popup with a long text.
 */
const story = "Say things to each other, and to nobody else.\n\n".repeat(12);

export function Forms() {
  const here = usePlace();
  const [answer, setAnswer] = useState("none");
  // The keys serve as the labels of the buttons and as their React keys, so each has to be unique.
  const forms = {
    "Ask for a name": () =>
      velmuraPrompt(here, {
        icon: "edit",
        title: "Edit name",
        hint: "Name",
        initial: " Ada ",
        capitalization: "words",
        maxLength: 40,
        // Gives the message for a name that is refused, or undefined for one that is fine. Typing
        // "Bob" shows the refusal.
        validate: async (name) => (name === "Bob" ? "That name is taken." : undefined),
      }),
    "Ask for a note": () =>
      velmuraPrompt(here, {
        icon: "edit",
        title: "A note on this call, for which there is a good deal to be said",
        note: "Only you can read it.",
        hint: "What was it about?",
        maxLines: 6,
      }),
    "Ask for a password": () => velmuraPrompt(here, { icon: "lock", title: "Password", obscure: true }),
    "Fill in a form": () =>
      velmuraFormSheet(here, {
        icon: "person",
        title: "Tea",
        confirmLabel: "Invite",
        initial: { who: "", when: "" },
        // Each change hands on a whole new set of fields. The old ones are spread in first, as
        // otherwise typing in "Who" would leave "when" out of the set.
        form: (fields, change) => (
          <>
            <TextField
              name="Who"
              hint="Who"
              value={fields.who}
              onChange={(who) => change({ ...fields, who })}
              autofocus
            />
            <TextField
              name="When"
              hint="When"
              value={fields.when}
              onChange={(when) => change({ ...fields, when })}
            />
          </>
        ),
        // An empty "Who" throws, which shows the form with a submit that fails. Anything else gets
        // through with undefined.
        submit: async ({ who }) => {
          if (who === "") throw new Error("nobody is invited");
          return undefined;
        },
      }),
    "Ask for a recovery code": () => askRecoveryCodeText(here),
    "Show a text": () =>
      showTextPopup(here, {
        icon: "edit",
        title: "Summary",
        subtitle: "Ada and Bob",
        body: story,
        shareSubject: "Summary · Ada",
        // Does nothing and resolves at once, so no file comes of it here.
        onSaveText: async () => {},
      }),
    "Show a sealed text": () =>
      showTextPopup(here, {
        icon: "lock",
        title: "Transcript",
        body: " ",
        shareSubject: "",
        allowExport: false,
      }),
    "Think twice": () => thinkTwiceMedia(here),
  };
  // String() lets any kind of answer be shown: undefined appears as the word "undefined", unlike
  // the "none" from before the first answer. If an opener rejects, the last answer stays.
  return (
    <>
      {Object.entries(forms).map(([label, open]) => (
        <p key={label}>
          <VelmuraButton
            label={label}
            kind="secondary"
            onPressed={async () => setAnswer(String(await open()))}
          />
        </p>
      ))}
      <Text as="p" slots={[answer]}>
        {"The last text: {0}"}
      </Text>
    </>
  );
}
