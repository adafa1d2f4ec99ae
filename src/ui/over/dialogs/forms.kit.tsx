/*
 * Offers openers for the ways to ask for text: prompts of one line, of several lines and for a
 * password, a sheet with fields of its own, and the question for a recovery code. The sample data
 * leads into the edge cases, such as spaces around a name, a name that is refused and a submit
 * that throws.
 */
import { askRecoveryCodeText } from "#features/security/words/recovery-code-text.tsx";
import { Openers } from "../../kit/openers.tsx";
import { TextField } from "../../text/text-field.tsx";
import { usePlace } from "../place-scope.tsx";
import { velmuraFormSheet } from "./form-sheet.tsx";
import { velmuraPrompt } from "./prompt.tsx";

export function Forms() {
  const here = usePlace();
  return (
    <Openers
      of={{
        "A name": () =>
          velmuraPrompt(here, {
            icon: "edit",
            title: "Edit name",
            hint: "Name",
            initial: " Ada ",
            capitalization: "words",
            maxLength: 40,
            // A returned text is the refusal, and the prompt stays open with it; undefined accepts
            // the name.
            validate: async (name) => (name === "Bob" ? "That name is taken." : undefined),
          }),
        "A long note": () =>
          velmuraPrompt(here, {
            icon: "edit",
            title: "A note on this call, about which a good deal can be said by everybody who was there",
            note: "Only you can read it.",
            hint: "What was it about?",
            maxLines: 6,
          }),
        "A password": () => velmuraPrompt(here, { icon: "lock", title: "Password", obscure: true }),
        "A form": () =>
          velmuraFormSheet(here, {
            icon: "person",
            title: "Tea",
            confirmLabel: "Invite",
            initial: { who: "", when: "" },
            // `change` replaces everything the form holds, so each field spreads `tea` first.
            // Without that, typing in "When" would drop what stands in "Who".
            form: (tea, change) => (
              <>
                <TextField
                  name="Who"
                  hint="Who"
                  value={tea.who}
                  onChange={(who) => change({ ...tea, who })}
                  autofocus
                />
                <TextField
                  name="When"
                  hint="When"
                  value={tea.when}
                  onChange={(when) => change({ ...tea, when })}
                />
              </>
            ),
            // Throws where it could return a refusal, so the sheet takes the path of an unexpected
            // failure and stays open. Undefined closes it with true.
            submit: async ({ who }) => {
              if (who === "") throw new Error("nobody is invited");
              return undefined;
            },
          }),
        "A recovery code": () => askRecoveryCodeText(here),
      }}
    />
  );
}
