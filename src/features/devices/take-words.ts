import type { AppState } from "#core/hall.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { sameBytes } from "#crypto/primitives/primitives.ts";
import { keepWords, takeIdentity } from "#features/security/new-words/finish-rotation.ts";
import { register } from "#features/security/onboarding/registration.ts";
import { noAnswer, whyNotDone } from "#features/security/sign-in/account-control-sentence.ts";
import { keepLogin } from "#features/security/sign-in/sign-in.ts";
import { RelayPinRequired, RelayPinResetStarted } from "#net/api/pin-errors.ts";
import { RelayNotRegistered } from "#net/api/relay-errors.ts";
import { errorText } from "#platform/log-text.ts";
import { storesNothing } from "#storage/secure-store.ts";
import { whenSentence } from "#ui/language/time-labels.ts";
import { comeBackAsNew } from "./join-again.ts";

/**
 * Gives a linked device the words of its account, which the user has typed. From then on it is a device like any other. Gives why it
 * didn't work.
 */
export async function takeWords(app: AppState, typed: string): Promise<string | undefined> {
  const { appLock, backups, identity, log, newWords, onboarding, secureStore, storeBoot } = app;
  const words = recoveryQr.normalise(typed);
  if (!(await appLock.checkRecoveryPhrase(words)))
    return "These are not the 12 words of this account. Check them against your copy, in order.";
  // The quiet session has no keys, and passes for a device that is offline.
  if (!identity) return noAnswer;
  if (secureStore.memoryOnly) return storesNothing;
  const holder = VelmuraIdentity.fromMnemonic(words);
  // The account has moved to these words, and the keys that come with the move aren't here yet.
  if (newWords.keysOutdated || !sameBytes(holder.signingPub, identity.signingPub))
    return newWords.enterNewWords(words);

  const refusal = await signInWithWords(app, holder);
  if (refusal) return refusal;
  await storeBoot.storeWords(words);
  await keepWords(secureStore);
  await onboarding.markPhraseConfirmed();
  await takeIdentity(app, identity, holder);
  log("device", "words_typed");
  await newWords.noteTyped();
  await backups.run.afterBackupShareChanged("words_typed");
  const { isLeftOut } = app.connection;
  app.aside("device_record", isLeftOut ? comeBackAsNew(app) : app.devices.registerAgain());
  return undefined;
}

/**
 * Signs in with typed words, for which the relay asks for the PIN too: whoever has found the words alone would have all that the account
 * has. The PIN also brings what seals its backups.
 */
async function signInWithWords(app: AppState, holder: VelmuraIdentity): Promise<string | undefined> {
  try {
    const login = await app.accountPin.loginWithPin(holder, "restore", { mustType: true }).catch((error) => {
      // The relay has lost its data, or is another one, and this device is the first of its account there.
      if (error instanceof RelayNotRegistered) return register(app, holder);
      throw error;
    });
    if (!login) throw new RelayPinRequired();
    await keepLogin(app, login);
    return undefined;
  } catch (error) {
    app.log("device", "words_typed_fail", { e: errorText(error) });
    if (error instanceof RelayPinResetStarted)
      return `Your PIN reset is under way. Type your 12 words here again ${whenSentence(error.resetDueAt)}, and tap “Forgot PIN?” once more to choose a new one.`;
    return whyNotDone(error);
  }
}

/**
 * Finishes what the end of the last run has cut off, when typed words were stored and no more. A device that is giving its words up looks the
 * same but for the stage.
 */
export async function finishTaking({ secureStore }: AppState): Promise<void> {
  const { linkedSecrets, mnemonic, shedStage } = secureStore;
  const areTyped = (await mnemonic.read()) && (await linkedSecrets.read()) && !(await shedStage.read());
  if (areTyped) await keepWords(secureStore);
}
