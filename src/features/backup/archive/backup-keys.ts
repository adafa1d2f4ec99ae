import { Family } from "#core/family.ts";
import { readBackupKey, readBackupKeys } from "#storage/backup-key.ts";

/** What seals this account's backups and exported chats. Those of a work account can be opened by its organisation. */
export class BackupKeys extends Family {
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
    return this.app.accountPin.shareOutdated && this.app.orgs.backupMode === undefined;
  }

  /** Those that may open a backup of this account, the likeliest first. */
  async forOpening(): Promise<string[]> {
    const { orgs, secureStore } = this.app;
    const own = await readBackupKeys(secureStore);
    return orgs.backupMode !== undefined && orgs.archiveKey ? [orgs.archiveKey, ...own] : own;
  }
}
