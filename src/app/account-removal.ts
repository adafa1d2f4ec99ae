import { RelayPinRequired } from "../net/api/pin-errors.ts";
import { RelayException } from "../net/api/relay-errors.ts";
import { shortId } from "../platform/log-text.ts";
import type { AppState } from "./app-state.ts";
import { eraseAccount } from "./erase-account.ts";

const askPin = "Enter your Velmura PIN.";

/** Takes the open account off this computer, and opens the application anew. */
export async function deleteIdentity(app: AppState): Promise<void> {
  const { devices, link, log, program, slot } = app;
  // The next start then begins anew, even if this is interrupted.
  await program.bootHint.save(slot, { onboarded: false, locked: false });
  await app.hangUp();
  // Or it would sign in again as soon as the relay forgets this device.
  link.disconnect();
  if (devices.deviceId) await devices.revokeDevice(devices.deviceId);

  const { relayUrl } = link;
  let failures: unknown[] = [];
  // Once the account is closed, nothing that still goes on in it can write into what is being deleted.
  await program.restart(async () => {
    failures = await eraseAccount(program, slot);
    // The next account here begins on the same relay.
    const { relayUrl: kept } = program.secureStoreOf(slot);
    await kept.save(relayUrl).catch((error) => failures.push(error));
    log("lifecycle", "identity_wiped");
  });
  if (failures.length > 0) throw failures[0];
}

/** Gives why the account is still there. */
export async function deleteAccountEverywhere(
  app: AppState,
  pin: string | undefined,
): Promise<string | undefined> {
  const { accountPin, accounts, log, relay, secureStore } = app;
  if (!(await secureStore.token.read())) {
    return "This device holds no account session, so the relay cannot be asked. Delete the identity on this device instead.";
  }
  if (accountPin.accountPinSet && pin === undefined) return askPin;
  try {
    await relay.deleteAccount(pin === undefined ? undefined : await accountPin.verifierFor(pin));
  } catch (error) {
    if (error instanceof RelayPinRequired) {
      accountPin.accountPinSet = true;
      app.changed();
      return askPin;
    }
    const { message } = error as Error;
    log("lifecycle", "account_delete_fail", { e: shortId(message) });
    if (!(error instanceof RelayException)) {
      return "The relay could not be reached. Nothing was changed; try again when you are online.";
    }
    return accountPin.accountControlSentence(error) ?? message;
  }
  log("lifecycle", "account_deleted_everywhere");
  await accounts.deleteIdentity();
  return undefined;
}
