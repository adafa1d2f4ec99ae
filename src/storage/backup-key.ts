import { orNone } from "#core/or-none.ts";
import { deriveBackupKey, deriveBackupKeyV2 } from "#crypto/identity/word-keys.ts";
import type { KeyCatalogue } from "./key-catalogue.ts";

/** Seals backups and exported chats, so that only this account can open them. A device without the words has none. */
export async function readBackupKey(store: KeyCatalogue): Promise<string | undefined> {
  const [words, share] = [await store.mnemonic.read(), await store.pinShare.read()];
  if (!words) return undefined;
  return share ? deriveBackupKeyV2(words, share) : deriveBackupKey(words);
}

/** For what another device with the words has to open. It may know another PIN, and have no key of the organisation. */
export async function readKeyOfWords(store: KeyCatalogue): Promise<string | undefined> {
  const words = await store.mnemonic.read();
  return words ? deriveBackupKey(words) : undefined;
}

/**
 * Those that may open a backup of this account, also one from before a PIN was changed or set, or the account moved to new words. The
 * likeliest first.
 */
export async function readBackupKeys(store: KeyCatalogue): Promise<string[]> {
  const own = await readKeysOfWords(store);
  const former = own.length > 0 ? (await store.formerKeys.read()).toReversed() : [];
  return [...new Set([...own, ...former.flatMap(({ backups }) => backups)])];
}

/** The same for the words that are in force, or for these. */
export async function readKeysOfWords(store: KeyCatalogue, given?: string): Promise<string[]> {
  const words = given ?? (await store.mnemonic.read());
  if (!words) return [];
  const shares = [await store.pinShare.read(), ...(await store.pinSharesPrev.read())];
  const keys = shares.flatMap((share) => (share && orNone(() => deriveBackupKeyV2(words, share))) || []);
  return [...new Set([...keys, deriveBackupKey(words)])];
}
