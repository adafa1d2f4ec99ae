/*
 * Asks for a reason and a note, sends the report and tells how it went. showV4ReportSheet opens
 * the sheet and waits for its result. ReportSheet makes the call itself and closes with the
 * answer, which the opener then turns into a snack.
 */
import { useId, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraButton } from "#ui/elements/buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets.tsx";
import { tellOutcome } from "#ui/over/snacks.ts";
import { SettingsRadioMark } from "#ui/settings/settings-choice.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./sheets.module.css";

/**
 * Named because the list, the filter and the hint must all mean the same code.
 */
const impersonation = "impersonation";

const reasons = [
  ["abuse", "Abuse or harassment"],
  ["hate", "Hate"],
  ["sexual", "Sexual content"],
  ["violence", "Violence"],
  ["self_harm", "Self-harm"],
  ["child", "A child at risk"],
  ["spam", "Spam"],
  ["illegal", "Against the law"],
  [impersonation, "Pretending to be someone else"],
  ["other", "Something else"],
] as const;

interface ReportSheetProps {
  echo: string;
  /** Without one, the whole echo is reported. */
  post: string | undefined;
}

/**
 * Wraps the refusal, since that is undefined when nothing was refused. The object is still truthy
 * then, so a report that went through differs from a sheet that closed without a result, after
 * which nothing is told.
 */
type Sent = { readonly refusal: string | undefined };

/** Reports a post or an echo to Velmura's moderators. */
export async function showV4ReportSheet(
  here: Place,
  echo: string,
  post?: string,
  { title = "Report" }: { title?: string } = {},
): Promise<void> {
  const sent = await showVelmuraSheet<ReportSheetProps, Sent>(here, ReportSheet, { echo, post }, { title });
  if (sent) tellOutcome(here, sent.refusal, "Thank you — the report was sent.");
}

function ReportSheet({ echo, post, close }: ReportSheetProps & PageProps<Sent>) {
  const { app } = usePlace();
  const lang = useLang();
  // The radios need one shared name to exclude each other, and one that no other group on the page
  // has.
  const group = useId();
  const [reason, setReason] = useState<string>();
  const [note, setNote] = useState("");
  const send = useAction(async () => {
    // Closes only after the call has answered, so the sheet stays open and its button busy
    // meanwhile. If the call throws, `close` isn't reached.
    if (reason) close({ refusal: await app.zidure.v4.report(echo, post, reason, note) });
  });
  // Impersonation is offered only for a whole echo: ten reasons without a post, nine with one.
  const offered = reasons.filter(([code]) => !post || code !== impersonation);
  const hint =
    reason === impersonation
      ? "Who is it pretending to be? A link to their own page helps"
      : "Anything to add (optional)";
  return (
    <div className={styles.form}>
      <Text as="p" className={styles.note}>
        Reports go to Velmura's moderators. Nobody is told who reported.
      </Text>
      <div className={styles.reasons} role="radiogroup" aria-label={lang.tx("Report")}>
        {offered.map(([code, label]) => (
          <label key={code} className={styles.reason} data-testid={`v4-report-${code}`}>
            <input type="radio" name={group} checked={code === reason} onChange={() => setReason(code)} />
            <SettingsRadioMark selected={code === reason} />
            <Text>{label}</Text>
          </label>
        ))}
      </div>
      <TextField
        name={hint}
        hint={hint}
        value={note}
        onChange={setNote}
        maxLength={500}
        testId="v4-report-note"
      />
      <VelmuraButton
        label="Send report"
        onPressed={reason ? send.run : undefined}
        busy={send.busy}
        testId="v4-report-send"
      />
    </div>
  );
}
