import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { fetchAvatar, isPassing } from "#features/media/receiving/fetch-blob.ts";
import type { FileFacts } from "#platform/platform.ts";
import type { Group, GroupPhoto } from "#records/group.ts";
import { resolveMedia } from "#storage/moved-paths.ts";

const prefix = "group_";
const halfYear = 180 * day;

/**
 * The photos of groups. The copy on this device is the sealed blob as the relay has it. Each photo has a file of its own,
 * since views remember pictures by their paths.
 */
export class GroupPhotos extends Family {
  /** Blobs that are being fetched, and those that will never be a photo. */
  readonly #settled = new Set<string>();

  override storeOpened(): void {
    void this.fetchLacking();
  }

  override joined(): void {
    void this.fetchLacking();
  }

  override async groupChanged(group: Group, before: Group | undefined): Promise<void> {
    const hasCopy = this.#noteKey(group);
    if (group.photo !== before?.photo && !hasCopy) void this.#fetch(group);
    if (this.#placeOf(before) !== this.#placeOf(group)) await this.deleteCopy(before?.avatarPath);
  }

  forget(): void {
    this.#settled.clear();
    const { avatarKeys } = this.app.storage;
    for (const name of avatarKeys.keys()) if (name.startsWith(prefix)) avatarKeys.delete(name);
  }

  /** Seals a photo, gives it to the relay and keeps a copy. Gives what the group has to say of it. */
  async upload(groupId: string, jpeg: Uint8Array): Promise<{ photo: GroupPhoto; avatarPath: string }> {
    const { program, relay, storage } = this.app;
    const { blob, keyB64: key } = await program.platform.seals.seal(jpeg);
    const photo = { blobId: await relay.uploadBlob("image/jpeg", blob), key };
    return { photo, avatarPath: await storage.writeSealedBlob("profile", fileName(groupId, photo), blob) };
  }

  /** Takes the copy from a backup, unless there is one or the group has another photo by now. Gives whether the group uses this file. */
  restore(groupId: string, avatarPath: string): Promise<boolean> {
    const { groups } = this.app;
    return groups.inTurn(groupId, async () => {
      const group = groups.groupConvo(groupId)?.group;
      const { avatarPath: copy, photo } = group ?? {};
      // The photo was fetched from the relay while the backup was restored, and has the same name.
      if (copy === avatarPath) return true;
      if (!group || copy || !photo || !avatarPath.endsWith(`/${fileName(groupId, photo)}`)) return false;
      await groups.known.keep({ ...group, avatarPath });
      return true;
    });
  }

  async deleteCopy(path: string | undefined): Promise<void> {
    await this.app.storage.deleteSealed(path);
  }

  /**
   * Fetches the photos that aren't here, one after the other: they couldn't be fetched before, or an earlier version has deleted them. A group
   * waits until it has a chat and is welcome.
   */
  async fetchLacking(): Promise<void> {
    const { connection, groups, storage } = this.app;
    const noted = groups.all.map((group) => [group, this.#noteKey(group)] as const);
    for (const [group, hasCopy] of noted) {
      if (!connection.channelJoined || !groups.groupConvo(group.id)) continue;
      if (!hasCopy || !(await storage.hasSealed(this.#placeOf(group)))) await this.#fetch(group);
    }
    if (connection.channelJoined) await this.app.aside("grp_avatar_old_fail", this.#fetchOldOne());
  }

  /**
   * Fetches a group's photo again. After a year in which nobody has asked for one the relay deletes it, and whoever comes later would never
   * see it. So it is fetched again twice a year. Each connection brings one at most: all at once would show the relay which groups have a
   * member in common.
   */
  async #fetchOldOne(): Promise<void> {
    const { clock, groups, program, storage } = this.app;
    const copies = await program.platform.files.list(storage.dirFor("profile"));
    const isOld = ({ modifiedAt }: FileFacts) => modifiedAt < clock.now() - halfYear;
    const old = new Set(copies.filter(isOld).map(({ name }) => name));
    const isDue = ({ id, photo }: Group) => photo && groups.groupConvo(id) && old.has(fileName(id, photo));
    const due = groups.all.filter(isDue);
    // The relay may have lost some, and those mustn't stand before the others each time.
    const one = due[Math.floor(Math.random() * due.length)];
    if (one) await this.#fetch(one);
  }

  /** Never fails. */
  async #fetch(group: Group): Promise<void> {
    const { id, photo } = group;
    if (!photo || this.#settled.has(photo.blobId) || !this.app.groups.isWelcome(group)) return;
    this.#settled.add(photo.blobId);
    const fetching = this.#fetchGroupAvatar(id, photo).then(
      () => this.#settled.delete(photo.blobId),
      (error) => {
        if (isPassing(error)) this.#settled.delete(photo.blobId);
        throw error;
      },
    );
    await this.app.aside("grp_avatar_dl_fail", fetching);
  }

  async #fetchGroupAvatar(groupId: string, photo: GroupPhoto): Promise<void> {
    const { groups, log, storage } = this.app;
    const { ciphertext } = await fetchAvatar(this.app, photo);
    await groups.inTurn(groupId, async () => {
      const group = groups.groupConvo(groupId)?.group;
      // A later photo may have come first.
      if (group?.photo?.blobId !== photo.blobId) return;
      const avatarPath = await storage.writeSealedBlob("profile", fileName(groupId, photo), ciphertext);
      await groups.known.keep({ ...group, avatarPath });
      log("group", "avatar_ok");
    });
  }

  /** Where the group's copy lies. Its path may be from before the data folder was moved. */
  #placeOf(group: Group | undefined): string {
    return resolveMedia(group?.avatarPath ?? "", this.app.storage);
  }

  /** Lets the views open the group's copy. False when it has none, or one of an earlier photo. */
  #noteKey({ avatarPath, id, photo }: Group): boolean {
    if (!photo || !avatarPath?.endsWith(`/${fileName(id, photo)}`)) return false;
    this.app.storage.avatarKeys.set(fileName(id, photo), photo.key);
    return true;
  }
}

/** The hash also tells apart ids that differ in their capitals only, which some disks don't. */
function fileName(groupId: string, { blobId }: GroupPhoto): string {
  return `${prefix}${shaHex(`${groupId}|${blobId}`).slice(0, 32)}.jpg.enc`;
}
