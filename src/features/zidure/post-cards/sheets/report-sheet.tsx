/*
 * Lets the user report a post or a whole echo, and sends the report through the app's v4 service.
 * The opener builds the notice about the outcome and passes it in as onSent, so the sheet itself
 * only collects a reason, a note and the choice to reveal a sealed post. On sending, it waits for
 * the answer, closes, and then hands over the refusal, if there was one.
 */
import { useId, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { SettingsRadioMark } from "#ui/settings/settings-choice.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import type { OpenedPost } from "../../state/echoes-v4.ts";
import { reportReasons } from "./report-reasons.ts";
import styles from "./sheets.module.css";

/**
 * Has to match the key in reportReasons, as both the list of reasons and the hint compare against
 * it.
 */
const impersonation = "impersonation";

interface ReportSheetProps {
  echo: string;
  /** Without one, the whole echo is reported. */
  post: string | undefined;
  /** A post of a community as this device has opened it, which its reporter may show to the moderators. */
  sealed: OpenedPost | undefined;
  /** It has arrived, or this is why not. The user may have closed the sheet meanwhile. */
  onSent: (refusal: string | undefined) => void;
}

/** Reports a post or an echo to Velmura's moderators. */
export async function showV4ReportSheet(
  here: Place,
  echo: string,
  post?: string,
  { sealed, title = "Report" }: { sealed?: OpenedPost; title?: string } = {},
): Promise<void> {
  // Bound to the place that opened the sheet and not to the sheet, so the outcome can be told
  // after the sheet has closed.
  const onSent = (refusal?: string) => tellOutcome(here, refusal, "Thank you — the report was sent.");
  await showVelmuraSheet(here, ReportSheet, { echo, post, sealed, onSent }, { title });
}

function ReportSheet({ echo, post, sealed, onSent, close }: ReportSheetProps & PageProps) {
  const { app } = usePlace();
  const lang = useLang();
  // Gives the radio buttons a shared name of their own, so that they exclude each other without
  // touching another group on the page.
  const group = useId();
  // Nothing is chosen at first, and the send button has no action until something is.
  const [reason, setReason] = useState<string>();
  const [note, setNote] = useState("");
  // On from the start, so a sealed post is shown to the moderators unless the user switches it
  // off. Without a sealed post there is no switch, and the value changes nothing.
  const [reveals, setReveals] = useState(true);
  const send = useAction(async () => {
    if (!reason) return;
    // The opened post leaves the sheet only with the switch on; otherwise the report carries just
    // the ids, the reason and the note.
    const refusal = await app.zidure.v4.report(echo, post, reason, note, reveals ? sealed : undefined);
    close();
    onSent(refusal);
  });
  // Impersonation is offered for an echo only: that list has ten reasons, the one for a post nine.
  const offered = [...reportReasons].filter(([code]) => !post || code !== impersonation);
  // The same field serves both hints, so a note already typed stays when the reason changes.
  const hint =
    reason === impersonation
      ? "Who is it pretending to be? A link to their own page helps"
      : "Anything to add (optional)";
  return (
    <div className={styles.form}>
      <Text as="p" className={styles.note}>
        {sealed
          ? "Reports go to Velmura's moderators and to this community's Conductor. Nobody is told who reported."
          : "Reports go to Velmura's moderators. Nobody is told who reported."}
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
      {sealed && (
        <VelmuraSwitchTile
          title="Show the moderators this post"
          subtitle={[
            "This community's posts are sealed. Your {0} can show the moderators this one; its seal proves the words are the post's own.",
            [app.program.platform.device.word],
          ]}
          value={reveals}
          onChanged={setReveals}
          contentPadding={0}
          testId="v4-report-reveal"
        />
      )}
      <VelmuraButton
        label="Send report"
        onPressed={reason ? send.run : undefined}
        busy={send.busy}
        testId="v4-report-send"
      />
    </div>
  );
}
