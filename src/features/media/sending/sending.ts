import { Family } from "#core/family.ts";
import type { Perms } from "#features/messaging/sending/outgoing.ts";
import type { Attendant, CheckedItem } from "#features/safety/send-check.ts";
import type { Conversation } from "#records/conversation.ts";
import { audioContentType, audioNoteName, isAudioNote } from "#records/media/audio-note.ts";
import type { Message } from "#records/message.ts";
import type { Origin } from "#storage/history/messages/proofs.ts";
import { isStillImageFile } from "../composing/file-types.ts";
import { extOf } from "../files/file-names.ts";
import { type Draft, labelOf, OwnItems, type PlainFile } from "./own-items.ts";
import { unmarked, unmarkFilm, unmarkPhoto } from "./unmarked.ts";

/** The message that an item answers. */
export interface ReplyRef {
  readonly text: string;
  readonly wire?: string | undefined;
}

export interface ItemOptions extends Attendant {
  caption?: string | undefined;
  fwdHops?: number | undefined;
  /** The note of origin that a forwarded item came with. */
  origin?: Origin | undefined;
  reply?: ReplyRef | undefined;
  perms?: Perms | undefined;
  /** The caller has put it through the safety check already. */
  safetyChecked?: boolean | undefined;
}

/** For photos and videos. */
export interface PictureOptions extends ItemOptions {
  /** Seconds; the chat's own timer when it isn't given. */
  msgTtlSec?: number | undefined;
  viewOnce?: boolean | undefined;
  inBatch?: InBatch | undefined;
}

/** What an item has from those that were chosen together with it. */
export interface InBatch {
  readonly id: string;
  readonly perms: number;
  readonly album?: Pick<Message, "albumId" | "albumIdx" | "albumN"> | undefined;
  /** The user has taken back those that came before it. */
  readonly isOver: () => Promise<boolean>;
}

export interface VoiceOptions extends Omit<ItemOptions, "caption"> {
  contentType?: string | undefined;
  name?: string | undefined;
}

/**
 * Sends photos, videos, voice notes and files. Each operation settles with the message once that is on the disk: from then
 * on it arrives, or shows as not sent. It gives nothing for an item that was refused, and `takeSendNotice` may tell why; it
 * fails when the item can't be kept. A plain file that is given by its path is deleted in every case.
 */
export class MediaSending extends Family {
  readonly items = new OwnItems(this.app);
  #sendNotice: string | undefined;

  override storeOpened(): Promise<void> {
    return this.items.dropUnsealed();
  }

  /** Why something was last not sent, until a screen takes it. */
  get sendNotice(): string | undefined {
    return this.#sendNotice;
  }

  takeSendNotice(): string | undefined {
    const notice = this.#sendNotice;
    this.#sendNotice = undefined;
    return notice;
  }

  /** Shows why something wasn't sent. The notice may name a file, so it waits while the lock is closed. */
  showSendNotice(): void {
    const { snacks, storeBoot } = this.app;
    const notice = storeBoot.isOpen && this.takeSendNotice();
    if (notice) snacks.showVelmuraSnack(notice, { kind: "error" });
  }

  notify(notice: string, { onNotice }: Attendant = {}): void {
    if (onNotice) onNotice(notice);
    else this.#sendNotice = notice;
    this.app.changed();
  }

  /** Whether something can be sent to this chat: not to somebody who is blocked, nor to a group in which the user can't write. */
  isOpenTo(conversation: Conversation): boolean {
    const { blocks, outgoing } = this.app;
    return !blocks.isBlocked(conversation.contact.accountId) && !outgoing.refusesIn(conversation);
  }

  /** Whether an item may go in one request. If not, it leaves a notice in which `label` names the item. */
  guardMediaSize(size: number, label: string, attendant?: Attendant): boolean {
    const { limits } = this.app.media;
    if (size <= limits.mediaMaxBytes) return true;
    this.app.log("error", "media_too_big", { bytes: size });
    this.notify(limits.refusalOf(size, label), attendant);
    return false;
  }

  sendImage(
    conversation: Conversation,
    bytes: Uint8Array,
    contentType: string,
    name: string,
    options?: PictureOptions & { kind?: "image" | "sticker" },
  ): Promise<Message | undefined> {
    const { handovers } = this.app.media;
    return handovers.during(() => this.#sendImage(conversation, bytes, contentType, name, options));
  }

  async #sendImage(
    conversation: Conversation,
    bytes: Uint8Array,
    contentType: string,
    name: string,
    { kind = "image", ...options }: PictureOptions & { kind?: "image" | "sticker" } = {},
  ): Promise<Message | undefined> {
    if (!this.#mayGo(conversation, bytes.length, "This photo", options)) return undefined;
    const draft = this.#draft(kind, contentType, name, options);
    const photo = { readBytes: async () => bytes };
    if (kind === "image" && !(await this.#passesCheck(conversation, photo, draft, options))) return undefined;
    // The note of who first sent a forwarded picture is bound to its bytes.
    if (kind === "sticker" || options.fwdHops) return this.items.keep(conversation, draft, bytes);
    const plain = await unmarked(this.app.program.platform, bytes).catch((error) => {
      this.#giveBack(draft.fields);
      throw error;
    });
    return this.items.keep(conversation, draft, plain);
  }

  sendSticker(
    conversation: Conversation,
    bytes: Uint8Array,
    name: string,
    reply?: ReplyRef,
  ): Promise<Message | undefined> {
    return this.sendImage(conversation, bytes, "image/webp", name, { kind: "sticker", reply });
  }

  sendVideo(
    conversation: Conversation,
    path: string,
    { contentType, ...options }: PictureOptions & { contentType?: string | undefined } = {},
  ): Promise<Message | undefined> {
    return this.#thenDelete(path, async (size) => {
      if (!this.#mayGo(conversation, size, "This video", options)) return undefined;
      const draft = this.#draft("video", contentType || "video/mp4", "video.mp4", options);
      if (!(await this.#passesCheck(conversation, { path, contentType }, draft, options))) return undefined;
      await this.#unmark(path, unmarkFilm, options);
      return this.items.keep(conversation, { ...draft, extension: ".mp4" }, { path, size });
    });
  }

  /** Like a forwarded picture, a forwarded film keeps its bytes. */
  async #unmark(path: string, unmark: typeof unmarkFilm, { fwdHops, perms }: ItemOptions): Promise<void> {
    if (fwdHops) return;
    await unmark(this.app.program.platform, path).catch((error) => {
      this.#giveBack({ perms });
      throw error;
    });
  }

  sendVoice(conversation: Conversation, path: string, options?: VoiceOptions): Promise<Message | undefined> {
    return this.#thenDelete(path, async (size) =>
      this.#keepVoice(conversation, { path, size }, size, options),
    );
  }

  sendVoiceBytes(
    conversation: Conversation,
    bytes: Uint8Array,
    options?: VoiceOptions,
  ): Promise<Message | undefined> {
    return this.#keepVoice(conversation, bytes, bytes.length, options);
  }

  /**
   * Takes the file's bytes, or the path of a plain copy. Audio goes as a voice note, and its caption after it as a text. Any
   * other file stays, whatever the chat's timer.
   */
  async sendFile(
    conversation: Conversation,
    content: Uint8Array | string,
    contentType: string,
    name: string,
    options: ItemOptions = {},
  ): Promise<Message | undefined> {
    if (typeof content !== "string")
      return this.#sendFile(conversation, content, content.length, content, contentType, name, options);
    return this.#thenDelete(content, async (size) => {
      const file = await this.app.program.platform.files.open(content, "read");
      const head = await file.read(0, Math.min(size, 512)).finally(() => file.close());
      return this.#sendFile(conversation, { path: content, size }, size, head, contentType, name, options);
    });
  }

  async #sendFile(
    conversation: Conversation,
    plain: Uint8Array | PlainFile,
    size: number,
    head: Uint8Array,
    contentType: string,
    name: string,
    options: ItemOptions,
  ): Promise<Message | undefined> {
    if (!this.#mayGo(conversation, size, labelOf(name), options)) return undefined;
    if (isAudioNote(contentType, name, head))
      return this.#sendAudio(conversation, plain, size, contentType, name, options);
    return this.items.keep(conversation, this.#fileDraft(contentType, name, options), plain);
  }

  /** For a video or a file that is too large for one request. It lies in its chat at once, and settles when it is sealed. */
  sendLargeItem(
    conversation: Conversation,
    path: string,
    contentType: string,
    name: string,
    isVideo: boolean,
    options: ItemOptions = {},
  ): Promise<Message | undefined> {
    const { log, media } = this.app;
    return this.#thenDelete(path, async (size) => {
      if (size === 0 || !this.isOpenTo(conversation)) return void this.#giveBack(options);
      if (size > media.limits.largeMediaMaxBytes) {
        log("error", "media_too_big", { bytes: size, v: 2 });
        return void this.notify(media.limits.refusalOf(size, labelOf(name)), options);
      }
      const draft = isVideo
        ? { ...this.#draft("video", contentType, name, options), timer: "none" as const }
        : this.#fileDraft(contentType, name, options);
      if (isVideo && !(await this.#passesCheck(conversation, { path, contentType }, draft, options)))
        return undefined;
      if (isVideo) await this.#unmark(path, unmarkFilm, options);
      else if (isStillImageFile(name)) await this.#unmark(path, unmarkPhoto, options);
      const left = await this.app.program.platform.files.stat(path);
      return this.items.keepLarge(conversation, draft, { path, size: left?.size ?? size }, options);
    });
  }

  async #keepVoice(
    conversation: Conversation,
    plain: Uint8Array | PlainFile,
    size: number,
    { contentType, name = "voice.m4a", ...options }: VoiceOptions = {},
  ): Promise<Message | undefined> {
    if (!this.#mayGo(conversation, size, "This voice note", options)) return undefined;
    const draft = this.#draft("voice", contentType || "audio/mp4", name, options);
    return this.items.keep(conversation, { ...draft, extension: extOf(name) }, plain);
  }

  async #sendAudio(
    conversation: Conversation,
    plain: Uint8Array | PlainFile,
    size: number,
    type: string,
    fileName: string,
    { caption = "", ...options }: ItemOptions,
  ): Promise<Message | undefined> {
    const { conversations, log, outgoing } = this.app;
    const contentType = audioContentType(fileName, type);
    const name = audioNoteName(fileName, type);
    log("media", "audio_as_voice", { ext: extOf(name) });
    const message = await this.#keepVoice(conversation, plain, size, { ...options, contentType, name });
    const chat = message && conversations.byId(conversation.contact.id);
    if (chat) await outgoing.sendMessage(chat, caption, { perms: message.perms });
    return message;
  }

  #mayGo(conversation: Conversation, size: number, label: string, options: ItemOptions = {}): boolean {
    if (this.isOpenTo(conversation) && this.guardMediaSize(size, label, options)) return true;
    this.#giveBack(options);
    return false;
  }

  /** What was taken for an item that doesn't go is armed again. */
  #giveBack({ perms }: ItemOptions): void {
    if (typeof perms === "number") this.app.outgoing.giveBackSendPerms(perms);
  }

  /** The check takes a while, and the user may be asked: the chat may have closed to them meanwhile. */
  async #passesCheck(
    conversation: Conversation,
    item: CheckedItem,
    { fields }: Draft,
    { safetyChecked, ...attendant }: ItemOptions,
  ): Promise<boolean> {
    const passed =
      safetyChecked || (await this.app.safety.sendCheck.mediaMayGo(conversation, [item], attendant));
    if (passed && this.isOpenTo(conversation)) return true;
    this.app.outgoing.giveBackSendPerms(fields.perms);
    return false;
  }

  #draft(
    mediaKind: Message["mediaKind"],
    contentType: string,
    mediaName: string,
    {
      caption = "",
      fwdHops = 0,
      inBatch,
      msgTtlSec: timer,
      origin,
      perms: given = inBatch?.perms,
      reply,
      viewOnce = false,
    }: PictureOptions,
  ): Draft {
    const perms = this.app.outgoing.permsOf(given);
    const fields = {
      mediaKind,
      mediaName,
      perms,
      viewOnce,
      ...inBatch?.album,
      text: caption.trim(),
      contentType: contentType || undefined,
      forwardHops: fwdHops,
      replyToText: reply?.text,
      replyToWire: reply?.wire,
    };
    return { fields, timer, extension: "", batch: inBatch?.id, isOver: inBatch?.isOver, origin };
  }

  #fileDraft(
    contentType: string,
    name: string,
    { caption, fwdHops, origin, perms, reply }: ItemOptions,
  ): Draft {
    const draft = this.#draft("file", contentType, name, { caption, fwdHops, origin, perms, reply });
    return { ...draft, extension: extOf(name), timer: "none" };
  }

  /** Nothing private may stay in the clear, also when it is refused. */
  async #thenDelete(
    path: string,
    send: (size: number) => Promise<Message | undefined>,
  ): Promise<Message | undefined> {
    try {
      const file = await this.app.program.platform.files.stat(path);
      return file && (await send(file.size));
    } finally {
      await this.app.storage.disposeTmp(path);
    }
  }
}
