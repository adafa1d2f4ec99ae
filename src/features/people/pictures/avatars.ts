import { Door } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { KeptAvatar } from "#records/peer.ts";
import { resolveMedia } from "#storage/moved-paths.ts";
import { AvatarFiles, isSealed } from "./avatar-files.ts";
import { OwnPicture } from "./own-picture.ts";
import { PeerAvatars } from "./peer-avatars.ts";

/** Profile pictures: the user's own, those of other people, and who has looked at whose. */
export class Avatars extends Door {
  readonly files = new AvatarFiles(this.app);
  readonly peers = new PeerAvatars(this.app);
  readonly own = new OwnPicture(this.app);
  /** When people last looked at the user's picture, by their accounts. */
  readonly pfpViews = this.app.rows.pfpViews.all;
  #myAvatarPath: string | undefined;
  readonly #changes = new Serial();
  /** The paths of the pictures whose owners were told in this run that the user has looked. */
  readonly #viewReported = new Set<string>();

  override async load(): Promise<void> {
    const { secureStore, storage } = this.app;
    const path = await secureStore.selfAvatar.read();
    // The data folder may have been moved since.
    const found = path && [resolveMedia(path, storage), path];
    for (const place of found || []) if (await storage.hasSealed(place)) this.#myAvatarPath ??= place;
  }

  override storeOpened(): void {
    if (!this.app.quiet.decoyActive) this.app.aside("avatar_migrate_fail", this.#migratePlaintextAvatars());
  }

  override chatDeleted({ contact: { accountId } }: Conversation): void {
    if (accountId) this.app.rows.pfpViews.delete(accountId);
  }

  get myAvatarPath(): string | undefined {
    return this.#myAvatarPath;
  }

  get hasAvatar(): boolean {
    return this.#myAvatarPath !== undefined;
  }

  peerAvatarPathFor(account: string | undefined): string | undefined {
    return (account && this.app.rows.peerAvatars.get(account)?.path) || undefined;
  }

  /** The picture of a person, the user's own too, or of whom a chat is with. */
  pathOf(who: Conversation | string | undefined): string | undefined {
    if (typeof who === "object") return who.group ? who.group.avatarPath : this.pathOf(who.contact.accountId);
    return who && who === this.app.relayAccountId ? this.#myAvatarPath : this.peerAvatarPathFor(who);
  }

  /** Fails when the picture can't be kept, and then the old one stays. */
  async setMyAvatar(bytes: Uint8Array): Promise<void> {
    const { files } = this;
    await this.#changes.run(async () => {
      const picture = await files.sealProfileImage("self_avatar", bytes);
      try {
        // With its key, the next start can go on after a kill.
        await files.keepKey(picture);
        await this.own.decided(picture.path, () => this.#replaceMine(picture));
      } catch (error) {
        // Where it is entered all the same, as when the lock has cut this off, the next unlock or start goes on with it.
        if (!this.own.isDecided(picture.path)) await files.deleteAvatarFile(picture.path);
        throw error;
      }
    });
    this.app.log("profile", "avatar_set", { bytes: bytes.length });
  }

  /** Takes over what another device of the user has chosen, which also tells people. Not once the user has decided otherwise. */
  followMine(picture: KeptAvatar | undefined, isWanted: () => boolean): Promise<void> {
    return this.#changes.run(async () => {
      const old = this.#myAvatarPath;
      if (!isWanted()) return this.files.deleteAvatarFile(picture?.path);
      await this.app.profile.follow(() => this.#keepMine(picture));
      if (old !== picture?.path) await this.app.aside("avatar_delete_fail", this.files.deleteAvatarFile(old));
    });
  }

  /** Takes a picture from a backup, unless there is one, or the user has decided since. Gives whether it was taken. */
  restoreMine(picture: KeptAvatar): Promise<boolean> {
    return this.#changes.run(async () => {
      if (this.hasAvatar || this.own.hasWaiting || this.app.book.last("picture", "")?.value === null)
        return false;
      await this.#keepMine(picture);
      this.app.profile.profileChanged();
      return true;
    });
  }

  async removeMyAvatar(): Promise<void> {
    await this.#changes.run(() => this.own.decided(undefined, () => this.#replaceMine(undefined)));
    this.app.log("profile", "avatar_removed");
  }

  /** Tells a person that the user has looked at their picture, once for each picture. */
  notifyAvatarViewed(conversation: Conversation): void {
    const { controls, log, settings } = this.app;
    const { accountId } = conversation.contact;
    const path = this.peerAvatarPathFor(accountId);
    if (!path || !settings.connectedMode || this.#viewReported.has(path)) return;
    this.#viewReported.add(path);
    const telling = controls.sendControl(conversation, { op: "pfp_view" }, { late: noLimit });
    this.app.aside("pfp_view_fail", telling);
    log("profile", "pfp_view_sent", { to: shortId(accountId) });
  }

  async notePictureView(account: string): Promise<void> {
    const { clock, log, rows } = this.app;
    rows.pfpViews.set(account, clock.now());
    log("profile", "pfp_viewed_by", { from: shortId(account) });
    this.app.changed();
    await rows.saved();
  }

  async #replaceMine(picture: KeptAvatar | undefined): Promise<void> {
    const old = this.#myAvatarPath;
    await this.#keepMine(picture);
    this.app.profile.profileChanged();
    await this.app.aside("avatar_delete_fail", this.files.deleteAvatarFile(old));
  }

  async #keepMine(picture: KeptAvatar | undefined): Promise<void> {
    if (picture) await this.files.keepKey(picture);
    await this.app.secureStore.selfAvatar.save(picture?.path);
    this.#myAvatarPath = picture?.path;
    this.app.changed();
  }

  async #migratePlaintextAvatars(): Promise<void> {
    await this.#changes.run(async () => {
      const mine = this.#myAvatarPath;
      if (mine && !isSealed(mine)) await this.files.sealPlain(mine, (sealed) => this.#keepMine(sealed));
    });
    await this.peers.sealPlainPictures();
  }
}
