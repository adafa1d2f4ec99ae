/*
 * Builds the parts of the backup feature once and holds them for as long as the door lives. All
 * get the same `app`, through which they find each other: `ChainStates`, for one, asks
 * `backups.keys` for the keys to try on a chain. Fields are set from top to bottom, so while one
 * part is being constructed, those below it are still undefined.
 */
import { Door } from "#core/family.ts";
import { BackupArchives } from "./archive/backup-archives.ts";
import { BackupKeys } from "./archive/backup-keys.ts";
import { ChainStates } from "./chains/chain-states.ts";
import { Deletion } from "./chains/deletion.ts";
import { SparedBackups } from "./chains/spared-backups.ts";
import { AccountRegion } from "./places/account-region.ts";
import { BackupPlaces } from "./places/backup-places.ts";
import { CloudBackups } from "./places/cloud-backups.ts";
import { OrgBackupRule } from "./places/org-backup-rule.ts";
import { ProfileSnapshot } from "./places/profile-snapshot.ts";
import { RestoreOffer } from "./places/restore-offer.ts";
import { BackupRestore } from "./restore/backup-restore.ts";
import { BackupRun } from "./run/backup-run.ts";
import { BackupSchedule } from "./schedule/backup-schedule.ts";

/** Sealed copies of the account in places that the user has chosen, and the way back from them. */
export class Backups extends Door {
  readonly places = new BackupPlaces(this.app);
  readonly region = new AccountRegion(this.app);
  readonly cloud = new CloudBackups(this.app);
  readonly snapshot = new ProfileSnapshot(this.app);
  readonly offer = new RestoreOffer(this.app);
  readonly keys = new BackupKeys(this.app);
  readonly archives = new BackupArchives(this.app);
  /**
   * Remembers the 200 chains noted last. Noting one again moves it to the end, so a 201st pushes
   * out the one that has gone longest without a note.
   */
  readonly chains = new ChainStates(this.app);
  readonly spared = new SparedBackups(this.app);
  readonly deletion = new Deletion(this.app);
  readonly run = new BackupRun(this.app);
  readonly restore = new BackupRestore(this.app);
  readonly schedule = new BackupSchedule(this.app);
  /** After the places and the plan, which it changes. */
  readonly orgRule = new OrgBackupRule(this.app);
}
