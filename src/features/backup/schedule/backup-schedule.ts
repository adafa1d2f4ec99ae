import { day, hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { errorKind } from "#platform/log-text.ts";
import type { BackupPlace } from "../places/place.ts";
import { keepsCutting } from "../places/place-status.ts";
import { type BackupPlan, nextRun, readPlan, usualPlan, writePlan } from "./backup-plan.ts";

export const backupTask = "app.velmura.backup";
const week = 7 * day;
/** Two weeks, less what two weekly tries may lack of them when the clocks change. */
const longFailure = 2 * week - 2 * hour;
const lowBattery = 15;
/** How long a place is left alone after a failure, by its code. After any other, it is tried again as if it hadn't been. */
const pauses: ReadonlyMap<string | undefined, number> = new Map([
  // The place can't be reached, isn't where it was, or has passing trouble.
  ["network", hour],
  ["config", hour],
  ["unavailable", hour],
  ["cut", hour],
  // The place has said no, or this computer has no room. Somebody may make some, or change what isn't allowed.
  ["space", day],
  ["build", day],
  ["refused", day],
  ["auth", day],
  // Only the user can change that, so it has time until the planned hour.
  ["too_large", Infinity],
  [keepsCutting, Infinity],
]);

/**
 * When backups run by themselves. Behind the lock and without a window, the host makes them. One that couldn't run, as while
 * another account was open, is made up for once the chats are there again.
 */
export class BackupSchedule extends Family {
  backupPlan: BackupPlan = usualPlan;
  /** The start of the last run that reached a place, or that couldn't until the user has made room. */
  lastBackupAt: number | undefined;
  /** No scheduled run begins before this. */
  backupRetryAt: number | undefined;
  #isOwed = false;
  /** A run that is owed would fail again, so it waits for the plan, or for the next start. */
  #isInVain = false;

  override async load(): Promise<void> {
    const { backupOwed, backupPlan, backupRetryAt, backupRunAt } = this.app.secureStore;
    this.backupPlan = readPlan(await backupPlan.read());
    this.lastBackupAt = timeOrNone(await backupRunAt.read());
    this.backupRetryAt = timeOrNone(await backupRetryAt.read());
    this.#isOwed = await backupOwed.read();
    await this.#takeOverFormerPlace();
    await this.armBackupSchedule();
  }

  override storeOpened(): void {
    // A task without a window decides for itself.
    if (this.app.start.bootstrapped) this.backupTickNow();
  }

  override identityReplaced(): Promise<void> {
    return this.armBackupSchedule();
  }

  get nextBackupAt(): number | undefined {
    const { keys, places } = this.app.backups;
    // Whoever restored the newest backup would get that of a removed device, which lacks all that has come since.
    if (places.placesOn.length === 0 || !keys.canSeal || this.app.connection.isRemoved) return undefined;
    const now = this.app.clock.now();
    // A backup that is owed comes whatever the plan.
    const plan: BackupPlan = this.#isOwed ? { ...this.backupPlan, freq: "weekly" } : this.backupPlan;
    const times = [this.#sentInVainAt, this.#isOwed && !this.#isInVain ? 0 : (this.lastBackupAt ?? 0)];
    // Times that lie too far ahead are from before the clock was set back, and would hold all backups up until then.
    const last = Math.max(0, ...times.filter((time) => time <= now));
    const planned = nextRun(plan, now, last);
    if (planned === undefined) return undefined;
    const { archivePace = Infinity } = this.app.backups.orgRule;
    const next = Math.min(planned, last + archivePace, this.#askAgainAt);
    const retry = this.backupRetryAt ?? 0;
    return retry > now + hour ? next : Math.max(next, retry);
  }

  /** When a place that has said no is tried again, if nobody else got that backup. */
  get #askAgainAt(): number {
    const { placeStatus, placesOn } = this.app.backups.places;
    const shortest = Math.min(...placesOn.map(({ id }) => pauses.get(placeStatus.get(id)?.code) ?? 0));
    return this.#sentInVainAt > 0 ? this.#sentInVainAt + shortest : Infinity;
  }

  /** When a backup last went to places that all keep cutting it, or don't take it, or 0. A whole one would be made each hour. */
  get #sentInVainAt(): number {
    const { placeStatus, placesOn } = this.app.backups.places;
    const statuses = placesOn.map(({ id }) => placeStatus.get(id));
    const isInVain = (code?: string) => (pauses.get(code) ?? 0) > hour;
    return Math.min(...statuses.map((one) => (isInVain(one?.code) && one?.lastTry) || 0));
  }

  /**
   * Places that couldn't be reached, or have cut their backup, while others have theirs. They are tried again alone, so that the others
   * get nothing new by it.
   */
  get #placesMissed(): readonly { id: string; at: number }[] {
    const { clock, backups } = this.app;
    const { placeStatus, placesOn } = backups.places;
    if (this.nextBackupAt === undefined) return [];
    const now = clock.now();
    const held = Math.min(this.backupRetryAt ?? 0, now + hour);
    return placesOn.flatMap(({ id }) => {
      const { code, lastOk = 0, lastTry = 0 } = placeStatus.get(id) ?? {};
      const at = Math.max(lastTry > now ? now : lastTry + hour, held);
      // After a failure that the user has mended since, there is no code any more.
      const isMissed = code === undefined ? lastTry > lastOk : pauses.get(code) === hour;
      return isMissed ? [{ id, at }] : [];
    });
  }

  /**
   * What the user has to see to, since no backup has arrived anywhere for two weeks, although it was tried: the place that had the last one.
   * Nothing where they have switched the plan off.
   */
  get placeToMend(): BackupPlace | undefined {
    const { places } = this.app.backups;
    const statusOf = ({ id }: BackupPlace) => places.placeStatus.get(id);
    const hasLongFailed = (place: BackupPlace) =>
      places.isFailing(place.id) && (statusOf(place)?.failsFor ?? 0) >= longFailure;
    const tried = places.placesOn.filter(statusOf);
    if (this.backupPlan.freq === "off" || !tried.every(hasLongFailed)) return undefined;
    return tried.sort((one, other) => (statusOf(other)?.lastOk ?? 0) - (statusOf(one)?.lastOk ?? 0))[0];
  }

  /** An organisation that keeps backups of its work accounts has them made every week. */
  async setBackupPlan(wanted: BackupPlan): Promise<void> {
    const mayBeOff = !this.app.backups.orgRule.keepsBackups;
    const plan: BackupPlan = mayBeOff || wanted.freq !== "off" ? wanted : { ...wanted, freq: "weekly" };
    this.backupPlan = plan;
    this.app.changed();
    await this.app.secureStore.backupPlan.save(writePlan(plan));
    const { freq: f, hour: h, minute: m, weekday: wd, keep, wifiOnly: wifi } = plan;
    this.app.log("backup", "plan", { f, h, m, wd, keep, wifi });
    await this.armBackupSchedule();
  }

  /** Plans weekly backups, since there is a place now. Whoever has a plan keeps it. */
  async planWeekly(): Promise<void> {
    if (this.backupPlan.freq === "off") await this.setBackupPlan({ ...this.backupPlan, freq: "weekly" });
  }

  /** What lies in the places doesn't open with the account's new key. So whatever the plan, a run is due until one succeeds. */
  async oweBackup(): Promise<void> {
    this.#isOwed = true;
    this.#isInVain = false;
    await this.armBackupSchedule();
    await this.app.secureStore.backupOwed.save(true);
  }

  /** Call it after a run that reached a place, with when it began. */
  async noteRun(startedAt: number): Promise<void> {
    const { backupOwed, backupRunAt } = this.app.secureStore;
    this.lastBackupAt = startedAt;
    await backupRunAt.save(startedAt);
    if (this.#isOwed) await backupOwed.remove();
    this.#isOwed = false;
    this.#isInVain = false;
    await this.setBackupRetry(undefined);
  }

  /**
   * Puts off the next run to the planned time, after one that fails in the same way until the user has cleared chats. It would seal
   * gigabytes each hour.
   */
  async awaitNextTime(startedAt: number): Promise<void> {
    this.#isInVain = true;
    this.lastBackupAt = startedAt;
    this.app.changed();
    await this.app.secureStore.backupRunAt.save(startedAt);
  }

  /** Holds scheduled runs back for so long, or no longer. */
  async setBackupRetry(ms: number | undefined): Promise<void> {
    this.backupRetryAt = ms === undefined ? undefined : this.app.clock.now() + ms;
    this.app.changed();
    await this.app.secureStore.backupRetryAt.save(this.backupRetryAt ?? 0);
  }

  /** Call it whenever the plan or the places have changed, and after each run. */
  async armBackupSchedule(): Promise<void> {
    const { log, program, slot } = this.app;
    const at = Math.min(this.nextBackupAt ?? Infinity, ...this.#placesMissed.map((missed) => missed.at));
    try {
      if (at === Infinity) await program.platform.tasks.cancel({ name: backupTask, slot });
      else await this.#wakeAt(at);
    } catch (error) {
      log("backup", "schedule_fail", { e: errorKind(error) });
    }
  }

  /** Starts a run if one is due. Nobody waits for it. */
  backupTickNow(): void {
    this.app.aside("backup_fail", this.#runIfDue());
  }

  async #runIfDue(): Promise<void> {
    if (!this.#mayRun) return;
    const missed = this.#placesDue;
    if (!this.#isDue && missed.length === 0) return;
    this.app.log("backup", "due");
    await this.app.backups.run.backupNow({ scheduled: true, ...(!this.#isDue && { only: missed }) });
  }

  /** What the task does when it falls due. */
  async scheduledBackupIfDue(): Promise<void> {
    // Whatever keeps it from running now, it looks again in an hour. A run sets its own time afterwards.
    await this.#wakeAt(this.app.clock.now() + hour);
    if (await this.#isLowOnPower()) return this.app.log("backup", "wait_battery");
    if (!this.app.start.bootstrapped) {
      await this.app.storeBoot.initStore();
      return this.#runIfDue();
    }
    // With a window, other tasks such as reminders mustn't wait for it.
    if (this.app.appLock.locked) this.app.aside("backup_fail", this.#leaveToHost());
    else this.backupTickNow();
  }

  /** Leaves a backup to the host: behind the lock, the window has neither keys nor chats, and the host can open them once it has the account. */
  async #leaveToHost(): Promise<void> {
    const { backups, program, slot } = this.app;
    if (!program.rest || backups.offer.restoreOfferDue) return;
    // What is on its way already goes on behind the lock.
    if (backups.run.backupRunning || backups.restore.restoring) return;
    if (!this.#isDue && this.#placesDue.length === 0) return;
    if (await backups.run.mayRunByItself())
      await program.rest({ name: backupTask, slot, at: 0, every: hour });
  }

  /** Earlier versions had one place and no plan. */
  async #takeOverFormerPlace(): Promise<void> {
    const { backupFolder, backupPlan, backupTarget, relayBackupEnabled } = this.app.secureStore;
    if (!(await relayBackupEnabled.read()) || (await backupPlan.read()) !== undefined) return;
    const { cloud, places } = this.app.backups;
    const path = (await backupTarget.read()) === "device" && (await backupFolder.read());
    const to = path ? "folder" : "cloud";
    await places.addBackupPlace(to, path ? { path } : { region: cloud.defaultCloudRegion });
    await this.setBackupPlan({ ...usualPlan, freq: "weekly" });
    await this.app.secureStore.clearOldBackupKeys();
    this.app.log("backup", "migrated", { to });
  }

  /**
   * Of the places that were missed, those to try again now. They wait for what is copied from the place of former words: a large file
   * would begin anew each hour.
   */
  get #placesDue(): string[] {
    if (this.app.backups.cloud.isRetiring) return [];
    const now = this.app.clock.now();
    return this.#placesMissed.filter(({ at }) => at <= now).map(({ id }) => id);
  }

  get #isDue(): boolean {
    const next = this.nextBackupAt;
    return next !== undefined && next <= this.app.clock.now();
  }

  /** Whether a run may begin. Before a backup was restored or turned down, it would put an empty account in its place. */
  get #mayRun(): boolean {
    const { backups, storeBoot } = this.app;
    if (!storeBoot.isOpen || backups.offer.restoreOfferDue) return false;
    return !backups.run.backupRunning && !backups.restore.restoring;
  }

  async #isLowOnPower(): Promise<boolean> {
    const { level, charging } = (await this.app.program.platform.power.read()) ?? {};
    return level !== undefined && level < lowBattery && !charging;
  }

  #wakeAt(at: number): Promise<void> {
    const { program, slot } = this.app;
    return program.platform.tasks.schedule({ name: backupTask, slot, at, every: hour });
  }
}

function timeOrNone(stored: number | undefined): number | undefined {
  return stored && stored > 0 ? stored : undefined;
}
