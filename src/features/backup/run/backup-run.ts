import { backupCloudName } from "#build";
import { day, hour, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { logError } from "#platform/log-error.ts";
import { errorKind } from "#platform/log-text.ts";
import { isFullDisk } from "#platform/platform.ts";
import { readBackupKey } from "#storage/backup-key.ts";
import type { KeyCatalogue } from "#storage/key-catalogue.ts";
import { plainWhen } from "#ui/language/time-labels.ts";
import { type CollectedBackup, isTooMuch } from "../archive/backup-archives.ts";
import { BackupChain } from "../chains/backup-chain.ts";
import { BackupDestError, type OnProgress } from "../places/destination.ts";
import { largestMail } from "../places/destinations/email-destination.ts";
import { orgPlaceId } from "../places/org-backup-rule.ts";
import type { BackupPlace } from "../places/place.ts";
import { placeTitle } from "../places/place-kinds.ts";
import { keepsCutting, type PlaceStatus } from "../places/place-status.ts";
import { releaseBackupLock, takeBackupLock } from "./backup-lock.ts";
import { type BaseArchive, notBuilt, type SealedArchive, sendBackup } from "./chain-member.ts";

const quarter = 15 * minute;

const longestLook = 20_000;
/** So much of the time between two failures counts, since the first try after a holiday may only be too early. */
const mostPause = 7 * day;

/** What the places of one run share. */
export interface Run {
  readonly backup: CollectedBackup;
  readonly key: string;
  readonly startedAt: number;
  /** The whole backup, which is sealed once, for the first place that needs it. */
  readonly base: () => Promise<BaseArchive>;
  /** The whole backup for a mailbox, without media where they don't fit into a letter. */
  readonly letter: () => Promise<SealedArchive>;
  /** Without media in any case. */
  readonly shortLetter: () => Promise<SealedArchive>;
  /** The account has got other words or another PIN share meanwhile, and those open nothing of this run. */
  readonly isOutdated: () => Promise<boolean>;
}

/** Makes one backup and sends it to every place that is on. */
export class BackupRun extends Family {
  /** The run that there is, and what it comes to. */
  underWay: Promise<boolean> | undefined;
  /** The last run whose backup the cloud has got, until nothing is left there under former words. */
  #sentToCloud: Pick<Run, "isOutdated"> | undefined;
  /** From 0 to 1, over all places. */
  backupProgress: number | undefined;
  backupStage: string | undefined;

  get backupRunning(): boolean {
    return this.underWay !== undefined;
  }

  override load(): Promise<void> {
    return this.#clearUp();
  }

  /**
   * True when a place has it. One that fails has its reason in its status. `only` are the ids of places that the last run has missed:
   * to them it is sent later, and no new backup.
   */
  async backupNow({
    scheduled = false,
    only,
  }: {
    scheduled?: boolean;
    only?: string[];
  } = {}): Promise<boolean> {
    if (!(await this.#mayRun(scheduled))) return false;
    await this.#learnRegion();
    const places = this.app.backups.places.placesOn.filter(({ id }) => only?.includes(id) ?? true);
    // Asked after the wait, in which another run or a restore may have begun.
    if (places.length === 0 || this.backupRunning || this.app.backups.restore.restoring) return false;
    this.underWay = this.#runAlone(places, { scheduled, again: only !== undefined });
    try {
      return await this.underWay;
    } finally {
      this.underWay = undefined;
      this.#show(undefined, undefined);
      const leaving = this.#leaveOldWords();
      // Without a window, the account closes after the run.
      if (!this.app.start.bootstrapped) await leaving;
    }
  }

  /** Moves backups away from former words. This begins once the run has ended, since it may copy for hours what other devices have there. */
  async #leaveOldWords(): Promise<void> {
    const sent = this.#sentToCloud;
    if (sent && (await this.app.backups.cloud.retireOldCloudSlot(sent))) this.#sentToCloud = undefined;
  }

  /** New backups are sealed with another key from now on, so one is made at once. It is done once that can't be forgotten. */
  async afterBackupShareChanged(
    why: "pin_set" | "renewed" | "not_me" | "rotation" | "words_typed",
  ): Promise<void> {
    const { places, schedule, snapshot } = this.app.backups;
    this.app.log("backup", "share_changed", { why });
    void snapshot.maybeUploadProfileSnapshot();
    if (places.placesOn.length === 0) return;
    await this.app.aside("backup_owed_unsaved", schedule.oweBackup());
    // Where another run or a restore is in the way, the schedule makes up for it. So it does once a removed device has joined again.
    if (!this.app.connection.isRemoved) this.app.aside("backup_fail", this.backupNow());
  }

  /** A path for a file that is needed only until the run or the restore is over. "tmp" is cleared after an hour. */
  workFile(name: string): string {
    return `${this.#workFolder}/work-${name}`;
  }

  async #mayRun(scheduled: boolean): Promise<boolean> {
    const { backups, identity, onboarding } = this.app;
    if (!identity || !onboarding.onboarded || !backups.keys.canSeal) return false;
    if (scheduled) return this.mayRunByItself();
    const refusal = backups.orgRule.orgBackupBlocked;
    if (refusal !== undefined) await this.#noteRefusal(refusal);
    return refusal === undefined;
  }

  /** Nothing holds a scheduled run back. Where something does, the next try waits. */
  async mayRunByItself(): Promise<boolean> {
    const { backups, log, media } = this.app;
    const refusal = backups.orgRule.orgBackupBlocked;
    if (refusal !== undefined) {
      await this.#noteRefusal(refusal);
      // The wait ends earlier when the organisation's answer changes.
      await backups.schedule.setBackupRetry(hour);
      return false;
    }
    // Otherwise the empty account would take the place of the backup that the user is being offered.
    if (await this.app.secureStore.restoreOfferDue.read()) return false;
    if (!backups.schedule.backupPlan.wifiOnly) return true;
    await media.link.refreshLinkType();
    if (!media.link.linkMetered) return true;
    log("backup", "wait_wifi");
    await backups.schedule.setBackupRetry(quarter);
    return false;
  }

  /** By the user's organisation. */
  #noteRefusal(err: string): Promise<void> {
    const { clock } = this.app;
    const { places } = this.app.backups;
    const status = this.#failed({ id: orgPlaceId }, clock.now(), "org", err);
    return places.noteStatuses(new Map([[orgPlaceId, status]]));
  }

  /** Learns the account's region, in which a backup in Velmura's own cloud has to lie. */
  async #learnRegion(): Promise<void> {
    const { clock } = this.app;
    const { places, region } = this.app.backups;
    if (region.accountDataRegion !== undefined || !places.placesOn.some(({ kind }) => kind === "cloud"))
      return;
    await Promise.race([region.resolveDataRegion(), clock.sleep(longestLook)]);
  }

  async #runAlone(places: readonly BackupPlace[], how: { scheduled: boolean; again: boolean }) {
    await this.app.backups.cloud.giveWay();
    if (await takeBackupLock(this.app)) return this.#run(places, how);
    this.app.log("backup", "busy_elsewhere");
    return false;
  }

  async #run(
    places: readonly BackupPlace[],
    { scheduled, again }: { scheduled: boolean; again: boolean },
  ): Promise<boolean> {
    const { secureStore } = this.app;
    const { archives, keys, schedule } = this.app.backups;
    const startedAt = this.app.clock.now();
    const statuses = new Map<string, PlaceStatus>();
    let reached = false;
    let isOutdated = false;
    const closing = archives.untilClosed;
    try {
      this.#show(0, "Sealing your backup…");
      const backup = await archives.collectBackup(schedule.backupPlan.media);
      const userKey = await readBackupKey(secureStore);
      const key = await keys.forSealing();
      if (!key) throw new Error("there are no words");
      const run = this.#begin(backup, key, startedAt, userKey);
      for (const [index, { id }] of places.entries()) {
        // The user may have removed it, or switched it off, while others were sent theirs.
        const place = this.app.backups.places.placesOn.find((one) => one.id === id);
        if (!place) continue;
        const progressOf: OnProgress = (sent, total) => {
          const done = (index + (total > 0 ? Math.min(1, sent / total) : 0)) / places.length;
          // Told for each piece, which would draw the window anew thousands of times.
          if (done - (this.backupProgress ?? 0) >= 0.01) this.#show(done, this.backupStage);
        };
        this.#show(index / places.length, `Sending to ${placeTitle(place)}…`);
        const status = await this.#send(place, run, progressOf);
        reached ||= status.err === undefined;
        statuses.set(id, status);
      }
      isOutdated = await run.isOutdated();
    } catch (error) {
      logError(this.app.log, "backup_build", error);
      for (const place of places)
        if (!statuses.has(place.id))
          statuses.set(place.id, this.#failed(place, startedAt, "build", notBuilt));
    } finally {
      await this.#clearUp();
    }
    // A place that got nothing since the lock has closed hasn't failed.
    const cutOff = closing.aborted ? [...statuses].filter(([, { code }]) => code === "build") : [];
    for (const [id] of cutOff) statuses.delete(id);
    // What a full disk doesn't keep counts until the next start.
    const keep = (saving: Promise<void>) => this.app.aside("backup_status_unsaved", saving);
    await keep(this.app.backups.places.noteStatuses(statuses));
    if (again) this.app.log("backup", "missed_again", { reached });
    else if (reached && !isOutdated) await keep(schedule.noteRun(startedAt));
    else if ([...statuses.values()].some(({ code }) => code === "too_many"))
      await keep(schedule.awaitNextTime(startedAt));
    else if (scheduled && !reached && cutOff.length === 0) await keep(schedule.setBackupRetry(hour));
    if (cutOff.length > 0 && !again) await keep(schedule.oweBackup());
    await schedule.armBackupSchedule();
    return reached && !isOutdated;
  }

  #begin(backup: CollectedBackup, key: string, startedAt: number, userKey: string | undefined): Run {
    const { archives } = this.app.backups;
    let base: Promise<BaseArchive> | undefined;
    const seal = async () => {
      const begins = BackupChain.newId();
      const path = this.workFile(`base-${begins}.velmura`);
      const state = this.workFile(`${begins}.state`);
      const written = await archives.writeArchive(backup, { begins, key, path, startedAt, state });
      return { path, state, chain: begins, size: written.size };
    };
    let letter: Promise<SealedArchive> | undefined;
    const sealLetter = async (name: string, what: CollectedBackup) => {
      const path = this.workFile(name);
      const most = largestMail * 1_048_576;
      const { size } = await archives.writeArchive(what, { key, path, startedAt, most });
      return { path, size };
    };
    const sealShortLetter = async () =>
      sealLetter("short-letter.velmura", await archives.collectBackup(false));
    const sealFittingLetter = () =>
      sealLetter("letter.velmura", backup).catch((error) => {
        if (!isTooMuch(error)) throw error;
        return sealShortLetter();
      });
    return {
      backup,
      key,
      startedAt,
      base: () => (base ??= seal()),
      letter: () => (letter ??= sealFittingLetter()),
      shortLetter: sealShortLetter,
      isOutdated: isOtherKey(this.app.secureStore, userKey),
    };
  }

  async #send(place: BackupPlace, run: Run, onProgress: OnProgress): Promise<PlaceStatus> {
    const { accountPin, backups, clock, log } = this.app;
    const { kind } = place;
    if (kind === "cloud" && accountPin.oldBackupsClosed) {
      log("backup", "place_held", { kind });
      return this.#failed(place, run.startedAt, "held", heldUntil(accountPin.oldBackupsAt ?? 0));
    }
    try {
      const size = await sendBackup(this.app, place, run, onProgress);
      if (kind === "cloud" && !(await run.isOutdated())) {
        await backups.cloud.leaveOldRegion(place.id);
        this.#sentToCloud = { isOutdated: run.isOutdated };
      }
      return { lastOk: clock.now(), lastTry: run.startedAt, size };
    } catch (error) {
      if (error instanceof BackupDestError) {
        const isCutAgain = error.code === "cut" && backups.places.placeStatus.get(place.id)?.code === "cut";
        const code = isCutAgain ? keepsCutting : error.code;
        log("backup", "place_fail", { kind, code });
        return this.#failed(place, run.startedAt, code, error.message);
      }
      const e = errorKind(error);
      log("backup", "place_fail", { kind, e });
      if (isFullDisk(error)) return this.#failed(place, run.startedAt, "build", notBuilt);
      return this.#failed(place, run.startedAt, "error", `The backup did not go through (${e}).`);
    }
  }

  #failed({ id }: Pick<BackupPlace, "id">, lastTry: number, code: string, err: string): PlaceStatus {
    const before = this.app.backups.places.placeStatus.get(id);
    const { failsFor, lastOk } = before ?? {};
    const pause = Math.max(0, lastTry - (before?.lastTry ?? lastTry));
    return {
      // From a clock that was ahead, it would pass for newer than this failure.
      lastOk: lastOk && Math.min(lastOk, lastTry - 1),
      lastTry,
      code,
      err,
      failsFor: failsFor === undefined ? 0 : failsFor + Math.min(pause, mostPause),
    };
  }

  #show(progress: number | undefined, stage: string | undefined): void {
    this.backupProgress = progress;
    this.backupStage = stage;
    this.app.changed();
  }

  get #workFolder(): string {
    return this.app.storage.dirFor("backup");
  }

  /** Removes what this run, or one that was cut off, has left. */
  async #clearUp(): Promise<void> {
    const { files } = this.app.program.platform;
    for (const { name } of await files.list(this.#workFolder).catch(() => []))
      if (name.startsWith("work-")) await files.remove(`${this.#workFolder}/${name}`).catch(() => {});
    await releaseBackupLock(this.app);
  }
}

/**
 * Gives a function that says whether another key is in force by then. It may be asked days later, also behind the lock, so it remembers no
 * key.
 */
function isOtherKey(store: KeyCatalogue, key = ""): () => Promise<boolean> {
  const mark = shaHex(key);
  return async () => shaHex((await readBackupKey(store)) ?? "") !== mark;
}

/** The cloud keeps one backup of this device, and that would take the place of those which nobody can open yet. */
function heldUntil(time: number): string {
  return `Your older backups are kept on ${backupCloudName} until ${plainWhen(time)}, when they open again. New backups go there after that.`;
}
