import { deriveBackupKey, deriveBackupKeyV2 } from "#crypto/identity/word-keys.ts";
import type { KeyCatalogue } from "./key-catalogue.ts";

/** Seals backups and exported chats, so that only this account can open them. A device without the words has none. */
export async function readBackupKey(store: KeyCatalogue): Promise<string | undefined> {
  const [words, share] = [await store.mnemonic.read(), await store.pinShare.read()];
  if (!words) return undefined;
  return share ? deriveBackupKeyV2(words, share) : deriveBackupKey(words);
}
