/*
 * Lets the conductor pick one of the review modes and sends it off if it differs from the present
 * one. The sheet only reports the tapped mode by closing with it; storing it and telling the
 * outcome are left to the function that opened it.
 */
import { useId } from "react";
import type { PageProps } from "#core/pages.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { SettingsRadioRow } from "#ui/settings/settings-rows.tsx";
import type { ReviewMode } from "../posts/moderation.ts";
import styles from "./public-varos.module.css";
import { reviewModeOf, reviewModes } from "./review-modes.ts";

/** Lets the Conductor say whose posts wait for a moderator. */
export async function showReviewModeSheet(here: Place, { id, review }: PublicEcho): Promise<void> {
  // A missing or unknown name resolves to "new_voices", so one row is chosen from the start.
  // Picking that row then counts as no change, and nothing is sent.
  const now = reviewModeOf(review).value;
  const mode = await showVelmuraSheet<{ now: ReviewMode }, ReviewMode>(
    here,
    ReviewModes,
    { now },
    { title: "Who waits for review?" },
  );
  if (!mode || mode === now || here.gone) return;
  const { program, zidure } = here.app;
  // Translated by itself first, since it goes into the message as a value for {0}.
  const label = program.lang.tx(reviewModeOf(mode).label);
  tellOutcome(here, await zidure.moderation.setReviewMode(id, mode), ["Review set to {0}", label]);
}

function ReviewModes({ now, close }: { now: ReviewMode } & PageProps<ReviewMode>) {
  // An id of its own keeps these radio buttons from forming one group with others on the page.
  const group = useId();
  return (
    <div className={styles.modes} role="radiogroup">
      {reviewModes.map((mode) => (
        <SettingsRadioRow key={mode.value} {...mode} group={group} chosen={now} onChanged={close} />
      ))}
    </div>
  );
}
