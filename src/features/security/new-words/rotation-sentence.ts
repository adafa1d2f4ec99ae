/*
 * Turns a failed request about a move to new words into a sentence that the user can read. The way
 * in is whyNoRotation, which hands the error to whyNotDone together with rotationSentence. That
 * one looks the relay's code up in the table and fills in the end of a lock where the sentence has
 * room for it. A code that the table doesn't have gives undefined, so the wording is then up to
 * whyNotDone.
 */
import { type RelayException, RelayRotationRefused } from "#net/api/relay-errors.ts";
import { plainWhen } from "#ui/language/time-labels.ts";
import { unprovenDevice, whyNotDone } from "../sign-in/account-control-sentence.ts";

const changedMeanwhile = "Your account changed while this was being prepared. Start again.";

/** What the user reads when the relay refuses a move to new words. */
const sentences: Readonly<Record<string, string | ((until: string | undefined) => string)>> = {
  rotation_off: "Moving to new recovery words is not open yet.",
  rotation_locked: (until) =>
    `Two requests to move your account competed, so moving is locked ${until ? `until ${until}` : "for now"}. If one was not you, tap Not me on any device you do not know.`,
  rotation_contested: (until) =>
    `Another request to move your account was already waiting, so both were stopped. Moving is locked ${until ? `until ${until}` : "for 7 days"}. If the other one was not you, tap Not me on any device you do not know.`,
  seq_mismatch: changedMeanwhile,
  key_mismatch: changedMeanwhile,
  stale_statement: "This device's date or time is off. Set it right and start again.",
  key_taken: "Those new words cannot be used. Start again for a fresh set.",
  device_blocked: "This device was reported lost or blocked, so it cannot move the account.",
  no_pin: "Set your Velmura PIN first: Settings → Account → Velmura PIN.",
  no_recovery:
    "Your passkey was not set up to replace a forgotten PIN, so it cannot shorten the wait. Use the 7-day wait instead.",
  not_cosigner: unprovenDevice,
  device_auth_required: unprovenDevice,
  no_pending: "There is no move waiting any more.",
};

/** Why nothing came of what the relay was asked for a move to new words. */
export function whyNoRotation(error: unknown): string {
  return whyNotDone(error, rotationSentence);
}

/**
 * A RelayRotationRefused brings its own code and perhaps a time. With other relay errors the
 * message itself is looked up as the code.
 */
function rotationSentence(error: RelayException): string | undefined {
  const refused = error instanceof RelayRotationRefused;
  const code = refused ? error.code : error.message;
  // Without the check for an own key, a code such as "constructor" would find what the object
  // inherits, and that would be called as a sentence.
  const sentence = Object.hasOwn(sentences, code) ? sentences[code] : undefined;
  const until = refused && error.until !== undefined ? plainWhen(error.until) : undefined;
  // With no time given, rotation_locked reads "locked for now" and rotation_contested "locked for
  // 7 days".
  return typeof sentence === "function" ? sentence(until) : sentence;
}
