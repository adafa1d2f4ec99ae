import { readJsonObject } from "#core/json.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { isValidMnemonic } from "#crypto/identity/recovery-words.ts";
import { forgetSeed } from "#crypto/identity/word-keys.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { inForceFrom, readRotationRecord } from "../../new-words/rotation-record.ts";

/** What an account keeps of its keys. */
type Kept = {
  readonly [Name in "mnemonic" | "linkedSecrets" | "rotationPending"]: {
    read(): Promise<string | undefined>;
  };
};

/**
 * Whether these are the recovery words of an account on this computer; nothing when its keys are gone. The account may have moved to
 * new words while it was locked, and until it has signed in, this computer has those of before as well.
 */
export async function checkPhrase(
  { mnemonic, linkedSecrets, rotationPending }: Kept,
  typed: string,
  now: number,
): Promise<boolean | undefined> {
  const phrase = recoveryQr.normalise(typed);
  const move = readRotationRecord(await rotationPending.read());
  if (move && now >= inForceFrom(move) && recoveryQr.normalise(move.mnemonic) === phrase) return true;
  const words = await mnemonic.read();
  if (words) return recoveryQr.normalise(words) === phrase;
  const linked = await linkedSecrets.read();
  return linked ? linkedSlotMatches(linked, phrase) : undefined;
}

/** A linked device doesn't keep the words, but it knows which key comes from them. */
function linkedSlotMatches(linked: string, phrase: string): boolean {
  if (!isValidMnemonic(phrase)) return false;
  const identityKey = toBase64(VelmuraIdentity.fromMnemonic(phrase).identityPub);
  // Deriving the key cached the seed, which a linked device must not keep.
  forgetSeed();
  return readJsonObject(linked)?.identity_key === identityKey;
}
