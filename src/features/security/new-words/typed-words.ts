import type { AppState } from "#core/hall.ts";
import { asInteger } from "#core/json.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { isValidMnemonic } from "#crypto/identity/recovery-words.ts";
import { deriveCloudSeed, forgetSeed } from "#crypto/identity/word-keys.ts";
import { errorText } from "#platform/log-text.ts";
import { storesNothing } from "#storage/secure-store.ts";
import { noSession } from "../sign-in/account-control-sentence.ts";
import { keepRotationRecord } from "./rotation-record.ts";
import { whyNoRotation } from "./rotation-sentence.ts";
import { endOf, followOwnChain, keysOf } from "./take-keys.ts";

const notWords = "That doesn't look like a valid 12-word recovery phrase.";

/**
 * Whether the account has moved to these words from the keys that are here. Behind its lock a device hears of no move, and its user may
 * have nothing but the new words.
 */
export async function hasMovedTo(app: AppState, typed: string): Promise<boolean> {
  const { accounts, log, ownRelay, relayAccountId } = app;
  const phrase = recoveryQr.normalise(typed);
  if (!relayAccountId || !isValidMnemonic(phrase)) return false;
  try {
    const here = await accounts.storedIdentity();
    const chain = await ownRelay.rotationChain(relayAccountId);
    const seq = asInteger(chain.at(-1)?.seq);
    if (!here || seq === undefined) return false;
    const { signing, identity } = keysOf(VelmuraIdentity.fromMnemonic(phrase));
    const end = followOwnChain(chain, relayAccountId.toLowerCase(), seq, keysOf(here));
    return typeof end !== "string" && end.signing === signing && end.identity === identity;
  } catch (error) {
    log("security", "rotation_words_fail", { e: errorText(error) });
    return false;
  } finally {
    // Comparing them has brought it into memory.
    forgetSeed();
  }
}

/**
 * On a device that has come in with the words after a move: those from before open the backups from then, and let nobody in. Gives why it
 * didn't work.
 */
export async function enterFormerWords(app: AppState, typed: string): Promise<string | undefined> {
  const { backups, formerKeys, identity, log, ownRelay, relayAccountId } = app;
  if (!identity || !relayAccountId) return noSession;
  const phrase = recoveryQr.normalise(typed);
  if (!isValidMnemonic(phrase)) return notWords;
  const former = VelmuraIdentity.fromMnemonic(phrase);
  try {
    const chain = await ownRelay.rotationChain(relayAccountId);
    const seq = endOf(keysOf(former), chain);
    const last = asInteger(chain.at(-1)?.seq) ?? 0;
    const end = followOwnChain(chain, relayAccountId.toLowerCase(), last, keysOf(former));
    if (seq === undefined || typeof end === "string" || end.signing !== keysOf(identity).signing)
      return "Those are not the 12 words that your account had before it moved to new ones.";
    await backups.cloud.noteOldSlot(deriveCloudSeed(phrase));
    await formerKeys.recall(former, seq);
    log("security", "former_words", { seq });
    return undefined;
  } catch (error) {
    log("security", "former_words_fail", { e: errorText(error) });
    return whyNoRotation(error);
  } finally {
    forgetSeed();
    app.changed();
  }
}

/**
 * On a device that was left behind: with the new words it takes the new keys itself, and hands them on to the others. Only
 * words count to which the account's own statements lead. Gives why it didn't work.
 */
export async function enterNewWords(app: AppState, typed: string): Promise<string | undefined> {
  const { clock, identity, log, newWords, ownRelay, relayAccountId, secureStore } = app;
  if (!identity || !relayAccountId) return noSession;
  const phrase = recoveryQr.normalise(typed);
  if (!isValidMnemonic(phrase)) return notWords;
  if (secureStore.memoryOnly) return storesNothing;
  const next = VelmuraIdentity.fromMnemonic(phrase);
  const { signing, identity: identityKey } = keysOf(next);
  // The new keys have come while the words were typed.
  if (!newWords.keysOutdated && signing === keysOf(identity).signing) return undefined;
  let seq: number;
  let chain: Awaited<ReturnType<typeof ownRelay.rotationChain>>;
  try {
    seq = asInteger((await ownRelay.rotationStatus()).seq) ?? 0;
    chain = await ownRelay.rotationChain(relayAccountId);
  } catch (error) {
    log("security", "rotation_words_fail", { e: errorText(error) });
    return whyNoRotation(error);
  }
  const end = followOwnChain(chain, relayAccountId.toLowerCase(), seq, keysOf(identity));
  if (typeof end === "string" || end.signing !== signing || end.identity !== identityKey) {
    log("security", "rotation_words_refused");
    return "Those are not the words that your account moved to. Enter the 12 words that were shown when the move was asked for.";
  }
  // The new keys have come meanwhile.
  if (app.identity !== identity) return undefined;
  await keepRotationRecord(app, { mnemonic: phrase, seq, lane: "slow", at: clock.now() });
  await newWords.signInWithRecord();
  return (await newWords.rotationRecord())
    ? "Those are the right words. This device takes the new keys as soon as it reaches the relay."
    : undefined;
}
