import { type Build, backupCloudOf, isBackupCloudHere } from "#build";
import { day, hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { Serial } from "#core/serial.ts";
import { deriveCloudSeed } from "#crypto/identity/word-keys.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { cellOf } from "#net/api/cell-calls.ts";
import { errorKind } from "#platform/log-text.ts";
import { BackupChain, madeAt, type RemoteChain } from "../chains/backup-chain.ts";
import { releaseBackupLock, takeBackupLock } from "../run/backup-lock.ts";
import type { Run } from "../run/backup-run.ts";
import { BackupNames } from "./backup-names.ts";
import { type CloudRegion, cloudRegions, VelmuraCloud } from "./cloud-names.ts";
import { BackupDestError } from "./destination.ts";
import { CloudDestination } from "./destinations/cloud-destination.ts";
import type { BackupPlace } from "./place.ts";
import { untilEnded } from "./until-ended.ts";

/** Between tries to delete everything, in ms. */
const wipePauses = [2000, 5000, 10_000];
const lookAgainAfter = 30 * day;
const tryAgainAfter = hour;

/** The account's backups in Velmura's own cloud: in which region they belong, and what is left elsewhere. */
export class CloudBackups extends Family {
  /** What empties the places of former words, and ends that. */
  #retiring: { readonly stop: AbortController; readonly over: Promise<boolean> } | undefined;
  /** Without a backup that comes before, the device looks there by itself. */
  readonly #lookAlone = new OncePer(this.app.clock, tryAgainAfter);
  /** A move may add one while another is wiped. */
  readonly #oldSlots = new Serial();

  /** Where the cloud keeps the backups of this account. */
  get defaultCloudRegion(): CloudRegion {
    const { backups, connection, program } = this.app;
    const region = backups.region.accountDataRegion;
    if (region !== undefined) return VelmuraCloud.regionOf({ region });
    return VelmuraCloud.regionForCell(cellOf(program.build, connection.relayUrl));
  }

  /** Whether the cloud is on this computer, and lost with it. */
  get isHere(): boolean {
    return isBackupCloudHere(this.#build);
  }

  /** Until there is a cloud, the account's own relay stands in for it. */
  get #build(): Pick<Build, "hosts" | "relay"> {
    const { connection, program } = this.app;
    return { hosts: program.build.hosts, relay: connection.relayUrl };
  }

  /** Nothing on a device without the words. */
  async cloudIn(region: CloudRegion): Promise<CloudDestination | undefined> {
    const words = await this.app.secureStore.mnemonic.read();
    return words ? this.#cloud(region, deriveCloudSeed(words)) : undefined;
  }

  /** All places of the account in a region, with those of words that it has left, from which not all has moved along yet. */
  async allIn(region: CloudRegion): Promise<CloudDestination[]> {
    const current = await this.cloudIn(region);
    const former = current ? await this.app.secureStore.rotationOldCloud.read() : [];
    return [...(current ? [current] : []), ...former.map((seed) => this.#cloud(region, fromBase64(seed)))];
  }

  /** Places in the cloud follow the account's region. What they have in the former one goes once the new one has a backup. */
  async pinCloudRegion(): Promise<void> {
    const { chains, places, region: known, run } = this.app.backups;
    if (known.accountDataRegion === undefined || run.backupRunning) return;
    const region = VelmuraCloud.regionOf({ region: known.accountDataRegion });
    const moved = new Map(
      places.backupPlaces
        .filter(({ kind, s }) => kind === "cloud" && s.managed !== "1" && VelmuraCloud.regionOf(s) !== region)
        .map((place) => [place.id, inRegion(place, region)]),
    );
    if (moved.size === 0) return;
    for (const id of moved.keys()) await chains.forgetChainState(id);
    await places.replacePlaces(places.backupPlaces.map((place) => moved.get(place.id) ?? place));
    this.app.log("backup", "region_pinned", { r: region, places: moved.size });
  }

  /**
   * The new region has a backup, so those in the former one go. While something has to stay there, and after a failure, this is
   * done again with the next backup.
   */
  async leaveOldRegion(placeId: string): Promise<void> {
    const { log } = this.app;
    const { places, snapshot } = this.app.backups;
    const place = places.backupPlaces.find(({ id }) => id === placeId);
    if (place?.s.was_region === undefined) return;
    const { was_region, ...s } = place.s;
    const former = VelmuraCloud.regionOf({ region: was_region });
    try {
      const cloud = former === VelmuraCloud.regionOf(s) ? undefined : await this.cloudIn(former);
      if (cloud && !(await this.#clear(cloud))) return log("backup", "region_kept", { r: former });
      await cloud?.wipe();
    } catch (error) {
      return log("backup", "region_leave_fail", { r: former, e: errorKind(error) });
    }
    await places.replacePlaces(places.backupPlaces.map((one) => (one.id === placeId ? { ...one, s } : one)));
    log("backup", "region_left", { r: former });
    void snapshot.maybeUploadProfileSnapshot();
  }

  /** False when something stays: what is spared, and what other devices have there, which will follow by themselves. */
  async #clear(cloud: CloudDestination): Promise<boolean> {
    const { deletion } = this.app.backups;
    const chains = BackupChain.group(await cloud.list());
    let left = chains.length;
    for (const chain of chains) {
      const permit = await deletion.permit(cloud, chain);
      if (!permit) continue;
      await deletion.carryOut(cloud, permit);
      left--;
    }
    return left === 0;
  }

  /** The account leaves the words that this seed comes from. */
  async noteOldSlot(seed: Uint8Array): Promise<void> {
    await this.#changeOldSlots((seeds) => [...new Set([...seeds, toBase64(seed)])]);
    // What began before that would go on copying to the place that is left now, and then call all of them empty.
    await this.giveWay();
    await this.app.secureStore.rotationOldCloudSeen.remove();
  }

  #changeOldSlots(change: (seeds: readonly string[]) => string[]): Promise<void> {
    const { rotationOldCloud } = this.app.secureStore;
    return this.#oldSlots.run(async () => rotationOldCloud.save(change(await rotationOldCloud.read())));
  }

  /**
   * Empties the places of the words that the account has left, since whoever has those could delete what is there. What this device
   * has sent goes once it has a backup under the new words, which `sent` has brought. All else moves along: it may be all that is left
   * of another device. One that was locked meanwhile goes on sending there, so this looks again once a month.
   * False when it has to be done again earlier.
   */
  async retireOldCloudSlot(sent?: Pick<Run, "isOutdated">): Promise<boolean> {
    if (this.#retiring || this.app.program.lostRun.lostPhase !== "none") return false;
    const stop = new AbortController();
    const over = this.#retire(stop.signal, sent).finally(() => {
      this.#retiring = undefined;
    });
    this.#retiring = { stop, over };
    return over;
  }

  get isRetiring(): boolean {
    return this.#retiring !== undefined;
  }

  /** Copying can take hours, and whoever needs the backups goes first. What was cut off goes on after the next backup. */
  async giveWay(): Promise<void> {
    this.#retiring?.stop.abort();
    await this.#retiring?.over;
  }

  async #retire(signal: AbortSignal, sent?: Pick<Run, "isOutdated">): Promise<boolean> {
    const { backups, clock, log, media, secureStore } = this.app;
    let isLocked = false;
    try {
      const words = await secureStore.mnemonic.read();
      const seeds = words ? await secureStore.rotationOldCloud.read() : [];
      const emptiedFor = clock.now() - (await secureStore.rotationOldCloudSeen.read());
      if (!words || seeds.length === 0 || (emptiedFor >= 0 && emptiedFor < lookAgainAfter)) return true;
      await media.link.refreshLinkType();
      if (media.link.linkMetered) return false;
      // The user may be about to restore what is there.
      if (backups.offer.restoreOfferDue || backups.restore.restoring) return false;
      // A run has the lock, and what it needs on the disk is cleared when one ends.
      if (backups.run.backupRunning || (!sent && !this.#lookAlone.take(""))) return false;
      // The account may have got other words since, and has no backup under those.
      if (await sent?.isOutdated()) return false;
      isLocked = await takeBackupLock(this.app);
      if (!isLocked) return false;
      const current = toBase64(deriveCloudSeed(words));
      // Until the new words are in force, their place is noted already.
      let isEmptied = !seeds.includes(current);
      for (const seed of seeds)
        for (const region of seed === current ? [] : cloudRegions) {
          const from = this.#cloud(region, fromBase64(seed), signal);
          const to = this.#cloud(region, fromBase64(current), signal);
          if (!(await this.#leaveSlot(from, to, sent !== undefined))) isEmptied = false;
        }
      if (!isEmptied) return false;
      await secureStore.rotationOldCloudSeen.save(clock.now());
      log("backup", "old_slot_retired");
      return true;
    } catch (error) {
      log("backup", "old_slot_retire_fail", { e: errorKind(error) });
      return false;
    } finally {
      if (isLocked) await releaseBackupLock(this.app);
    }
  }

  /**
   * Only what was listed goes: a device that is still on those words may be sending its last backup meanwhile. False when some of it
   * stays, or had vanished, so that the list has to be read again.
   */
  async #leaveSlot(from: CloudDestination, to: CloudDestination, hasBackup: boolean): Promise<boolean> {
    const { backups, log } = this.app;
    let isEmptied = true;
    for (const chain of BackupChain.group(await from.list())) {
      try {
        const permit = hasBackup ? await backups.deletion.permit(from, chain) : undefined;
        if (permit) await backups.deletion.carryOut(from, permit);
        else await this.#moveAlong(from, to, chain);
      } catch (error) {
        // The others can go all the same.
        if (!isGone(error)) log("backup", "chain_left_behind", { e: errorKind(error) });
        isEmptied = false;
      }
    }
    // That of the new words has taken its place, and the cloud deletes one only with all else.
    const profile = await from.getProfile();
    if (profile) await from.putProfile(randomBytes(profile.length));
    return isEmptied;
  }

  /** Moves a chain to the place of the new words. A move that was cut off goes on where it was. */
  async #moveAlong(from: CloudDestination, to: CloudDestination, chain: RemoteChain): Promise<void> {
    const { deletion, run } = this.app.backups;
    const sizes = async () => new Map((await to.list()).map(({ name, size }) => [name, size]));
    const there = await sizes();
    const path = run.workFile("moved.velmura");
    try {
      for (const member of chain.members) {
        if (there.get(member.name) === member.size) continue;
        await from.download(member, path);
        await to.upload(path, BackupNames.make(madeAt(member), chain.id));
      }
    } finally {
      await this.app.program.platform.files.remove(path).catch(() => {});
    }
    const arrived = await sizes();
    if (chain.members.some(({ name, size }) => arrived.get(name) !== size))
      throw new BackupDestError("cut", "A backup did not arrive whole in the place of the new words.");
    await deletion.carryOut(from, deletion.asked(chain));
    this.app.log("backup", "chain_moved_along", { parts: chain.members.length });
  }

  /**
   * For an account that is deleted everywhere. What it had under earlier words may still be there. False when something stays, which
   * nobody can delete without the words.
   */
  async wipeCloudBackups(): Promise<boolean> {
    const { secureStore } = this.app;
    await this.giveWay();
    const words = await secureStore.mnemonic.read();
    const seeds = (await secureStore.rotationOldCloud.read()).map(fromBase64);
    if (words) seeds.push(deriveCloudSeed(words));
    const outcomes = seeds.flatMap((seed) => cloudRegions.map((region) => this.#wipe(region, seed)));
    return (await Promise.all(outcomes)).every(Boolean);
  }

  async #wipe(region: CloudRegion, seed: Uint8Array): Promise<boolean> {
    const { clock, log } = this.app;
    for (const pause of [...wipePauses, 0]) {
      try {
        await this.#cloud(region, seed).wipe();
        return true;
      } catch (error) {
        if (isGone(error)) return true;
        log("backup", "cloud_wipe_fail", { r: region, e: errorKind(error) });
      }
      if (pause > 0) await clock.sleep(pause);
    }
    return false;
  }

  #cloud(region: CloudRegion, seed: Uint8Array, until?: AbortSignal): CloudDestination {
    const { ended, program } = this.app;
    const base = backupCloudOf(this.#build, region);
    return new CloudDestination(untilEnded(program.platform, ended), base, seed, until);
  }
}

function inRegion(place: BackupPlace, region: CloudRegion): BackupPlace {
  const { was_region, ...s } = place.s;
  const former = was_region ?? VelmuraCloud.regionOf(s);
  return { ...place, s: { ...s, region, ...(former !== region && { was_region: former }) } };
}

function isGone(error: unknown): boolean {
  return error instanceof BackupDestError && error.code === "not_found";
}
