/*
 * Asks the relay to move the account to new recovery words, and stops such a move again. A request
 * first passes the checks that need no request to the relay; then the statement is built, the new
 * words are kept on this device, and only after that does the relay get them in derived form. A
 * failure comes back as a sentence for the user, and undefined means that there is nothing to
 * tell. Cancelling and vetoing share one call to the relay, but only cancelling removes the record
 * kept here.
 */
import type { AppState } from "#core/hall.ts";
import { asInteger, asText } from "#core/json.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { lostCode, lostVerifier, pinVerifier } from "#crypto/identity/identity-codes.ts";
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import { isValidMnemonic } from "#crypto/identity/recovery-words.ts";
import { rotationStatement } from "#crypto/identity/rotation.ts";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { insist, mayBeDone } from "#net/api/insist.ts";
import { RelayException, RelayRotationRefused } from "#net/api/relay-errors.ts";
import { errorText } from "#platform/log-text.ts";
import { storesNothing } from "#storage/secure-store.ts";
import { publishedKeys } from "../onboarding/registration.ts";
import { noSession, unprovenDevice } from "../sign-in/account-control-sentence.ts";
import { withoutWords } from "../words/without-words.ts";
import { adoptRotation, keepRotationRecord, type RotationRecord, readPending } from "./rotation-record.ts";
import { whyNoRotation } from "./rotation-sentence.ts";

/** Asks the relay for the move. Gives why it didn't work. */
export async function requestRotation(
  app: AppState,
  words: readonly string[],
  pin: string,
  { usePasskey = false } = {},
): Promise<string | undefined> {
  const { devices, identity, newWords, quiet, relayAccountId, secureStore } = app;
  // Gives what a success gives, so the caller sees no difference, though nothing was asked.
  if (quiet.decoyActive) return undefined;
  if (!identity?.isHolder) return withoutWords;
  if (!devices.rotationOpen) return "Moving to new recovery words is not open yet.";
  if (!(await secureStore.token.read()) || !relayAccountId) return noSession;
  const phrase = words.join(" ");
  if (!isValidMnemonic(phrase) || phrase === identity.phrase) return "Those are not new recovery words.";
  // The relay would complete the move, and nobody here would have its words.
  if (secureStore.memoryOnly) return storesNothing;
  const waiting = await newWords.rotationRecord();
  // Without an id, the relay may not have heard of it. It takes the same words again.
  if (waiting && (waiting.id || waiting.mnemonic !== phrase))
    return "A move to new recovery words is already waiting on this device.";
  try {
    // The await keeps a rejection inside this try; a bare return would let it pass the catch.
    return await send(app, identity, relayAccountId, phrase, pin, usePasskey);
  } catch (error) {
    noteFailure(app, error);
    return whyNoRotation(error);
  }
}

function noteFailure({ log }: AppState, error: unknown): void {
  if (error instanceof RelayRotationRefused) log("security", "rotation_refused", { why: error.code });
  else log("security", "rotation_fail", { e: errorText(error) });
}

async function send(
  app: AppState,
  identity: VelmuraIdentity,
  account: string,
  phrase: string,
  pin: string,
  usePasskey: boolean,
): Promise<string | undefined> {
  const {
    accountPin,
    appLock,
    clock,
    devices,
    log,
    newWords,
    ownRelay,
    program,
    recovery,
    relay,
    secureStore,
  } = app;
  const deviceToken = await devices.deviceToken();
  // A passkey goes before the lane that this device would otherwise have.
  const lane = usePasskey ? "passkey" : newWords.rotationLaneHere;
  if (lane === "fast" && !deviceToken) return unprovenDevice;
  // One above what the relay reports: 4 gives 5, and without a number the first move is 1.
  const seq = (asInteger((await relay.rotationStatus()).seq) ?? 0) + 1;
  // The statement refers to the message of the last link. In an empty chain there is none, and
  // prevOf gets no text.
  const last = (await ownRelay.rotationChain(account)).at(-1);
  const { pq_signing_key: currentPq } = await ownRelay.fetchBundle(account);
  const next = VelmuraIdentity.fromMnemonic(phrase);
  const oldPq = await pqAuth.keyPair(identity);
  const newPq = await pqAuth.keyPair(next);
  // Only an account that has published such a key is stopped here; one without it moves on
  // without.
  if (currentPq && !newPq)
    return "This device cannot make the post-quantum key your account already has, so it cannot move it. Try on another of your devices.";
  // The slow lane never names a device in its statement. The fast lane insists on seed and id,
  // while the passkey lane adds them if both are there.
  const seed = lane === "slow" ? undefined : await devices.deviceSeed();
  const { deviceId } = devices;
  if (lane === "fast" && !(seed && deviceId)) return unprovenDevice;
  // The statement counts in whole seconds, so 1700000000900 becomes 1700000000. The record below
  // keeps milliseconds.
  const statement = rotationStatement.build({
    account,
    seq,
    lane,
    from: identity,
    to: next,
    currentPq,
    oldPq,
    newPq,
    prev: rotationStatement.prevOf(asText(last?.msg)),
    at: Math.floor(clock.now() / 1000),
    ...(seed && deviceId && { device: { id: deviceId, keys: ed25519Pair(seed) } }),
  });
  // The relay may still expect the PIN before this one.
  const verifier = await accountPin.verifierFor(pin);
  // Three verifiers come from the one PIN: the one sent as the current PIN, this one, under which
  // the record files the new one, and the new one itself, made with the next identity.
  const chosen = await accountPin.newVerifierFor(pin);
  if (!verifier || !chosen) return accountPin.noIdentity;
  const newVerifier = await pinVerifier(next, pin, program.platform.jobs);
  const { pq_signed_prekey, signed_prekey } = await publishedKeys(next);
  let recoveryKey: string | undefined;
  if (usePasskey)
    try {
      recoveryKey = await recovery.passkey.pinRecoveryFromPasskey();
    } catch (error) {
      // The error speaks for itself, and the relay has no part in it.
      if (error instanceof RelayException) return error.message;
      // Nothing has been kept yet, so there is nothing to undo.
      throw error;
    }
  // From here the words could get lost: they are kept before anybody hears of them.
  const record: RotationRecord = {
    mnemonic: phrase,
    verifier: newVerifier,
    pins: { [chosen]: newVerifier },
    seq,
    lane,
    at: clock.now(),
  };
  // Apart from the current PIN, what goes along belongs to the next identity: its PIN verifier,
  // its prekeys, and the verifier of its code for lost devices, since that code changes with the
  // words.
  const body = {
    rs: statement,
    pin: verifier,
    new_pin: newVerifier,
    signed_prekey,
    ...(recoveryKey && { recovery: recoveryKey }),
    ...(pq_signed_prekey && { pq_signed_prekey }),
    lost_verifier: lostVerifier(lostCode(next)),
  };
  // Read before it is overwritten: a record of the same words without an id may be there, and a
  // refusal has to bring it back.
  const before = await newWords.rotationRecord();
  await keepRotationRecord(app, record);
  try {
    const pending = readPending(await relay.rotationRequest(body));
    await adoptRotation(app, record, pending);
    newWords.notePending(pending);
  } catch (error) {
    // Here the relay surely hasn't done it, so the new record goes. In doubt it stays, since it
    // may hold the only copy of words that are about to count.
    if (!mayBeDone(error)) {
      // An earlier request for these words may have arrived.
      await (before ? keepRotationRecord(app, before) : secureStore.rotationPending.remove());
      throw error;
    }
    noteFailure(app, error);
    // Mostly only the answer was lost, and the relay tells of the move.
    await newWords.refreshRotation();
    // An id shows that the relay has the move, and the rest goes on as after a plain success.
    if (!(await newWords.rotationRecord())?.id) return "It may have been done. Keep the new words.";
  }
  await appLock.pinTyped();
  log("security", "rotation_asked", { lane, seq });
  return undefined;
}

/** Takes this device's own request back. Gives why it didn't work. */
export async function cancelRotation(app: AppState): Promise<string | undefined> {
  const { devices, log, newWords, secureStore } = app;
  if (!(await secureStore.token.read())) return noSession;
  if (!(await devices.deviceToken())) return unprovenDevice;
  try {
    await stopMove(app);
    log("security", "rotation_cancelled");
  } catch (error) {
    return whyNoRotation(error);
  }
  // Comes after the relay's answer: if stopping fails, the move may still complete, and its words
  // must still be here.
  await secureStore.rotationPending.remove();
  newWords.notePending(undefined);
  return undefined;
}

/** Stops a move that another device has asked for. Gives why it didn't work. */
export async function vetoRotation(app: AppState, pin: string): Promise<string | undefined> {
  const { accountPin, appLock, devices, log, newWords, secureStore, securityAlerts } = app;
  if (!(await secureStore.token.read())) return noSession;
  if (!(await devices.deviceToken())) return unprovenDevice;
  try {
    const verifier = await accountPin.verifierFor(pin);
    if (!verifier) return accountPin.noIdentity;
    await stopMove(app, verifier);
  } catch (error) {
    return whyNoRotation(error);
  }
  // Reached only once stopMove has gone through; a refused PIN leaves by the catch and isn't noted
  // as typed.
  await appLock.pinTyped();
  newWords.notePending(undefined);
  securityAlerts.settle(({ kind }) => kind.startsWith("rotation_"));
  log("security", "rotation_vetoed");
  return undefined;
}

async function stopMove({ relay }: AppState, pin?: string): Promise<void> {
  await insist((again) =>
    relay.rotationVeto({ pin }).catch((error) => {
      // The first try may have stopped it. Where there was none, nobody has looked at the PIN.
      const isOver = error instanceof RelayRotationRefused && error.code === "no_pending";
      // Without a PIN, "no_pending" passes at any try. With one it passes only on a repeat: if the
      // first try's answer was lost and the second hears "no_pending", the move counts as stopped.
      // On a first try it is thrown, or the veto would take an unchecked PIN for a right one.
      if (!isOver || (pin !== undefined && !again)) throw error;
    }),
  );
}
