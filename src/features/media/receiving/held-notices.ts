import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import { mediaHolder } from "#crypto/media/media-holder.ts";
import { hasBlobCap } from "#net/api/blob-calls.ts";

const mostWaiting = 512;

/** Tells the relay that this device has a blob. The relay deletes it once all devices of all its readers have said so. */
export class HeldNotices extends Family {
  /** Blob ids, until it is known how many devices the account has, and whether the user has sent them. */
  readonly #waiting = new Map<string, boolean>();
  readonly #said = new RecentMap<true>(2048);

  /**
   * Only once the file, and the row that names it, are on the disk. Never fails. `isOwn` is for what the user has sent: all their devices
   * bear one mark there.
   */
  async sayHeld(blobId: string, isOwn = false): Promise<void> {
    const { devices, identity, log, ownRelay, relay } = this.app;
    if (!hasBlobCap(blobId)) return;
    const n = mediaHolder.deviceCount(devices.ownDevices, devices.deviceId);
    if (n === undefined || !identity || !devices.deviceId) {
      if (this.#waiting.size < mostWaiting) this.#waiting.set(blobId, isOwn);
      return;
    }
    const file = mediaHolder.fileOf(blobId);
    if (this.#said.has(file)) return;
    this.#said.set(file, true);
    try {
      const { a, d } = mediaHolder.marks(identity.mediaHolderKey(), blobId, devices.deviceId);
      await (isOwn ? ownRelay : relay).blobHeld(blobId, a, d, n);
      log("media", "held_said", { n });
    } catch {
      // Nothing is lost: the relay keeps the blob until its time is over.
      this.#said.delete(file);
    }
  }

  /** The account's devices have been read anew. */
  sayHeldWaiting(): void {
    const waiting = [...this.#waiting];
    this.#waiting.clear();
    for (const held of waiting) void this.sayHeld(...held);
  }
}
