import { Family } from "#core/family.ts";
import { readBackupKey, readBackupKeys } from "#storage/backup-key.ts";

/** What seals this account's backups and exported chats. Those of a work account can be opened by its organisation. */
export class BackupKeys extends Family {
  /** The lock takes the keys out of memory, and the schedule has to know all the same. */
  #keepsWords = false;

  override async load(): Promise<void> {
    this.#keepsWords = (await this.app.secureStore.mnemonic.read()) !== undefined;
  }

  /** Reads the keys anew, since an account may have been made or restored. */
  override storeOpened(): Promise<void> {
    return this.load();
  }

  /** A move of the account to new words takes them from some devices, and brings them to others. */
  override identityReplaced(): Promise<void> {
    return this.load();
  }

  /** Nothing can be backed up on a device without the words. */
  get canSeal(): boolean {
    return this.app.identity?.isHolder ?? this.#keepsWords;
  }

  /** Nothing on a device without the words. Fails while a work account has no key yet. */
  async forSealing(): Promise<string | undefined> {
    const { orgs, secureStore } = this.app;
    const own = await readBackupKey(secureStore);
    if (own === undefined || orgs.backupMode === undefined) return own;
    if (!orgs.archiveKey) throw new Error("org_archive_key");
    return orgs.archiveKey;
  }

  /** After a reset of the PIN on another device: no new computer gets what opens the backups that are made here now. */
  get openOnlyHere(): boolean {
    return this.canSeal && this.app.accountPin.shareOutdated && this.app.orgs.backupMode === undefined;
  }

  /** The keys that may open a backup of this account, the likeliest first. */
  async forOpening(): Promise<string[]> {
    const { orgs, secureStore } = this.app;
    const own = await readBackupKeys(secureStore);
    return orgs.backupMode !== undefined && orgs.archiveKey ? [orgs.archiveKey, ...own] : own;
  }
}
