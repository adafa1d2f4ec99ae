import { orNone } from "#core/or-none.ts";
import { deriveBackupKey, deriveBackupKeyV2, withShare } from "#crypto/identity/word-keys.ts";
import type { KeyCatalogue } from "./key-catalogue.ts";

/** Seals backups and exported chats, so that only this account can open them. A device without the words has none. */
export async function readBackupKey(store: KeyCatalogue): Promise<string | undefined> {
  const words = await store.mnemonic.read();
  const share = await store.pinShare.read();
  if (!words) return undefined;
  return share ? deriveBackupKeyV2(words, share) : deriveBackupKey(words);
}

/** For what another device with the words has to open. It may know another PIN, and have no key of the organisation. */
export async function readKeyOfWords(store: KeyCatalogue): Promise<string | undefined> {
  const words = await store.mnemonic.read();
  return words ? deriveBackupKey(words) : undefined;
}

/**
 * The keys that may open a backup of this account, also one from before a PIN was changed or set, or the account moved to new words. Those of
 * the words in force come first.
 */
export async function readBackupKeys(store: KeyCatalogue): Promise<string[]> {
  const own = await readKeysOfWords(store);
  const former = own.length > 0 ? (await store.formerKeys.read()).toReversed() : [];
  const shares = await readShares(store);
  // After a reset of the PIN, the relay keeps a share back for a month, and the account may leave its words meanwhile.
  const all = former.flatMap(({ backups: [alone, ...others] }) =>
    alone === undefined ? [] : [...withShares(alone, shares), ...others],
  );
  return [...new Set([...own, ...all])];
}

/** The keys of backups that come from the given words, or from those in force. What the words make alone comes first. */
export async function readKeysOfWords(store: KeyCatalogue, given?: string): Promise<string[]> {
  const words = given ?? (await store.mnemonic.read());
  return words ? withShares(deriveBackupKey(words), await readShares(store)) : [];
}

async function readShares({ pinShare, pinSharesPrev }: KeyCatalogue): Promise<string[]> {
  const current = await pinShare.read();
  return [...(current ? [current] : []), ...(await pinSharesPrev.read())];
}

function withShares(alone: string, shares: readonly string[]): string[] {
  return [...new Set([alone, ...shares.flatMap((share) => orNone(() => withShare(alone, share)) ?? [])])];
}
