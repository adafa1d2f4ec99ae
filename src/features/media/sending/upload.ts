import type { AppState } from "#core/hall.ts";
import { mediaHolder } from "#crypto/media/media-holder.ts";
import { decodeMediaKey, isMediaV2 } from "#crypto/media/media-key.ts";
import type { SealedFile } from "#net/api/blob-calls.ts";
import { RelayTooLarge } from "#net/api/relay-errors.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { isMember } from "#records/group.ts";
import type { BegunUpload } from "#records/media/begun-upload.ts";
import { isAlbumItem, type Json, type Message } from "#records/message.ts";
import type { MediaPlace } from "#storage/history/messages/message-changes.ts";
import { extOf, folderOf } from "../files/file-names.ts";
import { wirePosterFrom } from "./wire-poster.ts";

/** One try at taking a message's sealed file to the relay. Steps that an earlier try has done are skipped. */
export class Upload {
  constructor(
    private readonly app: AppState,
    private readonly conversation: Conversation,
    private readonly message: Message,
    private readonly signal: AbortSignal,
  ) {}

  /** Gives the keys of the message's body that aren't stored with it, unless they are `known`. */
  async run(known?: Json): Promise<Json> {
    const { app, message, signal } = this;
    signal.throwIfAborted();
    if (message.blobId && !(await app.relay.hasBlob(message.blobId, signal))) message.blobId = undefined;
    if (!message.blobId) await this.#toPartsIfTooLarge();
    if (known) {
      await this.#upload();
      return known;
    }
    const [, pst, pd] = await Promise.all([this.#upload(), this.#wirePoster(), this.#plainDigestOf()]);
    return { pst, pd };
  }

  get #file(): { path: string; key: string } {
    const { mediaKey: key = "", mediaPath: path = "" } = this.message;
    return { path, key };
  }

  async #upload(): Promise<void> {
    const { message } = this;
    if (!message.blobId) {
      // In memory first: on a full disk the next try must not upload it all again.
      message.blobId = await this.#uploadForAll();
      // Said once: under new words, this account would count as a second one, and the relay delete what its reader has yet to fetch.
      void this.app.media.held.sayHeld(message.blobId, true);
      this.#logDone();
    }
    const { blobId } = message;
    if (!(await this.#store({ path: this.#file.path, blobId })))
      throw new Error("the history doesn't have this message");
  }

  /** A video in parts needs none, since its reader can play it at once. */
  async #wirePoster(): Promise<string | undefined> {
    const { media, program } = this.app;
    if (isMediaV2(this.#file.key)) return undefined;
    await media.posters.ensureVideoPoster(this.message);
    const poster = await media.posters.posterOf(this.message);
    return poster && wirePosterFrom(program.platform.pictures, poster);
  }

  /** Uploads the file for all members, and once more when the group has grown meanwhile: the relay would delete it before the last one has it. */
  async #uploadForAll(): Promise<string> {
    const holders = this.#holders();
    const blobId = await this.#uploadSealedFile(holders);
    return holders && (this.#holders() ?? 0) > holders ? this.#uploadForAll() : blobId;
  }

  async #uploadSealedFile(holders: number | undefined): Promise<string> {
    const { log, media, relay } = this.app;
    const { signal } = this;
    const { path } = this.#file;
    const { contentType: type = "" } = this.message;
    // What is forwarded has the type that its first sender gave it, and the relay takes plain ones only.
    const contentType = /^[\x20-\x7e]{1,200}$/.test(type) ? type : "application/octet-stream";
    const length = await this.#sealedLength();
    const key = decodeMediaKey(this.#file.key);
    if (key) return this.#uploadParts({ path, key, contentType, holders }, length);
    if (length <= media.limits.oneRequestBytes)
      return relay.uploadBlob(contentType, { path, length }, { holders, signal });
    log("error", "upload_fail", { v: 1, err: "over_one_request" });
    throw new RelayTooLarge(media.limits.oneRequestBytes);
  }

  /** Goes on where an earlier try has ended, also that of an earlier start. */
  async #uploadParts(file: SealedFile, length: number): Promise<string> {
    const { media, outbox, relay, rows } = this.app;
    const { conversation, message, signal } = this;
    const { id: chat } = conversation.contact;
    const { wireId: wire = "" } = message;
    const begun: BegunUpload = { sent: 0, ...rows.begunUploads.get(chat)?.get(wire) };
    const { sent: before } = begun;
    media.transfers.setProgress(message, Math.min((before * (begun.at?.partSize ?? 0)) / length, 1));
    const onProgress = (fraction: number) => {
      // The chat may just have been deleted, and its rows with it.
      if (signal.aborted) return;
      media.transfers.setProgress(message, fraction);
      media.uploads.noteBegun(chat, wire, { ...begun });
      // However often it fails on the way, it gets there. One that the relay finds damaged each time doesn't.
      if (begun.sent > before) outbox.notSent.forget(wire);
    };
    const id = await relay.uploadBlobV2(file, onProgress, signal, begun);
    media.uploads.noteBegun(chat, wire, undefined);
    return id;
  }

  /** The relay may have lowered its limit since the file was sealed in one piece. */
  async #toPartsIfTooLarge(): Promise<void> {
    const { connection, log, media, program, storage } = this.app;
    const { mediaKind: kind, mediaName, mediaSize: bytes, wireId } = this.message;
    const { key, path } = this.#file;
    const canBeParts = (kind === "video" || kind === "file") && connection.protocol.has("chunked_media");
    if (!canBeParts || isMediaV2(key) || (await this.#sealedLength()) <= media.limits.oneRequestBytes) return;
    const extension = kind === "file" ? extOf(mediaName) : "";
    const parts = storage.sealedBlobPath(folderOf(this.message), `local_${wireId}_p${extension}.enc`);
    let isMoved = false;
    try {
      const mediaKey = await program.platform.jobs.resealFile({
        sealed: path,
        key,
        parts,
        signal: this.signal,
      });
      await media.posters.copyPoster(this.message, { ...this.message, mediaPath: parts, mediaKey });
      isMoved = await this.#store({ path: parts, mediaKey });
    } catch (error) {
      if (!this.signal.aborted) logError(log, "reseal_fail", error);
    }
    await storage.deleteSealed(isMoved ? path : parts);
    if (isMoved) log("media", "resealed_in_parts", { bytes, kind });
  }

  async #sealedLength(): Promise<number> {
    const file = await this.app.program.platform.files.stat(this.#file.path);
    if (!file) throw new Error("sealed item missing");
    return file.size;
  }

  /** How many accounts will fetch the file. The relay deletes it once they all have it. */
  #holders(): number | undefined {
    const { contacts, relayAccountId: own } = this.app;
    const { contact, group } = this.conversation;
    if (group) {
      const isIn = !group.ended && isMember(group, own);
      return isIn ? mediaHolder.holders(own, { others: group.members }) : undefined;
    }
    const peer = contact.accountId;
    return peer && !contacts.isOfficial(peer) ? mediaHolder.holders(own, { peer }) : undefined;
  }

  /** The note of who first sent something is bound to this. Without it the item goes all the same. */
  async #plainDigestOf(): Promise<string | undefined> {
    const { outgoing, program } = this.app;
    const { key, path } = this.#file;
    if (!outgoing.stamps.originTagsOn && this.message.forwardHops === 0) return undefined;
    return program.platform.jobs.digestFile({ path, key, signal: this.signal }).catch(() => undefined);
  }

  #store(place: MediaPlace): Promise<boolean> {
    return this.app.media.sending.items.storePlace(this.conversation.contact.id, this.message, place);
  }

  #logDone(): void {
    const { albumIdx, albumN, mediaKey, mediaKind: kind, mediaSize: bytes } = this.message;
    this.app.log("media", "upload_ok", {
      to: readersOf(this.conversation),
      bytes,
      kind,
      ...(isMediaV2(mediaKey) && { v: 2 }),
      ...(isAlbumItem(this.message) && { album: `${albumIdx}/${albumN}` }),
    });
  }
}

/** For the log. */
export function readersOf({ contact, group }: Conversation): string {
  return group ? "group" : shortId(contact.accountId);
}
