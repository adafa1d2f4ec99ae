/*
 * Opens a sheet in which a recovery code is pasted or typed, and hands it back as the sheet's
 * result. The text and the problem below it are state of the sheet: pasting replaces both, and
 * continuing strips the whitespace, checks the form and then either closes with the code or sets
 * the problem. A caller therefore gets a code that has passed `looksLikeRecovery` and has no
 * whitespace in it.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./recovery-code-text.module.css";

/** Lets the user paste or type a recovery code. */
export function askRecoveryCodeText(here: Place): Promise<string | undefined> {
  return showVelmuraSheet(here, RecoveryCodeText, {}, { title: "Paste your recovery code" });
}

function RecoveryCodeText({ close }: PageProps<string>) {
  const { desk } = usePlace().app.program.platform;
  const [text, setText] = useState("");
  const [problem, setProblem] = useState<string>();
  const paste = useAction(async () => {
    // Trimmed first, so that a clipboard with nothing but spaces or line breaks counts as empty.
    const pasted = (await desk.paste()).trim();
    setText(pasted);
    setProblem(pasted === "" ? "Nothing to paste." : undefined);
  });

  function enter(): void {
    // Mail breaks such a long line, and whoever types it may do so too.
    const code = text.replace(/\s/g, "");
    // A wrong code doesn't close the sheet. The text stays as it was typed, so the user can
    // correct it.
    if (recoveryQr.looksLikeRecovery(code)) close(code);
    else setProblem("That is not a Velmura recovery code.");
  }

  return (
    <div className={styles.sheet}>
      <Text as="p">
        {
          'The code as text — copied from "Your recovery code" on the device that made it, or typed from the sheet. It starts with VLMQ1.'
        }
      </Text>
      <TextField
        name="Paste your recovery code"
        value={text}
        onChange={setText}
        hint="VLMQ1.…"
        autofocus
        minLines={2}
        maxLines={4}
        plain
        problem={problem}
        className={styles.code}
        testId="recovery-code-text"
      />
      <VelmuraButtonBar>
        <VelmuraButton
          label="Paste from clipboard"
          kind="secondary"
          busy={paste.busy}
          onPressed={paste.run}
        />
        <VelmuraButton label="Continue" onPressed={enter} />
      </VelmuraButtonBar>
    </div>
  );
}
