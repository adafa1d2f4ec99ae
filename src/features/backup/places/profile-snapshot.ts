import { hour, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { readJsonObject } from "#core/json.ts";
import { OncePer } from "#core/once-per.ts";
import { openMedia, sealMedia } from "#crypto/media/media.ts";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import type { Timer } from "#platform/clock.ts";
import { errorKind } from "#platform/log-text.ts";
import { readBackupKey, readBackupKeys } from "#storage/backup-key.ts";
import { profileSection } from "../archive/sections.ts";
import { cloudRegions, VelmuraCloud } from "./cloud-names.ts";
import { BackupDestError } from "./destination.ts";

/** Somebody may have no snapshot, and joins often. */
const lookPause = 10 * minute;
/** After a failure: the next join may be days away. */
const retryPause = hour;

/**
 * The user's handle and status, sealed, in Velmura's own cloud, and the way into the organisation of a work account. Whoever comes back with
 * their words has them again before any backup is found.
 */
export class ProfileSnapshot extends Family {
  #last: Promise<void> = Promise.resolve();
  readonly #looks = new OncePer(this.app.clock, lookPause);
  #retry: Timer | undefined;
  /** What the cloud has had since this start, and where. */
  #sent = "";

  /** Only with the account's PIN does this device get what opens the snapshot, so whoever came back with their words has joined before. */
  override async joined(): Promise<void> {
    const { relayAccountId = "", secureStore } = this.app;
    if ((await secureStore.profileDue.read()) && this.#looks.take(relayAccountId))
      await this.#restoreProfileSnapshot();
  }

  override accountForgotten(): Promise<void> {
    return this.app.secureStore.profileDue.remove();
  }

  /** After the one before, so that an older one never arrives last. Never fails. */
  maybeUploadProfileSnapshot(): Promise<void> {
    this.#last = this.#last.then(() => this.#upload());
    return this.#last;
  }

  /** Never fails. */
  async #restoreProfileSnapshot(): Promise<void> {
    const { backups, clock, connection, ended, log, orgs, secureStore } = this.app;
    let isAnswered = true;
    for (const region of cloudRegions) {
      try {
        const sealed = await (await backups.cloud.cloudIn(region))?.getProfile();
        const fields = sealed && (await opened(sealed, await readBackupKeys(secureStore)));
        if (!fields) continue;
        await orgs.recall(fields.org);
        await secureStore.profileDue.remove();
        await profileSection.restore(this.app, fields);
        return log("backup", "profile_restored", { r: region });
      } catch (error) {
        if (ended.aborted) return;
        log("backup", "profile_look_fail", { r: region, e: errorKind(error) });
        // A snapshot that doesn't open never will.
        if (error instanceof BackupDestError) isAnswered = false;
        this.#retry?.stop();
        this.#retry = clock.after(retryPause, () => {
          if (connection.channelJoined) this.app.aside("profile_look_fail", this.joined());
        });
      }
    }
    if (isAnswered) await secureStore.profileDue.remove();
  }

  async #upload(): Promise<void> {
    const { backups, ended, handles, log, orgs, secureStore, settings } = this.app;
    const place = backups.places.placesOn.find(({ kind }) => kind === "cloud");
    const { myHandle: handle, myStatus: status } = handles;
    // Whoever only hears of an organisation would put nothing in the place of the way into it.
    if (orgs.told && !orgs.membership) return;
    const { inProfile: org } = orgs;
    // No backup leads back into an organisation, so it needs no place for them.
    if (!(org || (place && (handle || status))) || !settings.connectedMode) return;
    // A new snapshot would replace what this device has yet to read.
    if (await secureStore.profileDue.read()) return;
    try {
      const region = place?.s.region ? VelmuraCloud.regionOf(place.s) : backups.cloud.defaultCloudRegion;
      const cloud = await backups.cloud.cloudIn(region);
      const key = await readBackupKey(secureStore);
      const text = JSON.stringify({ v: 1, handle, status, org });
      const sent = [region, key, text].join();
      if (!cloud || !key || sent === this.#sent) return;
      const { blob: sealed } = await sealMedia(utf8(text), key);
      await cloud.putProfile(sealed);
      this.#sent = sent;
      log("backup", "profile_snapshot_ok", { bytes: sealed.length });
    } catch (error) {
      if (!ended.aborted) log("backup", "profile_snapshot_fail", { e: errorKind(error) });
    }
  }
}

async function opened(
  sealed: Uint8Array,
  keys: readonly string[],
): Promise<Record<string, unknown> | undefined> {
  let failure: unknown;
  for (const key of keys) {
    try {
      return readJsonObject(fromUtf8(await openMedia(sealed, key)));
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}
