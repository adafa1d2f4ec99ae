/*
 * Shows how the photo safety model stands and, once it is ready, lets the user try it on a photo.
 * The component reads the guard through `useApp`, and its button starts `testPhoto`, which picks a
 * photo, has it scored and sets the score against the bars of the loaded pack. The result is only
 * shown in a notice; the code here keeps none of it.
 */
import { pickOnePhoto } from "#features/media/cropping/pick-one-photo.ts";
import type { MediaGuard } from "#features/safety/model/media-guard.ts";
import type { Bars } from "#features/safety/model/safety-pack.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import type { Words } from "#ui/language/lang.ts";
import { velmuraNotice } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./safety-model-status.module.css";

const title = "Photo safety check";

/** For Diagnostics: how the safety model stands, and what it makes of a photo of the user's choice. */
export function SafetyModelStatus() {
  const here = usePlace();
  const status = useApp(({ program }) => statusOf(program.mediaGuard));
  const ready = useApp(({ program }) => program.mediaGuard.state === "ready");
  // `useAction` gives the button both its handler and the busy flag that it shows while a test
  // runs.
  const test = useAction(() => testPhoto(here));
  return (
    <div className={styles.lines}>
      <Text as="p" role="status" {...worded(status)} />
      {ready && <VelmuraButton label="Test a photo" icon="image" busy={test.busy} onPressed={test.run} />}
    </div>
  );
}

function statusOf({ detail, pack, state }: MediaGuard): Words {
  // A loaded pack decides first, whatever `state` says, since its version and backend are what the
  // text needs.
  if (pack) return ["Safety model ready · v{0} · {1} · self-test passed", pack.version, pack.backend];
  if (state === "off") return "Safety model not started (both safety switches are off)";
  return state === "loading" ? "Safety model loading…" : ["Safety model unavailable · {0}", [detail]];
}

async function testPhoto(here: Place): Promise<void> {
  const { mediaGuard } = here.app.program;
  const photo = await pickOnePhoto(here, { title });
  // There is no photo if the user backs out of picking, and no place to answer in if they have
  // left.
  if (!photo || here.gone) return;
  const score = await mediaGuard.scoreBytes(photo);
  // The pack is read after the scoring, so the bars are those that hold when the verdict is given.
  const { pack } = mediaGuard;
  if (here.gone) return;
  // This stands before the check of the score: without a pack there are no bars to compare with,
  // and "not ready" tells more than "could not be checked".
  if (!pack) return showVelmuraSnack(here, "The safety model is not ready on this device yet");
  // Compared with undefined, because 0 is a score like any other.
  if (score === undefined) return showVelmuraSnack(here, "This photo could not be checked");
  // Rounded for reading only. With a bar of 0.5, a score of 0.4996 is written as 0.500 and still
  // counts as below it, since `verdictOf` gets the unrounded numbers.
  const bars = [pack.blur, pack.nudge, pack.block].map((bar) => bar.toFixed(2));
  const body = (
    <div className={styles.lines}>
      <Text as="p" className={styles.score} slots={[score.toFixed(3)]}>
        {"Score {0}"}
      </Text>
      <Text as="p">{verdictOf(score, pack)}</Text>
      <Text as="p" className={styles.small} slots={[...bars, pack.version, pack.backend]}>
        {"Blur at {0} · Ask the sender at {1} · Group refuses at {2} · model v{3}, {4}"}
      </Text>
      <Text as="p" className={styles.small}>
        Checked on this device only. The score is not saved, logged or sent.
      </Text>
    </div>
  );
  await velmuraNotice(here, { icon: "shield", title, body });
}

/**
 * Goes from the highest bar down and stops at the first that is reached, so it counts on nudge ≤
 * blur ≤ block. A score equal to a bar has reached it: with bars of 0.5, 0.7 and 0.9, a score of
 * 0.7 is blurred and 0.69 only has the sender asked.
 */
function verdictOf(score: number, { block, blur, nudge }: Bars): string {
  if (score >= block)
    return "Blurred on arrival, the sender is asked first, and a group with No explicit media refuses it.";
  if (score >= blur) return "Blurred on arrival, and the sender is asked first.";
  return score >= nudge
    ? "The sender is asked first; it arrives unblurred."
    : "Shown as it is: below every bar.";
}
