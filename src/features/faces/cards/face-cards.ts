import * as v from "valibot";
import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { SerialByName } from "#core/serial.ts";
import { isPassing } from "#features/media/receiving/fetch-blob.ts";
import type { Retriable } from "#features/media/transfers.ts";
import { upTo } from "#features/messaging/kinds/wire-fields.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { decodeMmRef, selfIdentity } from "#records/media/mm-ref.ts";
import type { Json, Message } from "#records/message.ts";
import type { KeptAvatar } from "#records/peer.ts";
import { resolveMedia } from "#storage/moved-paths.ts";
import { decodeFaceSet, type FaceStyle } from "../rig/face-card.ts";

/** No face set is larger. */
const mostBytes = 524_288;
const sealing = 1024;
const contentType = "image/jpeg";

/** What travels under "face". */
const faceRecord = v.union([
  v.object({ remove: v.literal(true) }),
  v.object({
    blobId: v.pipe(upTo(512), v.nonEmpty()),
    key: upTo(64),
    size: v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(mostBytes)),
  }),
]);

/**
 * The sealed face sets: the user's own, and those of people who have reacted with theirs. The user's goes only to those who
 * have seen such a reaction.
 */
export class FaceCards extends Family implements Retriable {
  #selfFaceCard: string | undefined;
  #style: FaceStyle = "toon";
  #audience = new Set<string>();
  /** Who has the present one of the user. */
  readonly #sentTo = new Set<string>();
  /** Who was asked for theirs, and hasn't sent it yet. */
  readonly #asked = new Set<string>();
  readonly #answered = new OncePer(this.app.clock, minute);
  /** By account. Only the last record of each person counts. */
  readonly #latest = new Map<string, unknown>();
  /** By account. Records whose face couldn't be fetched for now, until the next retry. */
  readonly #resting = new Map<string, unknown>();
  readonly #turns = new SerialByName();

  override async load(): Promise<void> {
    const { secureStore, storage } = this.app;
    const path = await secureStore.selfFaceCard.read();
    const here = path && resolveMedia(path, storage);
    if (await storage.hasSealed(here)) this.#selfFaceCard = here;
    this.#style = (await secureStore.faceStyle.read()) === "photo" ? "photo" : "toon";
    this.#audience = await secureStore.faceAudience.read();
  }

  override storeOpened(): Promise<void> {
    return this.retryWaiting();
  }

  override async chatDeleted({ contact: { accountId } }: Conversation): Promise<void> {
    if (!accountId) return;
    this.#latest.delete(accountId);
    this.#resting.delete(accountId);
    this.#sentTo.delete(accountId);
    this.#asked.delete(accountId);
    if (this.#audience.delete(accountId)) await this.#saveAudience();
    await this.#turns.run(accountId, () => this.#replace(accountId, undefined));
  }

  get hasWaiting(): boolean {
    return this.#resting.size > 0;
  }

  async retryWaiting(): Promise<void> {
    if (!this.app.storeBoot.isOpen) return;
    for (const [from, record] of this.#resting) this.handleIncomingFaceCard(from, record);
  }

  /** Where the user's own face set lies. */
  get selfFaceCard(): string | undefined {
    return this.#selfFaceCard;
  }

  /** How a new face set is drawn. */
  get faceStyle(): FaceStyle {
    return this.#style;
  }

  /** Where the face set of this person lies; without an account, the user's own. */
  pathOf(account: string | undefined): string | undefined {
    return account === undefined ? this.#selfFaceCard : this.app.rows.peerFaceCards.get(account)?.path;
  }

  /** Fails when it can't be kept, and then the old one stays. */
  async setMyFaceCard(faceSet: Uint8Array): Promise<void> {
    const { avatars, log, secureStore } = this.app;
    const old = this.#selfFaceCard;
    const kept = await avatars.files.sealProfileImage("self_face", faceSet);
    try {
      await avatars.files.keepKey(kept);
      await secureStore.selfFaceCard.save(kept.path);
    } catch (error) {
      await avatars.files.deleteAvatarFile(kept.path);
      throw error;
    }
    this.#selfFaceCard = kept.path;
    this.#sentTo.clear();
    log("mm", "face_set", { bytes: faceSet.length });
    this.app.changed();
    await this.#forget(old);
  }

  /** The user is about to show this person a reaction with their own face. */
  maybeSendFaceCard(account: string): void {
    if (!this.app.gate.admits(account)) return;
    if (!this.#audience.has(account)) {
      this.#audience.add(account);
      this.app.aside("face_audience_fail", this.#saveAudience());
    }
    if (this.#selfFaceCard && !this.#sentTo.has(account))
      this.app.aside("mm_face_send_fail", this.#sendFaceCardTo(account));
  }

  /** Whoever asks again too soon gets it with the next such reaction. */
  answerFaceRequest(account: string): void {
    this.#sentTo.delete(account);
    if (this.#audience.has(account) && this.app.gate.admits(account) && this.#answered.take(account))
      this.app.aside("mm_face_send_fail", this.#sendFaceCardTo(account));
  }

  /** Asks for the face that a reaction needs. A stranger is asked once the user has let them in. */
  noteReaction(account: string): void {
    if (!this.pathOf(account)) this.#ask(account);
  }

  /** The user has let this person in. */
  catchUp(account: string): void {
    const messages = this.app.conversations.byAccount(account)?.messages ?? [];
    if (messages.some(hasOwnFace)) this.noteReaction(account);
  }

  /** Applies what somebody has sent of their face. It is fetched beside the letters. */
  handleIncomingFaceCard(from: string, record: unknown): void {
    const { conversations, relayAccountId } = this.app;
    const read = v.safeParse(faceRecord, record);
    if (!read.success || from === relayAccountId || !conversations.byAccount(from)) return;
    const { output } = read;
    this.#latest.set(from, output);
    this.#resting.delete(from);
    const apply = async () => {
      if (this.#latest.get(from) !== output) return;
      if ("remove" in output) {
        await this.#replace(from, undefined);
        this.app.log("mm", "peer_face_removed", { from: shortId(from) });
      } else await this.#fetch(from, output);
      if (this.#latest.get(from) === output) this.#latest.delete(from);
    };
    this.app.aside("mm_face_fail", this.#turns.run(from, apply));
  }

  async #fetch(from: string, record: { blobId: string; key: string }): Promise<void> {
    const { avatars, ended, gate, log, media, program, relay } = this.app;
    try {
      const { ciphertext } = await relay.downloadBlob(record.blobId, ended, mostBytes + sealing);
      const faceSet = await program.platform.seals.open(ciphertext, record.key, { spent: true });
      if (faceSet.length > mostBytes || !decodeFaceSet(faceSet)) throw new Error("not a face set");
      const kept = await avatars.files.sealProfileImage(`face_${from}`, faceSet);
      // The chat may have gone meanwhile, or another record come.
      if (this.#latest.get(from) !== record) return await avatars.files.deleteAvatarFile(kept.path);
      await this.#replace(from, kept);
      this.#asked.delete(from);
      log("mm", "peer_face_set", { from: shortId(from) });
      if (gate.admits(from)) void media.held.sayHeld(record.blobId);
    } catch (error) {
      if (ended.aborted) return;
      logError(log, "mm_face_download_fail", error);
      // Asked now, so that it holds also for a start that comes before the next retry.
      this.#ask(from);
      if (!isPassing(error)) return;
      if (this.#latest.get(from) === record) this.#resting.set(from, record);
      media.transfers.scheduleTransferRetry();
    }
  }

  #ask(account: string): void {
    const { controls, gate } = this.app;
    if (this.#asked.has(account) || !gate.admits(account)) return;
    this.#asked.add(account);
    const asking = controls.queueAll([{ to: account, ctl: { op: "face_req" } }]);
    this.app.aside("face_req_fail", asking);
  }

  async #sendFaceCardTo(account: string): Promise<void> {
    const { connection, log, outgoing } = this.app;
    const path = this.#selfFaceCard;
    if (!connection.channelJoined) return;
    const to = shortId(account);
    try {
      const face = await this.#recordOf(path);
      const isWanted = () => this.#selfFaceCard === path;
      if (!face || !(await outgoing.sealFanOut(account, { face }, { wake: "none", isWanted }))) return;
      if (isWanted()) this.#sentTo.add(account);
      log("mm", "face_sent", { to });
    } catch (error) {
      logError(log, "mm_face_send_fail", error, { to });
    }
  }

  /** Nothing when the file can't be read. */
  async #recordOf(path: string | undefined): Promise<Json | undefined> {
    const { program, relay, storage } = this.app;
    if (!path) return { remove: true };
    const faceSet = await storage.readSealed(path, storage.avatarKeyFor(path));
    if (!faceSet) return undefined;
    const { blob, keyB64: key } = await program.platform.seals.seal(faceSet);
    return {
      blobId: await relay.uploadBlob(contentType, blob, { holders: 1 }),
      key,
      contentType,
      size: faceSet.length,
    };
  }

  /** Within the person's turn. The old file goes once no row on the disk names it. */
  async #replace(account: string, card: KeptAvatar | undefined): Promise<void> {
    const { rows } = this.app;
    const old = this.pathOf(account);
    if (!old && !card) return;
    rows.peerFaceCards.set(account, card);
    this.app.changed();
    await rows.saved();
    await this.#forget(old);
  }

  async #forget(path: string | undefined): Promise<void> {
    if (!path) return;
    this.app.faces.identities.drop(path);
    await this.app.aside("face_delete_fail", this.app.avatars.files.deleteAvatarFile(path));
  }

  #saveAudience(): Promise<void> {
    return this.app.secureStore.faceAudience.keep(new Set([...this.#audience].sort()));
  }
}

/** Whether it is a reaction of somebody else with their own face. */
function hasOwnFace({ mediaKind, mine, text }: Message): boolean {
  return !mine && mediaKind === "expression" && decodeMmRef(text)?.identity === selfIdentity;
}
