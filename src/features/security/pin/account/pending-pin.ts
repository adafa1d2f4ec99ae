import type { AppState } from "#core/hall.ts";
import { RelayDeviceTooNew, RelayPinWrong } from "#net/api/pin-errors.ts";
import { RelayException, RelayKeysOutdated } from "#net/api/relay-errors.ts";
import type { RotationRecord } from "../../new-words/rotation-record.ts";

/**
 * A changed PIN is on the disk before the relay hears of it, and until it is known to have it. So whatever gets lost between them,
 * the next refresh sends it again, and there is one PIN in the end.
 */
export async function notePending(
  { secureStore }: AppState,
  verifier: string,
  lockRecord: string,
): Promise<void> {
  // A record whose verifier isn't pending counts for nothing, so this one goes first.
  await secureStore.pinPendingLock.save(new Map([[verifier, lockRecord]]));
  await secureStore.pinPending.save(verifier);
}

/** The one that was pending before, if any, is again. */
export async function dropPending({ secureStore }: AppState, before?: string): Promise<void> {
  await secureStore.pinPending.keep(before);
  await secureStore.pinPendingLock.keep(new Map());
}

/** Tells the relay of a PIN that it couldn't be told of when the user chose it. */
export async function sendPendingPin(app: AppState, verifier: string): Promise<void> {
  const { accountPin, clock, devices, log, secureStore } = app;
  if (!(await secureStore.token.read()) || !(await devices.deviceToken())) return;
  // A newer PIN may have replaced this one meanwhile.
  if ((await secureStore.pinPending.read()) !== verifier || (await hasOldKeys(app))) return;
  try {
    await putPin(app, verifier, await secureStore.pinVerifier.read());
    await endWait(app);
    accountPin.pinSetAt = clock.now();
    log("security", "pin_change_sent");
    app.changed();
  } catch (error) {
    if (error instanceof RelayDeviceTooNew) accountPin.pinSettlesInSec = error.settlesIn;
    if (error instanceof RelayPinWrong) await giveWay(app);
    // After any other error the PIN stays pending, and is sent again later.
  }
}

async function endWait(app: AppState): Promise<void> {
  const { accountPin } = app;
  await dropPending(app);
  accountPin.pinWaits = false;
  accountPin.pinSettlesInSec = 0;
}

/**
 * This device takes the new words into use. What waits was made with the old ones, and could never be typed again: the move has brought
 * the same PIN, or it waits on as the new words make it. A second time it changes nothing.
 */
export async function takeAlong(app: AppState, { pins = {}, verifier }: RotationRecord): Promise<void> {
  const { pinPending, pinPendingLock } = app.secureStore;
  const pending = await pinPending.read();
  if (pending === undefined || Object.values(pins).includes(pending)) return;
  const next = pins[pending];
  if (!next) await giveWay(app);
  else if (next === verifier) await endWait(app);
  else await notePending(app, next, (await pinPendingLock.read()).get(pending) ?? "");
}

/**
 * Another device has changed the PIN since, or has moved the account to new words, with which nobody can make this one without its digits.
 * The account's PIN counts, so the user is asked for it here.
 */
export async function giveWay(app: AppState): Promise<void> {
  const { accountPin, log } = app;
  await endWait(app);
  await accountPin.keepVerifier(undefined);
  accountPin.pinSetupDue = true;
  log("security", "pin_change_outdated");
  app.changed();
}

/** The account has moved to new words. A PIN that is made with the keys from before could never be typed again. */
export async function hasOldKeys({ devices, newWords }: AppState): Promise<boolean> {
  await newWords.refreshRotation();
  return newWords.keysOutdated || devices.wordsRetired;
}

/**
 * Fails before the relay is shown a PIN that was made with the keys from before a move to new words: it would call the right one wrong, and
 * lock it out after some tries.
 */
export async function refuseOldKeys(app: AppState): Promise<void> {
  if (await hasOldKeys(app)) throw new RelayKeysOutdated();
}

/** With `old`, only if that still is the account's PIN. */
export async function putPin(app: AppState, verifier: string, old?: string): Promise<void> {
  const { accountPin, newWords, relay } = app;
  const shareId = (await accountPin.shareId()) ?? "";
  const moved = await newWords.pinWithNewWords(verifier);
  const put = () => relay.putPin(verifier, shareId, { moved, old });
  const share = await put().catch(async (unanswered) => {
    if (unanswered instanceof RelayException) throw unanswered;
    // The relay may have taken it, and only the answer was lost. For the same PIN it gives the share again.
    return put().catch((error) => {
      throw error instanceof RelayDeviceTooNew || error instanceof RelayPinWrong ? error : unanswered;
    });
  });
  await accountPin.keepVerifier(verifier);
  await newWords.notePinTaken(verifier);
  await accountPin.takeShare(share);
}
