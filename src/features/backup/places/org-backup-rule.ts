import { Family } from "#core/family.ts";
import { Rounds } from "#core/serial.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import type { OrgBackupReadiness } from "#features/orgs/orgs.ts";
import type { BackupPlace } from "./place.ts";

/** Of the place that a work account's organisation has chosen. */
export const orgPlaceId = "org";

const chosenByOrg =
  "Your organisation chooses where this work account’s backups go. Only your organisation can open them.";
const notKept = "Your organisation keeps no backups of this work account.";

/** A place and what opens it. */
interface Chosen {
  readonly place: BackupPlace;
  readonly secret?: string;
}

/**
 * The organisation of a work account decides where its backups go. The user's own places are switched off meanwhile, and stay
 * so afterwards until the user turns them on again.
 */
export class OrgBackupRule extends Family {
  readonly #rounds = new Rounds(() => this.#apply());

  override load(): Promise<void> {
    return this.applyOrgBackupRule();
  }

  /** The keys, from which its folder in the organisation's storage is named, are there only now. */
  override storeOpened(): Promise<void> {
    return this.applyOrgBackupRule();
  }

  get keepsBackups(): boolean {
    const { backupMode } = this.app.orgs;
    return backupMode !== undefined && backupMode !== "none";
  }

  /**
   * An archive has to have what disappears from the chats. So each of them is backed up at least twice in the time for which it stays, and
   * older backups are kept. Gives how long a backup may wait for the next, and nothing where the plan is enough.
   */
  get archivePace(): number | undefined {
    const { archiveOn, disappearRule } = this.app.orgs;
    return archiveOn && disappearRule > 0 ? disappearRule * 500 : undefined;
  }

  /** What a work account reads about its backups; nothing for any other. */
  get note(): string | undefined {
    const { backupMode } = this.app.orgs;
    if (backupMode === undefined) return undefined;
    return backupMode === "none" ? notKept : chosenByOrg;
  }

  /** Why a work account can't be backed up now. */
  get orgBackupBlocked(): string | undefined {
    const { orgs, program } = this.app;
    const why: Record<OrgBackupReadiness, string | undefined> = {
      ready: undefined,
      off: notKept,
      waiting:
        "Waiting for your organisation’s backup key. It is made the next time an admin opens the organisation in Velmura.",
      restore: `This ${program.platform.device.word} does not have this work account’s backup key. Ask your organisation’s admin for a restore code and enter it under Settings → Account → Organisation.`,
    };
    return orgs.backupReadiness && why[orgs.backupReadiness];
  }

  /** Brings places, plan and what opens them in line with the rule. Call it whenever the rule may have changed. */
  applyOrgBackupRule(): Promise<void> {
    return this.#rounds.run();
  }

  async #apply(): Promise<void> {
    const { identity, orgs } = this.app;
    if (orgs.backupMode === undefined) await this.#end();
    // Behind the lock nobody can tell the place, and it is no other than before.
    else if (identity) await this.#follow(orgs.backupMode);
    await this.#endRefusal();
  }

  async #end(): Promise<void> {
    const { chains, places } = this.app.backups;
    if (!places.backupPlaces.some(isOrgs)) return;
    await this.app.secureStore.backupSecret(orgPlaceId).remove();
    await chains.forgetChainState(orgPlaceId);
    await places.forgetStatus(orgPlaceId);
    // Last, since whoever was cut off before it begins again.
    await places.replacePlaces(places.backupPlaces.filter((place) => !isOrgs(place)));
  }

  async #follow(mode: string): Promise<void> {
    const { backups, log, secureStore } = this.app;
    const { chains, places, schedule } = backups;
    const stored = secureStore.backupSecret(orgPlaceId);
    const { place, secret } = this.#chosen(mode) ?? {};
    const before = places.backupPlaces.find(isOrgs);
    const others = places.backupPlaces.filter((one) => !isOrgs(one));
    const isSame = before !== undefined && place !== undefined && isSamePlace(before, place);
    const isOpen = (await stored.read()) === secret;
    const needsPlan = this.keepsBackups && schedule.backupPlan.freq === "off";
    const isDone = place ? isSame : !before;
    if (isDone && isOpen && !needsPlan && !others.some(({ on }) => on)) return;
    if (before && !isSame) await chains.forgetChainState(orgPlaceId);
    // The secret first: a place that can't be opened would only fail.
    if (secret) await stored.save(secret);
    else await stored.remove();
    await places.replacePlaces([...(place ? [place] : []), ...others.map((one) => ({ ...one, on: false }))]);
    if (needsPlan) await schedule.planWeekly();
    log("backup", "org_rule", { mode, place: place?.kind });
  }

  /** Nothing while the storage can't be read, or none is wanted. */
  #chosen(mode: string): Chosen | undefined {
    const { backups, orgs } = this.app;
    const of = (kind: string, s: BackupPlace["s"]) => ({
      id: orgPlaceId,
      kind,
      on: true,
      s: { ...s, managed: "1" },
    });
    if (mode === "velmura_cloud") {
      const region = orgs.backupRegion === "any" ? backups.cloud.defaultCloudRegion : orgs.backupRegion;
      return { place: of("cloud", { region }) };
    }
    const mark = orgs.myMark64;
    const target = mode === "own" ? orgs.backupTarget : undefined;
    if (!mark || !target) return undefined;
    const { access, bucket, endpoint, path_style, region, secret } = target;
    return {
      secret,
      place: of("s3", {
        access,
        bucket,
        endpoint,
        prefix: bucketPrefix(mark),
        region: region || "us-east-1",
        path_style: path_style === "0" ? "0" : "1",
      }),
    };
  }

  /** What the last run was refused for is over, so the next one needn't wait. */
  async #endRefusal(): Promise<void> {
    const { places, schedule } = this.app.backups;
    const { code, lastOk } = places.placeStatus.get(orgPlaceId) ?? {};
    if (this.orgBackupBlocked !== undefined || code !== "org") return;
    if (lastOk && places.backupPlaces.some(isOrgs)) await places.forgetFailure(orgPlaceId);
    else await places.forgetStatus(orgPlaceId);
    await schedule.setBackupRetry(undefined);
    await schedule.armBackupSchedule();
  }
}

function isOrgs({ id }: BackupPlace): boolean {
  return id === orgPlaceId;
}

function isSamePlace(a: BackupPlace, b: BackupPlace): boolean {
  const names = Object.keys({ ...a.s, ...b.s });
  return a.kind === b.kind && names.every((name) => a.s[name] === b.s[name]);
}

/** Where a member's backups lie in the organisation's own storage. */
export function bucketPrefix(mark: string): string {
  return `velmura/${shaHex(`velmura-org-backup-prefix-v1|${mark}`).slice(0, 24)}/`;
}
