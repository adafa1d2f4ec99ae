/*
 * Describes the call settings on the privacy page as plain row data that the settings frame draws.
 * A row either names its setting or, where a switch has more to do than store a value, brings its
 * own isOn and turn. Answering without unlocking is of the second kind: switching it off also has
 * to ask the browser for leave to see the lock.
 */
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { SettingsRow } from "#ui/settings/frame/rows.ts";

export const callPrivacyRows: readonly SettingsRow[] = [
  {
    setting: "callHideMyIdentity",
    icon: "visibilityOff",
    title: "Hide my identity when calling",
    subtitle: `People you call see "Velmura call" instead of your handle and photo`,
  },
  {
    setting: "callHidePeerIdentity",
    icon: "shieldMoon",
    title: "Hide caller identity when I receive",
    subtitle: "Your ring screen stays anonymous — for calls in public",
  },
  {
    isOn: ({ settings }) => settings.answerCallsWithoutUnlock,
    turn: turnAnswerWithoutUnlock,
    icon: "lockOpen",
    title: "Answer calls without unlocking",
    subtitle: ({ settings }) =>
      settings.answerCallsWithoutUnlock
        ? "On: answer straight from the lock screen. Off asks for your unlock first. Declining never needs it."
        : "Off: answering asks for your unlock first. Declining never needs it.",
    note: "This is about the computer’s own lock. Velmura’s app lock always has to be opened first.",
  },
  {
    setting: "blockCallRecording",
    icon: "voiceOverOff",
    danger: true,
    title: "Never allow call recording",
    subtitle:
      "On: every request to record you is declined automatically, and the other side is told at once that you don't allow it.",
  },
];

/** An answer can wait only for a lock that the browser tells of, and it does so only with the user's leave. */
async function turnAnswerWithoutUnlock(here: Place, on: boolean): Promise<void> {
  const { program, settings } = here.app;
  // Turning on needs no lock, so the ask is skipped and seesLock is simply true. Turning off
  // starts the ask and the save together, so the save doesn't wait for the user's reply.
  const [seesLock] = await Promise.all([
    on || program.platform.display.askToSeeLock(),
    settings.set("answerCallsWithoutUnlock", on),
  ]);
  // A refusal doesn't undo the switch: the setting has been saved as off, and the notice only
  // tells why the lock can't be noticed.
  if (!seesLock) showVelmuraSnack(here, "This browser doesn't tell Velmura when the computer is locked.");
}
