/*
 * Turns errors from relay calls into sentences for people. whyNotDone is the general way in and
 * gives a sentence for whatever it gets, while accountControlSentence knows the refusals about
 * devices, PINs and moved accounts and gives undefined for the rest. A caller can pass sentenceFor
 * to word a refusal of its own, which is asked after the general ones. The exported constants are
 * sentences that are also used outside these functions or stand for outcomes without an error.
 */
import {
  RelayDeviceAuthRequired,
  RelayDeviceBlocked,
  RelayDeviceTooNew,
  RelayPinLocked,
  RelayPinNoReset,
  RelayPinRequired,
  RelayPinResetNotDue,
  RelayPinWrong,
} from "#net/api/pin-errors.ts";
import {
  RelayDeviceRequestGone,
  RelayException,
  RelayIdentityRotated,
  RelayKeysOutdated,
} from "#net/api/relay-errors.ts";
import { isFullDisk } from "#platform/platform.ts";
import { diskIsFull } from "#ui/attempt.ts";
import { whenSentence } from "#ui/language/time-labels.ts";

export const noSession = "This device holds no account session, so the relay cannot be asked.";

/** For whatever `mayBeDone`. */
export const perhapsDone =
  "The relay did not answer, so it may have been done all the same. Look again when you are online.";

export const noAnswer = "The relay could not be reached. Try again when you are online.";

export const resetCancelled = "The PIN reset was cancelled from one of your devices.";

/** By another device, or here when the relay's answer was lost. */
export const resetDone = "The new PIN has been chosen already. Enter it to go on.";

export const unprovenDevice =
  "This device could not prove itself to the relay. Check your connection and try again.";

export const keysOnTheirWay =
  "Your account has moved to new recovery words, and this device still waits for its new keys. Open Velmura on the device that asked for the move, then try again.";

/** Words a refusal that has no general sentence. */
export type RefusalSentence = (refusal: RelayException) => string | undefined;

/** Why the relay hasn't done what it was asked, for people to read. An error's own text is for the log. */
export function whyNotDone(error: unknown, sentenceFor?: RefusalSentence): string {
  // A full disk has to be looked for first. It would otherwise fall to the next line and be told
  // as a relay that couldn't be reached.
  if (isFullDisk(error)) return diskIsFull;
  // An error that isn't a RelayException carries no answer of the relay, so it is told as a
  // missing connection.
  if (!(error instanceof RelayException)) return noAnswer;
  const sentence = accountControlSentence(error) ?? sentenceFor?.(error);
  return sentence ?? "The relay could not do that just now. Try again in a moment.";
}

/** What people read when the relay won't let them change or open the account; nothing for any other error. */
export function accountControlSentence(error: unknown): string | undefined {
  // The first match wins, and instanceof also matches subclasses, so a class has to be tested
  // before one that it extends.
  if (error instanceof RelayDeviceRequestGone) {
    return "That request was already answered, or the device has joined.";
  }
  if (error instanceof RelayDeviceBlocked) {
    return "This device was blocked from the account from another device.";
  }
  if (error instanceof RelayDeviceAuthRequired) return unprovenDevice;
  if (error instanceof RelayDeviceTooNew) {
    // settlesIn is in seconds and is rounded up, so nobody is sent back too early: 3600 gives "an
    // hour", 3601 gives "2 hours".
    const hours = Math.ceil(error.settlesIn / 3600);
    const wait = hours < 2 ? "an hour" : `${hours} hours`;
    return `This device joined your account less than 72 hours ago, so it cannot do that yet. Use another of your devices, or try here in ${wait}.`;
  }
  if (error instanceof RelayPinNoReset) return resetCancelled;
  if (error instanceof RelayPinResetNotDue) {
    return `Your PIN reset is under way. You can choose a new PIN ${whenSentence(error.resetDueAt)}.`;
  }
  if (error instanceof RelayPinLocked) {
    return `Too many wrong PINs. Try again ${whenSentence(error.until)}. Every device of yours has been told.`;
  }
  if (error instanceof RelayPinWrong) return wrongPin(error.triesLeft);
  if (error instanceof RelayIdentityRotated) {
    return "Your account moved to new recovery words on another device. The 12 words on this device open nothing now.";
  }
  if (error instanceof RelayKeysOutdated) return keysOnTheirWay;
  if (error instanceof RelayPinRequired) return "Enter your Velmura PIN.";
  return undefined;
}

function wrongPin(triesLeft: number): string {
  const wrong = "That Velmura PIN is not right.";
  // With no tries left there is nothing to count, so the second sentence is dropped.
  if (triesLeft < 1) return wrong;
  return `${wrong} ${triesLeft === 1 ? "1 try" : `${triesLeft} tries`} left before it locks.`;
}
