import { perhapsDone } from "#features/security/sign-in/account-control-sentence.ts";
import { mayBeDone } from "#net/api/insist.ts";
import { RelayPinRequired } from "#net/api/pin-errors.ts";
import { RelayAccountGone, RelayException } from "#net/api/relay-errors.ts";
import { shortId } from "#platform/log-text.ts";
import { accountLabel } from "#storage/account-entry.ts";
import { tr } from "#ui/language/tr.ts";
import type { AppState } from "../app-state.ts";
import type { Program } from "../program.ts";
import { eraseAccount } from "./erase-account.ts";

const askPin = "Enter your Velmura PIN.";
const passkeyIsOff =
  "Passkey recovery was turned off before the relay answered; turn it on again in Settings if you keep this account.";

/** Takes the open account off this computer, and opens the application anew. False when something stayed. */
export async function deleteIdentity(app: AppState): Promise<boolean> {
  const { devices, connection, log, notices, program, slot } = app;
  // Marks the account as being wiped, so that the next start finishes the wipe if this one is interrupted.
  await app.aside("wipe_unmarked", program.accountSlots.startLeaving(slot));
  await program.bootHint.save(slot, { onboarded: false, locked: false });
  await app.hangUp();
  // Disconnect and drop the identity first, or the device would sign in again once the relay has forgotten it.
  connection.disconnect();
  app.identity = undefined;
  await notices.wake.unregister();
  if (devices.deviceId) await app.aside("revoke_fail", devices.revokeDevice(devices.deviceId));

  let allGone = true;
  // Once the account is closed, nothing that still goes on in it can write into what is being deleted.
  await program.restart(async () => {
    allGone = await eraseAccount(program, slot);
    log("lifecycle", "identity_wiped");
  });
  if (!allGone) showWhatIsLeft(program);
  return allGone;
}

/** Reports an incomplete wipe in the application that is open now, since that of the deleted account has ended. */
export function showWhatIsLeft({ app }: Program): void {
  const message = "Some of what this account kept here couldn't be deleted.";
  app.snacks.showVelmuraSnack(message, { kind: "error", duration: 15_000 });
}

export interface DeletionEverywhere {
  pin?: string | undefined;
  /** Backups are left in the cloud, which doesn't answer. True to try again; otherwise they stay there for good. */
  waitForCloud?: () => Promise<boolean>;
}

/** Deletes the account at the relay and then here. Returns the reason when that failed. */
export async function deleteAccountEverywhere(
  app: AppState,
  { pin, waitForCloud }: DeletionEverywhere,
): Promise<string | undefined> {
  const { accountPin, accounts, connection, log, program, recovery, secureStore } = app;
  if (!(await secureStore.token.read())) {
    return "This device holds no account session, so the relay cannot be asked. Delete the identity on this device instead.";
  }
  if (accountPin.accountPinSet && pin === undefined) return askPin;
  const name = accountLabel(accounts.own);
  const hadPasskey = recovery.passkey.passkeyRecovery;
  const cancelled = await recovery.passkey.removePasskeyRecovery();
  if (cancelled) return cancelled;
  try {
    await deleteAtRelay(app, pin === undefined ? undefined : await accountPin.verifierFor(pin));
  } catch (error) {
    if (error instanceof RelayPinRequired) {
      accountPin.accountPinSet = true;
      app.changed();
      return askPin;
    }
    const { message } = error as Error;
    log("lifecycle", "account_delete_fail", { e: shortId(message) });
    const isRefused = error instanceof RelayException;
    if (!isRefused && !mayBeDone(error)) {
      return hadPasskey
        ? `The relay could not be reached, so your account was not deleted. ${passkeyIsOff}`
        : "The relay could not be reached. Nothing was changed; try again when you are online.";
    }
    const reason = isRefused ? (accountPin.accountControlSentence(error) ?? message) : perhapsDone;
    return hadPasskey ? `${reason} ${passkeyIsOff}` : reason;
  }
  log("lifecycle", "account_deleted_everywhere");
  connection.disconnect();
  // If the program ends here, the next start goes on.
  await app.aside("deletion_unmarked", secureStore.deletedEverywhere.save(true));
  // Only the words reach them, which go next.
  while (!(await app.backups.cloud.wipeCloudBackups())) if (!(await waitForCloud?.())) break;
  if (await accounts.deleteIdentity())
    program.app.snacks.showVelmuraSnack([tr("account_deleted"), name], { kind: "success" });
  return undefined;
}

/** When its answer was lost, now or at an earlier try, the relay has deleted the account all the same. */
async function deleteAtRelay({ orgs, relay, relayAccount }: AppState, verifier?: string): Promise<void> {
  const proofs = await relayAccount.deletionProofs();
  try {
    await relay.deleteAccount(verifier, proofs, orgs.ending.leave);
  } catch (error) {
    const answer = await relay.me().catch((reason: unknown) => reason);
    if (!(answer instanceof RelayAccountGone)) throw error;
  }
}
