import type { AppState } from "#core/hall.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { sameBytes } from "#crypto/primitives/primitives.ts";
import { keepWords, takeIdentity } from "#features/security/new-words/finish-rotation.ts";
import { storesNothing } from "#storage/secure-store.ts";

/**
 * Gives a linked device the words of its account, which the user has typed. From then on it is a device like any other. Gives why it
 * didn't work.
 */
export async function takeWords(app: AppState, typed: string): Promise<string | undefined> {
  const { appLock, identity, log, newWords, onboarding, secureStore, storeBoot } = app;
  const words = recoveryQr.normalise(typed);
  if (!(await appLock.checkRecoveryPhrase(words)))
    return "These are not the 12 words of this account. Check them against your copy, in order.";
  // The quiet session has no keys, and passes for a device that is offline.
  if (!identity) return "The relay could not be reached. Try again when you are online.";
  if (secureStore.memoryOnly) return storesNothing;
  const holder = VelmuraIdentity.fromMnemonic(words);
  // The account has moved to these words, and the keys that come with the move aren't here yet.
  if (newWords.keysOutdated || !sameBytes(holder.signingPub, identity.signingPub))
    return newWords.enterNewWords(words);

  await storeBoot.keepDbKeyFor(words);
  // A kill before this leaves the linked device, and after it the next start does the rest.
  await secureStore.mnemonic.save(words);
  await keepWords(secureStore);
  await onboarding.markPhraseConfirmed();
  await takeIdentity(app, identity, holder);
  log("device", "words_taken");
  app.aside("device_record", app.devices.registerAgain());
  return undefined;
}

/** At a start, for words that were typed when the last one was cut off. A device that is giving its words up looks the same but for the stage. */
export async function finishTaking({ secureStore }: AppState): Promise<void> {
  const { linkedSecrets, mnemonic, shedStage } = secureStore;
  const areTyped = (await mnemonic.read()) && (await linkedSecrets.read()) && !(await shedStage.read());
  if (areTyped) await keepWords(secureStore);
}
