import { Family } from "#core/family.ts";
import { randomLetters } from "#crypto/primitives/primitives.ts";
import { errorKind } from "#platform/log-text.ts";
import { VelmuraCloud } from "./cloud-names.ts";
import { BackupDestError, type BackupDestination } from "./destination.ts";
import { orgPlaceId } from "./org-backup-rule.ts";
import { type BackupPlace, leadToSame, type PlaceSettings, readPlaces, writePlaces } from "./place.ts";
import type { DestinationNeeds } from "./place-kind.ts";
import { isFailing, type PlaceStatus, readStatuses, writeStatuses } from "./place-status.ts";
import { untilEnded } from "./until-ended.ts";

const idLetters = "0123456789abcdefghijklmnopqrstuvwxyz";

/** Where the user's backups go, and how the last ones went. Each change makes new lists, so a running backup keeps its own. */
export class BackupPlaces extends Family {
  backupPlaces: readonly BackupPlace[] = [];
  /** By the place's id. */
  placeStatus: ReadonlyMap<string, PlaceStatus> = new Map();

  override async load(): Promise<void> {
    const { backupPlaces, backupStatus } = this.app.secureStore;
    this.backupPlaces = readPlaces(await backupPlaces.read());
    this.placeStatus = readStatuses(await backupStatus.read());
  }

  get placesOn(): readonly BackupPlace[] {
    return this.backupPlaces.filter(({ on }) => on);
  }

  /** When a backup last arrived anywhere. */
  get lastBackupOkAt(): number | undefined {
    const times = Array.from(this.placeStatus.values(), ({ lastOk }) => lastOk ?? 0);
    return Math.max(0, ...times) || undefined;
  }

  /** When the last run began, whatever came of it. */
  get lastTryAt(): number {
    return Math.max(0, ...Array.from(this.placeStatus.values(), ({ lastTry = 0 }) => lastTry));
  }

  /** The last backup didn't get there. Where none can be made any more, that is nothing to see to. */
  isFailing(id: string): boolean {
    const status = this.placeStatus.get(id);
    return status !== undefined && isFailing(status) && this.app.backups.keys.canSeal;
  }

  /** The last backup didn't get there, or no new computer could open it. */
  needsCare(id: string): boolean {
    return this.isFailing(id) || (this.app.backups.keys.openOnlyHere && this.placeStatus.has(id));
  }

  async destinationOf(place: BackupPlace): Promise<BackupDestination> {
    const secret = await this.app.secureStore.backupSecret(place.id).read();
    const { destinationFor } = await import("./destination-for.ts");
    const ownChains = await this.app.backups.chains.ofDevice();
    return destinationFor(place, { ...(await this.needsOf(place, secret)), ownChains });
  }

  /** What its destination is built from, besides its settings. */
  async needsOf({ kind, s }: BackupPlace, secret?: string): Promise<DestinationNeeds> {
    const cloud =
      kind === "cloud" ? await this.app.backups.cloud.cloudIn(VelmuraCloud.regionOf(s)) : undefined;
    return { platform: untilEnded(this.app.program.platform, this.app.ended), secret, cloud };
  }

  /** For changes that are no choice of the user's. */
  replacePlaces(places: readonly BackupPlace[]): Promise<void> {
    return this.#savePlaces(places);
  }

  /**
   * Nothing when it passed, else what the user reads, also where the settings don't even make a destination. `toRestore`: one that
   * has backups needn't take new ones.
   */
  async checkBackupPlace(
    build: () => BackupDestination,
    { toRestore = false } = {},
  ): Promise<string | undefined> {
    try {
      const destination = build();
      const isEnough = toRestore && destination.canList && (await destination.list()).length > 0;
      if (!isEnough) await destination.check();
      return undefined;
    } catch (error) {
      if (error instanceof BackupDestError) return error.message;
      return `That did not work (${errorKind(error)}).`;
    }
  }

  /**
   * Check it first. One that is a place already stays that one, and is reached in the new way from now on. Fails in a work account,
   * whose organisation chooses.
   */
  async addBackupPlace(kind: string, s: PlaceSettings, secret?: string): Promise<BackupPlace> {
    const { note } = this.app.backups.orgRule;
    if (note) throw new BackupDestError("config", note);
    const known = this.backupPlaces.find((one) => leadToSame(one, { kind, s }));
    if (known) return this.renew(known, s, secret);
    const place = { id: newPlaceId(), kind, on: true, s };
    if (secret) await this.app.secureStore.backupSecret(place.id).save(secret);
    // Where the disk has no room for it, it must not stay in the list, since the user tries again.
    await this.app.secureStore.backupPlaces.save(writePlaces([...this.backupPlaces, place]));
    await this.#savePlaces([...this.backupPlaces, place]);
    this.app.log("backup", "place_added", { kind });
    if (kind === "cloud") void this.app.backups.snapshot.maybeUploadProfileSnapshot();
    return place;
  }

  /**
   * Adds Velmura's own cloud for the last backup of a lost device without a place. Not on the disk, since the account goes right
   * after. False where there are no words to seal it with, or an organisation decides, and while the user is being offered a backup:
   * then there is nothing here yet, and that would be the newest.
   */
  async borrowCloud(): Promise<boolean> {
    const { accounts, backups, orgs } = this.app;
    if (orgs.backupMode !== undefined || backups.offer.restoreOfferDue) return false;
    if (!(await accounts.storedIdentity())?.isHolder) return false;
    const s = { region: backups.cloud.defaultCloudRegion };
    this.backupPlaces = [...this.backupPlaces, { id: newPlaceId(), kind: "cloud", on: true, s }];
    return true;
  }

  /**
   * Keeps a new way to reach a known place, which has to be checked before. A backup that is due needn't wait any more. The region of the
   * cloud isn't the user's to choose.
   */
  async renew(known: BackupPlace, s: PlaceSettings, secret?: string): Promise<BackupPlace> {
    const renewed = { ...known, on: true, s: known.kind === "cloud" ? known.s : { ...known.s, ...s } };
    if (secret) await this.app.secureStore.backupSecret(known.id).save(secret);
    await this.forgetFailure(known.id);
    await this.app.backups.schedule.setBackupRetry(undefined);
    await this.#savePlaces(this.backupPlaces.map((one) => (one.id === known.id ? renewed : one)));
    return renewed;
  }

  /** The backups in it stay where they are. That of an organisation stays with its rule. */
  async removeBackupPlace(id: string): Promise<void> {
    const place = this.backupPlaces.find((one) => one.id === id);
    if (!place || (id === orgPlaceId && this.app.orgs.backupMode !== undefined)) return;
    await this.#savePlaces(this.backupPlaces.filter((one) => one !== place));
    await this.forgetStatus(id);
    await this.app.secureStore.backupSecret(id).remove();
    await this.app.backups.chains.forgetChainState(id);
    this.app.log("backup", "place_removed", { kind: place.kind });
  }

  /** Changes nothing in a work account. */
  async setBackupPlaceOn(id: string, on: boolean): Promise<void> {
    if (this.app.orgs.backupMode !== undefined) return;
    await this.#savePlaces(this.backupPlaces.map((place) => (place.id === id ? { ...place, on } : place)));
  }

  /** How a run went at these places. One that was removed meanwhile doesn't count. */
  async noteStatuses(statuses: ReadonlyMap<string, PlaceStatus>): Promise<void> {
    // An organisation may refuse backups without having a place for them.
    const known = new Set([orgPlaceId, ...this.backupPlaces.map(({ id }) => id)]);
    const news = Array.from(statuses, ([id, status]): [string, PlaceStatus] => {
      const { missedWhole, named } = this.placeStatus.get(id) ?? {};
      return [id, { missedWhole, named, ...status }];
    });
    await this.#saveStatuses([...this.placeStatus, ...news].filter(([id]) => known.has(id)));
  }

  addToStatus(id: string, news: PlaceStatus): Promise<void> {
    return this.noteStatuses(new Map([[id, { ...this.placeStatus.get(id), ...news }]]));
  }

  /** What was wrong with it is over. Its last backup still counts. */
  async forgetFailure(id: string): Promise<void> {
    if (this.placeStatus.has(id)) await this.addToStatus(id, { err: undefined, code: undefined });
  }

  forgetStatus(id: string): Promise<void> {
    return this.#saveStatuses([...this.placeStatus].filter(([of]) => of !== id));
  }

  async #savePlaces(places: readonly BackupPlace[]): Promise<void> {
    this.backupPlaces = places;
    this.app.changed();
    await this.app.secureStore.backupPlaces.keep(writePlaces(places));
    await this.app.backups.schedule.armBackupSchedule();
  }

  async #saveStatuses(statuses: [string, PlaceStatus][]): Promise<void> {
    this.placeStatus = new Map(statuses);
    this.app.changed();
    await this.app.secureStore.backupStatus.keep(writeStatuses(this.placeStatus));
  }
}

function newPlaceId(): string {
  return `p${randomLetters(idLetters, 6)}`;
}
