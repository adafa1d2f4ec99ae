import type { AppState } from "#core/hall.ts";
import { RelayPinNoReset, RelayPinResetNotDue, RelayPinWrong } from "#net/api/pin-errors.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import { accountControlSentence, resetCancelled, resetDone } from "../../sign-in/account-control-sentence.ts";
import { loginWithNewPin } from "../../sign-in/sign-in.ts";
import type { PinAsker } from "../asking/pin-ask.ts";

export async function refreshResetWait(app: AppState): Promise<void> {
  const { accountPin, identity, snacks } = app;
  if (!accountPin.waitsForReset || !identity) return;
  const status = await accountPin.pinStatus(identity);
  if (!status || status.resetDueAt === accountPin.pinResetWaitUntil) return;
  if (status.resetDueAt !== undefined) return accountPin.waitForReset(status.resetDueAt);
  await endWait(app);
  snacks.showVelmuraSnack(status.resetDone ? resetDone : resetCancelled);
}

export async function completePinResetHere(app: AppState, ask: PinAsker): Promise<string | undefined> {
  const { accountPin, connection, identity, secureStore } = app;
  if (!identity) return accountPin.noIdentity;
  let message: string | undefined;
  for (;;) {
    const reply = await ask({ kind: "choose", message });
    if (typeof reply !== "object") return undefined;
    try {
      const { accountId, token } = await loginWithNewPin(app, identity, reply.pin, { reset: "complete" });
      await secureStore.saveAccount(accountId, token);
      app.relayAccountId = accountId;
      connection.signInNeeded = false;
      connection.setStatus("registered");
      await endWait(app);
      return undefined;
    } catch (error) {
      if (!(error instanceof RelayException))
        return "The relay could not be reached. Try again when you are online.";
      const isDone = error instanceof RelayPinWrong;
      message = isDone ? resetDone : (accountControlSentence(error) ?? error.message);
      if (error instanceof RelayPinResetNotDue) await accountPin.waitForReset(error.resetDueAt);
      else if (isDone || error instanceof RelayPinNoReset) await endWait(app);
      else continue;
      return message;
    }
  }
}

async function endWait(app: AppState): Promise<void> {
  await app.accountPin.clearResetWait();
  app.aside("connect_fail", app.connection.connectChannel());
}
