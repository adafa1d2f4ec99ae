import { Door } from "#core/family.ts";
import { BackupPlaces } from "./places/backup-places.ts";
import { BackupSchedule } from "./schedule/backup-schedule.ts";

/** Sealed copies of the account in places that the user has chosen, and the way back from them. */
export class Backups extends Door {
  readonly places = new BackupPlaces(this.app);
  readonly schedule = new BackupSchedule(this.app);
}
