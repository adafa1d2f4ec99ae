/*
 * Works out how far the recording of a pattern has come and puts that into words for the card and
 * the pill. Nothing is kept here: stage and text follow from the takes that are passed in.
 */
import type { Words } from "#ui/language/lang.ts";
import { type DuressStep, duress } from "./duress.ts";
import { fewestTaps, tapsOf } from "./tap-pattern.ts";

/** How far the setting up of a pattern has come. */
export type Stage = "recording" | "nothing" | "tooFew" | "first" | "same" | "differ" | "unconfirmed";

type Take = readonly DuressStep[];

/**
 * The order of the tests matters: a running recording hides all else, and a take that is too short
 * is reported before it is compared. Takes match only if spots, their order and the taps on each
 * agree, so `home0/3,6*3` and `home0/3,6*4` give `differ`.
 */
export function stageOf(isRecording: boolean, steps: Take, first: Take | undefined): Stage {
  if (isRecording) return "recording";
  // A first take without a current one means that the second recording was stopped before a tap.
  if (steps.length === 0) return first ? "unconfirmed" : "nothing";
  if (tapsOf(steps) < fewestTaps) return "tooFew";
  if (!first) return "first";
  return duress.patternSecret(first) === duress.patternSecret(steps) ? "same" : "differ";
}

export function statusOf(stage: Stage, steps: Take): Words {
  const taps = tapsOf(steps);
  const spots = steps.length;
  switch (stage) {
    case "recording":
      return "Recording. Go anywhere in the app and tap your spot — or spots — the way you will do it for real. Press Done on the pill at the top when you have finished.";
    case "nothing":
      return "Nothing recorded yet.";
    case "tooFew":
      return taps === 1
        ? "That was one tap. Use at least 3."
        : ["That was {0} taps. Use at least {1}.", taps, fewestTaps];
    case "first":
      return spots === 1
        ? ["Recorded: {0} taps on 1 spot. Now repeat it exactly, to confirm.", taps]
        : ["Recorded: {0} taps on {1} spots. Now repeat it exactly, to confirm.", taps, spots];
    case "same":
      return "Both takes match. Save it.";
    case "differ":
      return "The two takes did not match. Record it again from the start.";
    case "unconfirmed":
      return "Repeat the pattern to confirm.";
  }
}

/**
 * Two spots with three taps and one tap read "4 taps on 2 spots".
 */
export function pillTextOf(steps: Take): Words {
  const taps = tapsOf(steps);
  const spots = steps.length;
  if (taps === 0) return "Recording — tap your pattern";
  if (taps === 1) return "1 tap on 1 spot";
  return spots === 1 ? ["{0} taps on 1 spot", taps] : ["{0} taps on {1} spots", taps, spots];
}
