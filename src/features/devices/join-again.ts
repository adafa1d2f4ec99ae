import type { AppState } from "#core/hall.ts";
import { whyNotDone } from "#features/security/sign-in/account-control-sentence.ts";
import { RelayPinRequired, RelayPinResetStarted } from "#net/api/pin-errors.ts";
import { RelayIdentityRotated } from "#net/api/relay-errors.ts";
import { errorText } from "#platform/log-text.ts";

/** Brings a device with the words back that another one has removed. Gives why it didn't work; nothing also when the user turned away. */
export async function joinAgain(app: AppState): Promise<string | undefined> {
  const { accountPin, devices, identity, log } = app;
  if (!identity?.isHolder) return undefined;
  try {
    await accountPin.loginOrRegister(identity, { mustType: true });
  } catch (error) {
    log("device", "join_again_fail", { err: errorText(error) });
    if (error instanceof RelayIdentityRotated) devices.noteWordsRetired();
    if (error instanceof RelayPinRequired || error instanceof RelayPinResetStarted) return undefined;
    return whyNotDone(error);
  }
  return (await comeBackAsNew(app))
    ? undefined
    : "The relay did not let this device join. Try again in a moment.";
}

/** For a removed device that has signed in with the PIN. Gives whether the relay has let it join. */
export async function comeBackAsNew({ connection, devices, secureStore }: AppState): Promise<boolean> {
  // The others go by certificates, and the old one is from before the removal.
  await secureStore.devCert.remove();
  if (!(await devices.presentAgain())) return false;
  await connection.comeBack();
  return true;
}
