import type { AppState } from "#core/hall.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { isValidMnemonic } from "#crypto/identity/recovery-words.ts";
import type { RelayLogin } from "#net/api/account-calls.ts";
import { RelayPinLocked, RelayPinResetStarted } from "#net/api/pin-errors.ts";
import {
  RelayAlreadyRegistered,
  RelayBetaFull,
  RelayNoSigningKey,
  RelayNotRegistered,
} from "#net/api/relay-errors.ts";
import { logError } from "#platform/log-error.ts";
import { whenSentence } from "#ui/language/time-labels.ts";
import { accountControlSentence, whyNotDone } from "../sign-in/account-control-sentence.ts";
import { makeAccount } from "./registration.ts";

/** Results of a restore that aren't texts for the user: the caller acts on them. */
export const resetPending = "__velmura_pin_reset_pending__";
export const unknownIdentity = "__velmura_unknown_identity__";

export interface RestoreOptions {
  /**
   * For typed words: asks whether to make a new account when no relay knows them. Words that lead to no account are
   * forgotten, or the next account would be made from them.
   */
  mayBeNew?: () => Promise<boolean>;
  /** Another device of the account has sent the words. */
  byLink?: boolean;
}

/** Brings an account back with its words. Gives nothing, why it didn't work, or one of the two above. */
export async function restoreFromPhrase(
  app: AppState,
  typed: string,
  { byLink = false, mayBeNew }: RestoreOptions = {},
): Promise<string | undefined> {
  const { connection, onboarding, settings } = app;
  const phrase = typed.trim().toLowerCase().split(/\s+/).join(" ");
  if (phrase.split(" ").length !== 12 || !isValidMnemonic(phrase)) {
    return "That doesn't look like a valid 12-word recovery phrase.";
  }
  const identity = VelmuraIdentity.fromMnemonic(phrase);
  if (await app.accounts.openKnown(identity)) return undefined;
  // Otherwise this device would still count as linked, and give up the words that were typed.
  if (mayBeNew && !byLink) await onboarding.forgetLink();
  await takeOn(app, identity);
  if (!settings.connectedMode) return undefined;
  // The relay may be slow. If the window is closed before it answers, the next start mustn't take these words for new ones.
  await noteOffer(app);

  let refusal = await signIn(app, identity, { wordsStay: !mayBeNew });
  if (refusal === unknownIdentity && mayBeNew) {
    // Forget the words before asking, since the user may close the window instead of answering.
    await forgetWords(app);
    if (!(await mayBeNew())) return refusal;
    await takeOn(app, identity);
    await noteOffer(app);
    refusal = await registerNew(app, identity);
  }
  if (refusal && refusal !== resetPending && mayBeNew) await forgetWords(app);
  if (refusal) return refusal;
  await connection.connectChannel();
  return undefined;
}

/** A linked device gets the chats from another one. */
async function noteOffer({ backups, secureStore }: AppState): Promise<void> {
  if (await secureStore.linkedDevice.read()) return;
  await secureStore.profileDue.save(true);
  await backups.offer.setRestoreOfferDue(true);
}

async function takeOn(app: AppState, identity: VelmuraIdentity): Promise<void> {
  const { handles, onboarding, secureStore, storeBoot } = app;
  const before = await secureStore.mnemonic.read();
  await onboarding.forgetAccount();
  if (before && before !== identity.phrase) {
    // An account was begun here and never finished. People would come to know this one by the name that was drawn for it.
    await handles.forgetHandle();
    await onboarding.markPhraseConfirmed();
  }
  await secureStore.mnemonic.save(identity.phrase);
  app.identity = identity;
  await storeBoot.initStore();
  app.changed();
}

async function signIn(
  app: AppState,
  identity: VelmuraIdentity,
  { wordsStay }: { wordsStay: boolean },
): Promise<string | undefined> {
  const { accountPin, connection, log, orgs } = app;
  connection.setStatus("registering");
  try {
    await orgs.joining.noteOldAccount();
    const login = await accountPin.loginWithPin(identity, "restore");
    if (!login) {
      return offline(
        "restore_pin_closed",
        'Your 12 words are right. This account also has a Velmura PIN: restore again and enter it, or tap "Forgot PIN" to start a reset.',
      );
    }
    await keep(app, login);
    return undefined;
  } catch (error) {
    if (error instanceof RelayPinLocked) {
      connection.setStatus("offline");
      return accountControlSentence(error);
    }
    if (error instanceof RelayPinResetStarted) return offline("restore_reset_waiting", resetPending);
    if (error instanceof RelayNoSigningKey) {
      return offline(
        "restore_no_signing_key",
        "This relay knows this identity, but it was created by an early Velmura that cannot sign in from another device. Your words are right; keep using it on the device that already has it.",
      );
    }
    if (error instanceof RelayNotRegistered && error.opensAt)
      return offline(
        "restore_move_waits",
        `These are your new 12 words. They open your account once it has moved to them, ${whenSentence(error.opensAt)}. Until then, your old ones do.`,
      );
    if (error instanceof RelayNotRegistered) return offline("restore_unknown_identity", unknownIdentity);
    return failed(app, error, wordsStay);
  }

  function offline(event: string, answer: string): string {
    connection.setStatus("offline");
    log("security", event);
    return answer;
  }
}

async function registerNew(app: AppState, identity: VelmuraIdentity): Promise<string | undefined> {
  app.connection.setStatus("registering");
  try {
    await keep(app, await makeAccount(app, identity));
    return undefined;
  } catch (error) {
    // Whoever said before that nobody has these keys wasn't the relay.
    if (error instanceof RelayAlreadyRegistered) return signIn(app, identity, { wordsStay: false });
    if (!(error instanceof RelayBetaFull)) return failed(app, error);
    app.accounts.noteBetaFull(error);
    return undefined;
  }
}

function failed({ connection, log }: AppState, error: unknown, wordsStay = false): string {
  logError(log, "restore_fail", error);
  const why = whyNotDone(error);
  connection.setStatus("error", why);
  if (accountControlSentence(error)) return why;
  const outcome = wordsStay ? "Restored on-device, but" : "Nothing was restored, since";
  return `${outcome} relay login failed: ${why}`;
}

export async function forgetWords(app: AppState): Promise<void> {
  await app.onboarding.forgetAccount();
  await app.secureStore.mnemonic.remove();
  app.identity = undefined;
  app.changed();
}

async function keep(app: AppState, { accountId, token }: RelayLogin): Promise<void> {
  await app.secureStore.saveAccount(accountId, token);
  app.relayAccountId = accountId;
  app.accounts.clearBetaFull();
  app.connection.setStatus("registered");
}
