import type { AppState } from "#core/hall.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { deriveCloudSeed } from "#crypto/identity/word-keys.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import type { RelayLogin } from "#net/api/account-calls.ts";
import { RelayPinRequired, RelayPinWrong } from "#net/api/pin-errors.ts";
import { RelayIdentityRotated, RelayNotRegistered } from "#net/api/relay-errors.ts";
import { PlatformError } from "#platform/platform.ts";
import type { SecureStore } from "#storage/secure-store.ts";
import { takeAlong } from "../pin/account/pending-pin.ts";
import { answerChallenge, keepPinShare } from "../sign-in/challenge.ts";
import { endedWaysBack, type KeysOwed, readKeysOwed } from "./rotation-outcome.ts";
import type { RotationRecord } from "./rotation-record.ts";

interface Moved {
  readonly identity: VelmuraIdentity;
  /** None when the relay wants another PIN than that of the request. */
  readonly login: RelayLogin | undefined;
}

/**
 * Takes the new words into use once the relay has completed the move; nothing before that. A kill between any two writes
 * leaves either the old words, and then all of this is done again, or the new ones, and then the next start completes it.
 */
export async function finishRotation(app: AppState, old: VelmuraIdentity): Promise<Moved | undefined> {
  const { log, newWords, relayAccountId, secureStore } = app;
  const record = await newWords.rotationRecord();
  if (!record || app.identity !== old) return undefined;
  const next = VelmuraIdentity.fromMnemonic(record.mnemonic);
  const answer = await signIn(app, next, record);
  if (answer === "waits" || app.identity !== old) return undefined;
  if (answer && relayAccountId && answer.accountId.toLowerCase() !== relayAccountId.toLowerCase()) {
    log("security", "rotation_finish_refused", { why: "other_account" });
    return undefined;
  }
  if ((await secureStore.mnemonic.read()) !== record.mnemonic) {
    await app.formerKeys.leave(old, record.seq);
    await noteWhatIsOwed(app, old, record.seq);
    await changeWords(app, old, record, answer);
  }
  await completeRotation(app);
  await app.onboarding.markPhraseConfirmed();
  await newWords.noteFinished();
  await takeIdentity(app, old, next);
  log("security", "rotation_finished", { seq: record.seq });
  // Behind the lock there are no keys, and the next sign-in finds the new ones.
  if (app.identity !== next) throw new PlatformError("gone", "the account was locked meanwhile");
  return { identity: next, login: answer && { accountId: answer.accountId, token: answer.token } };
}

/** What hangs on the account's keys gets the new ones, also when the lock has taken the old ones out of memory meanwhile. */
export async function takeIdentity(
  app: AppState,
  old: VelmuraIdentity,
  next: VelmuraIdentity,
): Promise<void> {
  next.deviceSeed = await app.devices.deviceSeed();
  const same = toBase64(old.signingPub);
  if (app.identity && toBase64(app.identity.signingPub) === same) app.identity = next;
  await app.announceAtOnce("identityReplaced");
  void app.formerKeys.tellFamilies();
  app.changed();
}

/** Completes a move to new words, also at a start, before the identity is read: the new words are in force, and what belongs to them follows. */
export async function completeRotation({ newWords, secureStore, storeBoot }: AppState): Promise<void> {
  const record = await newWords.rotationRecord();
  if (!record || (await secureStore.mnemonic.read()) !== record.mnemonic) return;
  await secureStore.identityEpoch.save(record.seq);
  // The certificate was signed with the old key.
  await secureStore.devCert.remove();
  await secureStore.recoveryCodeAt.remove();
  // The user has written the new ones down, or has just typed them.
  await secureStore.phrasePending.remove();
  await storeBoot.keepDbKeyFor(record.mnemonic);
  await keepWords(secureStore);
  await secureStore.rotationPending.remove();
}

/** The words were shown or typed here, so the device never gives them up, and needs nothing in their place. */
export async function keepWords({
  dbKey,
  linkedDevice,
  linkedSecrets,
  shedStage,
}: SecureStore): Promise<void> {
  await shedStage.remove();
  await linkedDevice.remove();
  await dbKey.remove();
  // Last, since it says that there is something to remove.
  await linkedSecrets.remove();
}

async function signIn(app: AppState, next: VelmuraIdentity, { verifier }: RotationRecord) {
  try {
    return await answerChallenge(app, next, { pin: verifier });
  } catch (error) {
    if (error instanceof RelayNotRegistered) return "waits";
    // The account has moved on from these words as well. Another device has the keys.
    if (error instanceof RelayIdentityRotated) return "waits";
    // So it knows the new keys. The user is asked for the PIN next, which was changed since or isn't in the record.
    if (error instanceof RelayPinWrong || error instanceof RelayPinRequired) return undefined;
    throw error;
  }
}

/** Once for each move: later the old words are gone. */
async function noteWhatIsOwed(app: AppState, old: VelmuraIdentity, seq: number): Promise<void> {
  const { backups, secureStore } = app;
  if (readKeysOwed(await secureStore.rotationKeysOwed.read())?.seq === seq) return;
  if (old.isHolder) await backups.cloud.noteOldSlot(deriveCloudSeed(old.phrase));
  const ended = await endedWaysBack(app);
  await secureStore.rotationNews.save(JSON.stringify(ended));
  const owed: KeysOwed = {
    seq,
    sent: {},
    told: false,
    from: toBase64(old.signingPub),
    web: ended.webSignIn,
  };
  await secureStore.rotationKeysOwed.save(JSON.stringify(owed));
}

async function changeWords(
  app: AppState,
  old: VelmuraIdentity,
  record: RotationRecord,
  { former = [], share }: { former?: readonly string[]; share?: string | undefined } = {},
): Promise<void> {
  const { recovery, secureStore, storeBoot } = app;
  const { mnemonic, verifier } = record;
  if (old.isHolder) await recovery.comingBack.followMove(old.phrase, mnemonic);
  if (share && verifier) await keepPinShare(app, verifier, { former, share });
  else await app.accountPin.keepVerifier(verifier);
  await takeAlong(app, record);
  await storeBoot.keepDbKeyFor(mnemonic, { was: old.phrase });
  await secureStore.mnemonic.save(mnemonic);
}
