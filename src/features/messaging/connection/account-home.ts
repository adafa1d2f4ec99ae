import type { AppState } from "#core/hall.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { unknownThere } from "#features/security/relay-account/relay-account.ts";
import { whyNotDone } from "#features/security/sign-in/account-control-sentence.ts";
import { hasNoAccount, keepLogin } from "#features/security/sign-in/sign-in.ts";
import type { RelayLogin } from "#net/api/account-calls.ts";
import { acdEndpointFor } from "#net/api/cell-calls.ts";
import { RelayPinRequired } from "#net/api/pin-errors.ts";
import {
  type RelayAccountGone,
  RelayBetaFull,
  RelayDeviceUnlisted,
  RelayNotRegistered,
} from "#net/api/relay-errors.ts";
import { logError } from "#platform/log-error.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import { Place } from "#ui/over/place.ts";

type Where = "bootstrap" | "me" | "reauth";

/**
 * The relay says that another cell has the account now. The link goes there from now on, also after a restart; nothing
 * when the host isn't that of a cell, or doesn't know the account.
 */
export async function followMove(
  app: AppState,
  identity: VelmuraIdentity,
  endpoint: string,
  where: Where,
): Promise<RelayLogin | undefined> {
  const { accountPin, connection, log, program, relayAccountId, secureStore } = app;
  const host = endpoint
    .replace(/^https?:\/\//i, "")
    .replace(/\/.*$/s, "")
    .toLowerCase();
  const cell = host.split(".").find((label) => label.startsWith("cell")) ?? host;
  if (!/^cell[1-9]\d{0,3}$/.test(cell) || host !== acdEndpointFor(program.build, cell)) {
    connection.setStatus("error", "The relay named a home this app does not know.");
    log("acd", "moved_refused", { where, host: shortId(host) });
    connection.connectLater();
    return undefined;
  }
  const before = connection.relayUrl;
  try {
    connection.relayUrl = `https://${host}`;
    const login = await accountPin.loginExisting(identity);
    const known = relayAccountId ?? (await secureStore.accountId.read());
    if (known && login.accountId.toLowerCase() !== known.toLowerCase())
      throw new Error("it has another account under these keys");
    await secureStore.relayUrl.save(connection.relayUrl);
    await secureStore.saveAccount(login.accountId, login.token);
    app.relayAccountId = login.accountId;
    connection.setStatus("registered");
    log("acd", "moved", { where, cell, acct: shortId(login.accountId) });
    return login;
  } catch (error) {
    connection.relayUrl = before;
    connection.setStatus("error", `Could not reach your account's new home: ${whyNotDone(error)}`);
    log("error", "moved_fail", { where, cell, err: errorText(error) });
    // The new cell may not have the account yet. What the user has to settle has a sentence.
    if (accountPin.accountControlSentence(error) === undefined) connection.connectLater();
    return undefined;
  }
}

/**
 * Takes the account to the relay for new ones, which may know it already. A work account goes only where it is known: its organisation
 * is at the same relay. Gives why it stays where it is.
 */
export async function goAlong(app: AppState, identity: VelmuraIdentity): Promise<string | undefined> {
  const { accountPin, connection, log, orgs, program } = app;
  const before = connection.relayUrl;
  connection.disconnect();
  try {
    connection.relayUrl = program.build.relay;
    const { accountId } = await (orgs.isWorkAccount
      ? signInWhereKnown(app, identity)
      : accountPin.loginOrRegister(identity));
    await connection.goneAlong();
    log("relay", "went_along", { acct: shortId(accountId) });
    return undefined;
  } catch (error) {
    connection.relayUrl = before;
    logError(log, "go_along_fail", error);
    return whyNotDone(error, (refusal) => {
      if (refusal instanceof RelayDeviceUnlisted) return unknownThere;
      if (refusal instanceof RelayNotRegistered && orgs.isWorkAccount)
        return "Your organisation isn’t at that relay, so your work account stays where it is.";
      return refusal instanceof RelayBetaFull ? "That relay takes no new accounts." : undefined;
    });
  } finally {
    app.aside("connect_fail", connection.comeBack());
  }
}

async function signInWhereKnown(app: AppState, identity: VelmuraIdentity): Promise<RelayLogin> {
  const login = await app.accountPin.loginWithPin(identity, "confirm");
  if (!login) throw new RelayPinRequired();
  await keepLogin(app, login);
  return login;
}

/** How long what the account has here may take to be read before it is wiped. */
const mostWaits = 120;
const waitStep = 250;
const cloudPatience = 30_000;

const ending = new WeakSet<AppState>();

/**
 * The relay says that the account was deleted. If one of the user's devices did that, what is left of it here goes as well. A
 * relay that only says so has lost the account or lies, and nobody else may have the chats.
 */
export async function endVanishedAccount(app: AppState, { proofs }: RelayAccountGone): Promise<void> {
  const { accounts, backups, clock, identity, log, program, secureStore, storeBoot } = app;
  const { connection, recovery, relayAccount, start } = app;
  if (ending.has(app) || !identity) return;
  // Whoever deletes it everywhere still has something to do with its keys, and may not get to know that it is gone.
  if (accounts.isLeavingRelay) return connection.connectLater();
  ending.add(app);
  try {
    const deletedHere = await secureStore.deletedEverywhere.read();
    if (!deletedHere && !(await relayAccount.provesDeletion(proofs))) return relayAccount.noteUnknown();
    // An account that was made from the words since has its backups in the same place. Without them, only those of former words are reached.
    const mayWipe = !identity.isHolder || (await hasNoAccount(app, identity));
    if (mayWipe === undefined) return connection.connectLater();
    log("lifecycle", "account_gone", { why: "me" });
    // The user did that here, and the program ended before the backups were gone. Only the words reach them, which go next.
    if (deletedHere) {
      while (mayWipe && !(await backups.cloud.wipeCloudBackups())) {
        if (!start.bootstrapped) return connection.connectLater();
        const { leavesBackupsThere } = await import("#features/backup/screens/left-in-cloud.ts");
        if (await leavesBackupsThere(new Place(app))) break;
      }
    } else {
      // Only this device can delete what the relay keeps for its passkey.
      await app.aside("passkey_left", recovery.passkey.removePasskeyRecovery({ isGone: true }));
      // The device that has deleted it may not have the words. The chats here don't stay for a cloud that doesn't answer.
      if (mayWipe) await clock.within(cloudPatience, () => backups.cloud.wipeCloudBackups()).catch(() => {});
      // The application that opens after the wipe reads it, and explains the fresh start.
      await program.globalStore.write("fresh_start_notice", "1");
    }
    for (let waits = 0; waits < mostWaits && !storeBoot.dataReady; waits++) await clock.sleep(waitStep);
    await accounts.deleteIdentity();
  } finally {
    ending.delete(app);
  }
}
