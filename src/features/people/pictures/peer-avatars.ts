import * as v from "valibot";
import { Family } from "#core/family.ts";
import { SerialByName } from "#core/serial.ts";
import { fetchAvatar, isPassing } from "#features/media/receiving/fetch-blob.ts";
import type { Retriable } from "#features/media/transfers.ts";
import { upTo } from "#features/messaging/kinds/wire-fields.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { AwaitedAvatar, KeptAvatar } from "#records/peer.ts";
import { isSealed } from "./avatar-files.ts";

/** What travels under "profile". */
const pictureRecord = v.union([
  v.object({ remove: v.literal(true) }),
  v.object({ blobId: v.pipe(upTo(512), v.nonEmpty()), key: upTo(64) }),
]);

const fetchesAtOnce = 4;
/** Anybody can send a record, so only this many are kept of people without a chat. */
const mostStrangers = 200;
/** In place of a picture: what this person has told went with a deleted chat, and they don't know. */
const dropped: KeptAvatar = { path: "" };

/**
 * The pictures that people send of themselves. Only the last record of each counts. It is kept until its picture is here,
 * so a slow download can't bring back what was withdrawn, and one that a restart cuts off is made again.
 */
export class PeerAvatars extends Family implements Retriable {
  /** By account. Whatever changes somebody's picture takes a turn. */
  readonly #turns = new SerialByName();
  /** By account. */
  readonly #fetching = new Map<string, AbortController>();
  /** Records that couldn't be fetched for now, until the next retry. */
  readonly #resting = new Set<AwaitedAvatar>();
  /** Who was asked in this run to send theirs again. */
  readonly #asked = new Set<string>();

  override storeOpened(): Promise<void> {
    return this.retryWaiting();
  }

  override joined(): Promise<void> {
    return this.retryWaiting();
  }

  override storeClosed(): void {
    for (const fetching of this.#fetching.values()) fetching.abort();
  }

  override async chatDeleted({ contact: { accountId } }: Conversation): Promise<void> {
    if (!accountId) return;
    this.#await(accountId, undefined);
    await this.#turns.run(accountId, () => this.#replace(accountId, dropped));
  }

  /** Takes somebody's picture along to their new account, until they send it again. */
  override metAgain(from: string, to: string): Promise<void> {
    const { peerAvatars } = this.app.rows;
    return this.#turns.run(to, () => {
      const picture = peerAvatars.get(from);
      if (!picture?.path || peerAvatars.has(to)) return;
      peerAvatars.delete(from);
      peerAvatars.set(to, picture);
    });
  }

  get hasWaiting(): boolean {
    return this.#resting.size > 0;
  }

  async retryWaiting(): Promise<void> {
    this.#resting.clear();
    this.#fetchAwaited();
  }

  /** Done once the record is on the disk; its picture is fetched after that. */
  async handleIncomingProfile(from: string, record: unknown): Promise<void> {
    const { avatars, log, relayAccountId, rows } = this.app;
    const read = v.safeParse(pictureRecord, record);
    if (!read.success || from === relayAccountId) return;
    const awaited = "remove" in read.output ? undefined : read.output;
    this.#await(from, awaited);
    if (awaited) this.#limitStrangers();
    await this.#turns.run(from, async () => {
      const hadOne = avatars.peerAvatarPathFor(from) !== undefined;
      if (awaited && hadOne) return rows.saved();
      await this.#replace(from, undefined);
      if (hadOne) log("profile", "peer_avatar_removed", { from: shortId(from) });
    });
    if (awaited) this.#fetchAwaited();
  }

  /** A chat with this person has begun, or their request was accepted: their picture may be due now. */
  catchUp(account: string): void {
    const { awaitedAvatars, peerAvatars } = this.app.rows;
    if (awaitedAvatars.has(account)) this.#fetchAwaited();
    else if (peerAvatars.get(account)?.path === dropped.path) this.#askAgain(account);
  }

  /** Takes somebody's picture from a backup, unless there is one, or a newer one on its way. Gives whether it was taken. */
  restore(account: string, picture: KeptAvatar): Promise<boolean> {
    const { avatars, rows } = this.app;
    return this.#turns.run(account, async () => {
      if (avatars.peerAvatarPathFor(account) || rows.awaitedAvatars.has(account)) return false;
      await this.#keep(account, picture);
      return true;
    });
  }

  /** For the pictures that earlier versions kept in the clear. */
  async sealPlainPictures(): Promise<void> {
    const { avatars, rows } = this.app;
    const plain = [...rows.peerAvatars.all].filter(([, { path }]) => path && !isSealed(path));
    for (const [account, { path }] of plain) {
      const seal = async () => {
        if (avatars.peerAvatarPathFor(account) !== path) return;
        await avatars.files.sealPlain(path, (sealed) => this.#keep(account, sealed));
      };
      await this.app.aside("avatar_migrate_fail", this.#turns.run(account, seal));
    }
  }

  #await(account: string, record: AwaitedAvatar | undefined): void {
    if (this.app.rows.awaitedAvatars.set(account, record)) this.#fetching.get(account)?.abort();
  }

  #limitStrangers(): void {
    const { conversations, rows } = this.app;
    if (rows.awaitedAvatars.all.size <= mostStrangers) return;
    const strangers = [...rows.awaitedAvatars.all.keys()].filter((one) => !conversations.byAccount(one));
    for (const oldest of strangers.slice(0, -mostStrangers)) rows.awaitedAvatars.delete(oldest);
  }

  #fetchAwaited(): void {
    const { connection, conversations, ended, rows, storeBoot } = this.app;
    if (ended.aborted || !connection.channelJoined || !storeBoot.isOpen) return;
    for (const [account, record] of rows.awaitedAvatars.all) {
      if (this.#fetching.size >= fetchesAtOnce) return;
      if (this.#fetching.has(account) || this.#resting.has(record) || !conversations.byAccount(account))
        continue;
      const fetching = new AbortController();
      this.#fetching.set(account, fetching);
      const fetched = this.#fetch(account, record, fetching.signal).finally(() => {
        this.#fetching.delete(account);
        this.#fetchAwaited();
      });
      this.app.aside("avatar_download_fail", fetched);
    }
  }

  /** `calledOff` fires when the record no longer counts, and at the lock. */
  async #fetch(account: string, record: AwaitedAvatar, calledOff: AbortSignal): Promise<void> {
    const { avatars, ended, gate, log, media, rows } = this.app;
    try {
      const { picture } = await fetchAvatar(this.app, record, calledOff);
      await this.#turns.run(account, async () => {
        const kept = await avatars.files.sealProfileImage(`avatar_${account}`, picture);
        if (calledOff.aborted) return avatars.files.deleteAvatarFile(kept.path);
        rows.awaitedAvatars.delete(account);
        await this.#replace(account, kept);
        log("profile", "peer_avatar_set", { from: shortId(account) });
        // The blob's end would tell a stranger that the user is there.
        if (gate.admits(account)) void media.held.sayHeld(record.blobId);
      });
    } catch (error) {
      if (calledOff.aborted || ended.aborted) return;
      logError(log, "avatar_download_fail", error);
      this.#resting.add(record);
      if (isPassing(error)) return media.transfers.scheduleTransferRetry();
      rows.awaitedAvatars.delete(account);
      this.#askAgain(account);
    }
  }

  #askAgain(account: string): void {
    const { controls, gate } = this.app;
    if (this.#asked.has(account) || !gate.admits(account)) return;
    this.#asked.add(account);
    const asking = controls.queueAll([{ to: account, ctl: { op: "profile_req" } }]);
    this.app.aside("profile_req_fail", asking);
  }

  /** Within the account's turn. The old file goes once no row on the disk names it. */
  async #replace(account: string, picture: KeptAvatar | undefined): Promise<void> {
    const { avatars } = this.app;
    const old = avatars.peerAvatarPathFor(account);
    await this.#keep(account, picture);
    await avatars.files.deleteAvatarFile(old);
  }

  #keep(account: string, picture: KeptAvatar | undefined): Promise<void> {
    const { rows } = this.app;
    if (rows.peerAvatars.set(account, picture)) this.app.changed();
    return rows.saved();
  }
}
