import { Family } from "#core/family.ts";
import { type BackupPlan, nextRun, readPlan, usualPlan, writePlan } from "./backup-plan.ts";

/** When backups run by themselves. */
export class BackupSchedule extends Family {
  backupPlan: BackupPlan = usualPlan;
  /** The start of the last run that reached a place. */
  lastBackupAt: number | undefined;
  /** No scheduled run begins before this. */
  backupRetryAt: number | undefined;

  override async load(): Promise<void> {
    const { backupPlan, backupRetryAt, backupRunAt } = this.app.secureStore;
    this.backupPlan = readPlan(await backupPlan.read());
    this.lastBackupAt = timeOrNone(await backupRunAt.read());
    this.backupRetryAt = timeOrNone(await backupRetryAt.read());
    await this.armBackupSchedule();
  }

  get nextBackupAt(): number | undefined {
    if (this.app.backups.places.placesOn.length === 0) return undefined;
    const next = nextRun(this.backupPlan, this.app.clock.now(), this.lastBackupAt);
    return next === undefined ? undefined : Math.max(next, this.backupRetryAt ?? 0);
  }

  async setBackupPlan(plan: BackupPlan): Promise<void> {
    this.backupPlan = plan;
    this.app.changed();
    await this.app.secureStore.backupPlan.save(writePlan(plan));
    const { freq: f, hour: h, minute: m, weekday: wd, keep, wifiOnly: wifi } = plan;
    this.app.log("backup", "plan", { f, h, m, wd, keep, wifi });
    await this.armBackupSchedule();
  }

  /** Call it after a run that reached a place, with when it began. */
  async noteRun(startedAt: number): Promise<void> {
    this.lastBackupAt = startedAt;
    await this.app.secureStore.backupRunAt.save(startedAt);
    await this.setBackupRetry(undefined);
  }

  /** Holds scheduled runs back for so long, or no longer. */
  async setBackupRetry(ms: number | undefined): Promise<void> {
    this.backupRetryAt = ms === undefined ? undefined : this.app.clock.now() + ms;
    this.app.changed();
    await this.app.secureStore.backupRetryAt.save(this.backupRetryAt ?? 0);
  }

  /** Call it whenever the plan or the places have changed, and after each run. */
  async armBackupSchedule(): Promise<void> {}
}

function timeOrNone(stored: number | undefined): number | undefined {
  return stored && stored > 0 ? stored : undefined;
}
