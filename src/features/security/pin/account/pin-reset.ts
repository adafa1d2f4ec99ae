/*
 * Follows a PIN reset from its wait to its end on this device. One path compares the stored due
 * time with the relay's status and moves or ends the wait; the other asks for a new PIN and signs
 * in with it to complete the reset. Both finish through the same helper, which clears the wait and
 * then connects, so whatever the connection needs must be stored before it runs.
 */
import type { AppState } from "#core/hall.ts";
import { RelayPinNoReset, RelayPinResetNotDue, RelayPinWrong } from "#net/api/pin-errors.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import {
  accountControlSentence,
  resetCancelled,
  resetDone,
  whyNotDone,
} from "../../sign-in/account-control-sentence.ts";
import { isWithoutAccount, loginWithNewPin } from "../../sign-in/sign-in.ts";
import type { PinAsker } from "../asking/pin-ask.ts";

export async function refreshResetWait(app: AppState): Promise<void> {
  const { accountPin, identity, snacks } = app;
  if (!accountPin.waitsForReset || !identity) return;
  let status: Awaited<ReturnType<typeof accountPin.pinStatus>>;
  try {
    status = await accountPin.pinStatus(identity);
  } catch (error) {
    const message = await endWithoutAccount(app, error);
    return message === undefined ? undefined : snacks.showVelmuraSnack(message);
  }
  // Without a status nothing is known, so the wait stands. A different due time replaces the
  // stored one, and a missing one means that the reset was completed or cancelled.
  if (!status || status.resetDueAt === accountPin.pinResetWaitUntil) return;
  if (status.resetDueAt !== undefined) return accountPin.waitForReset(status.resetDueAt);
  await endWait(app);
  snacks.showVelmuraSnack(status.resetDone ? resetDone : resetCancelled);
}

/**
 * Gives undefined on success and also when the user leaves the question, otherwise the text to
 * show. Only a relay error that leaves the wait as it is leads to another round, with its text in
 * the next question.
 */
export async function completePinResetHere(app: AppState, ask: PinAsker): Promise<string | undefined> {
  const { accountPin, connection, identity, secureStore } = app;
  if (!identity) return accountPin.noIdentity;
  let message: string | undefined;
  for (;;) {
    const reply = await ask({ kind: "choose", message });
    // Leaving, or answering "forgot", keeps the wait, so the user can come back to it.
    if (typeof reply !== "object") return undefined;
    try {
      const { accountId, token } = await loginWithNewPin(app, identity, reply.pin, { reset: "complete" });
      // Account and token are saved before endWait, which opens the channel.
      await secureStore.saveAccount(accountId, token);
      app.relayAccountId = accountId;
      connection.signInNeeded = false;
      connection.setStatus("registered");
      await endWait(app);
      return undefined;
    } catch (error) {
      if (!(error instanceof RelayException)) return whyNotDone(error);
      if (isWithoutAccount(error)) return endWithoutAccount(app, error);
      // In this sign-in a wrong PIN is taken to mean that the reset is already done, so the wait
      // ends instead of asking again.
      const isDone = error instanceof RelayPinWrong;
      message = isDone ? resetDone : whyNotDone(error);
      if (error instanceof RelayPinResetNotDue) await accountPin.waitForReset(error.resetDueAt);
      else if (isDone || error instanceof RelayPinNoReset) await endWait(app);
      else continue;
      return message;
    }
  }
}

/**
 * Nobody can choose a PIN for these keys any more. The next connection finds out what has become of the account, and the user reads of
 * it there.
 */
async function endWithoutAccount(app: AppState, error: unknown): Promise<string | undefined> {
  await endWait(app);
  return accountControlSentence(error);
}

async function endWait(app: AppState): Promise<void> {
  await app.accountPin.clearResetWait();
  app.aside("connect_fail", app.connection.connectChannel());
}
