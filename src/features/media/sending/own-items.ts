import type { AppState } from "#core/hall.ts";
import { newMediaKey } from "#crypto/media/media.ts";
import { addresseeOf } from "#features/messaging/sending/outbox/outbox-kinds.ts";
import type { Attendant } from "#features/safety/send-check.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Message, newMessage } from "#records/message.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import type { MediaPlace } from "#storage/history/messages/message-changes.ts";
import type { Origin } from "#storage/history/messages/proofs.ts";
import { folderOf } from "../files/file-names.ts";

/** An item that the user sends, before it is a message. */
export interface Draft {
  readonly fields: Partial<Message> & Pick<Message, "mediaKind" | "text">;
  /** Seconds, or "none" for one that stays. The chat's own timer when it isn't given. */
  readonly timer?: number | "none" | undefined;
  /** Of its file's name, with the dot; ".enc" follows it. */
  readonly extension: string;
  /** Shared by items that were chosen together, of which only one wakes the reader. */
  readonly batch?: string | undefined;
  /** Asked at last, when the message is about to lie in its chat. */
  readonly isOver?: (() => Promise<boolean>) | undefined;
  readonly origin?: Origin | undefined;
}

export interface PlainFile {
  readonly path: string;
  readonly size: number;
}

/** Makes a message and a sealed file of what the user sends, and gives the message to the outbox. */
export class OwnItems {
  /** The wire ids of messages that lie in their chats while their files are still being sealed. */
  readonly #sealing = new Set<string>();

  constructor(private readonly app: AppState) {}

  isSealing(wire: string): boolean {
    return this.#sealing.has(wire);
  }

  /**
   * Seals bytes, or a plain file in "tmp", in one piece. Gives nothing when the chat was deleted meanwhile; fails, and leaves
   * nothing behind, when the item can't be kept.
   */
  keep(
    conversation: Conversation,
    draft: Draft,
    plain: Uint8Array | PlainFile,
  ): Promise<Message | undefined> {
    return this.app.media.handovers.during(() => this.#keep(conversation, draft, plain));
  }

  async #keep(
    conversation: Conversation,
    draft: Draft,
    plain: Uint8Array | PlainFile,
  ): Promise<Message | undefined> {
    const { outgoing, program, storage } = this.app;
    const wireId = outgoing.newWireId();
    const mediaPath = this.#pathOf(wireId, draft);
    let message: Message | undefined;
    try {
      let mediaKey: string;
      if ("path" in plain) mediaKey = await this.#sealFile(plain.path, mediaPath, newMediaKey());
      else {
        const sealed = await program.platform.seals.seal(plain);
        await storage.writeSealed(mediaPath, sealed.blob);
        mediaKey = sealed.keyB64;
      }
      const mediaSize = "path" in plain ? plain.size : plain.length;
      const file = { wireId, mediaKey, mediaPath, mediaSize };
      message = await this.#place(conversation, draft, file);
      return message;
    } catch (error) {
      outgoing.giveBackSendPerms(draft.fields.perms);
      throw error;
    } finally {
      if (!message) await storage.deleteSealed(mediaPath);
    }
  }

  /** Seals a file in chunks, which takes a while: so its message comes first, without a key. Nothing when that fails. */
  keepLarge(
    conversation: Conversation,
    draft: Draft,
    plain: PlainFile,
    attendant: Attendant,
  ): Promise<Message | undefined> {
    return this.app.media.handovers.during(() => this.#keepLarge(conversation, draft, plain, attendant));
  }

  async #keepLarge(
    conversation: Conversation,
    draft: Draft,
    plain: PlainFile,
    attendant: Attendant,
  ): Promise<Message | undefined> {
    const { media, outbox, outgoing } = this.app;
    const wireId = outgoing.newWireId();
    const mediaPath = this.#pathOf(wireId, draft);
    this.#sealing.add(wireId);
    try {
      const sealed = this.#sealFile(plain.path, mediaPath);
      // A failure is dealt with once there is a message that can show it.
      const settled = sealed.catch(() => {});
      const file = { wireId, mediaPath, mediaSize: plain.size };
      let message: Message | undefined;
      try {
        message = await this.#place(conversation, draft, file);
      } catch (error) {
        outgoing.giveBackSendPerms(draft.fields.perms);
        throw error;
      } finally {
        if (!message) await settled.then(() => this.app.storage.deleteSealed(mediaPath));
      }
      if (!message) return undefined;
      media.transfers.setProgress(message, 0);
      const isSealed = await this.#seal(conversation.contact.id, message, sealed, mediaPath, attendant);
      media.transfers.setProgress(message, undefined);
      return isSealed ? message : undefined;
    } finally {
      this.#sealing.delete(wireId);
      outbox.wakeChat(conversation.contact.id);
    }
  }

  /** Gives up what a killed program was sealing: its plain file is gone, and half a sealed one has no key. */
  async dropUnsealed(): Promise<void> {
    // The quiet history never learns the key, and the file is that of the real one.
    if (this.app.quiet.decoyActive) return;
    for (const [chat, message] of await this.app.messageStore.loadUnsealed()) {
      if (!this.isSealing(message.wireId ?? "")) await this.#giveUp(chat, message, "interrupted");
    }
  }

  /** Stores where a message's file is. False when the history doesn't have the message any more. */
  async storePlace(chat: string, message: Message, place: MediaPlace): Promise<boolean> {
    const { media, messageStore } = this.app;
    const [, stored] = await Promise.all([
      messageStore.updateMediaPath(chat, message.id, place),
      messageStore.messageRef(chat, `local:${message.id}`),
    ]);
    if (!stored) return false;
    const { blobId, mediaKey, mediaPath } = stored;
    // A view may have looked for the file while it was being sealed.
    if (mediaPath) media.files.noteFound(mediaPath);
    this.#show(chat, message, { blobId, mediaKey, mediaPath });
    return true;
  }

  /** The plain file goes at once: the rest of the way may have to wait behind the lock. */
  #sealFile(plain: string, sealed: string, key?: string): Promise<string> {
    const { ended, program, storage } = this.app;
    return program.platform.jobs
      .sealFile({ plain, sealed, key, signal: ended })
      .finally(() => storage.disposeTmp(plain));
  }

  /** False when it has failed. What the user took back meanwhile hasn't. */
  async #seal(
    chat: string,
    message: Message,
    sealed: Promise<string>,
    path: string,
    attendant: Attendant,
  ): Promise<boolean> {
    const { ended, storage, storeBoot } = this.app;
    try {
      const mediaKey = await sealed;
      const isStored = () => this.storePlace(chat, message, { path, mediaKey });
      if (!(await storeBoot.whileOpen(isStored))) await storage.deleteSealed(path);
      return true;
    } catch (error) {
      ended.throwIfAborted();
      this.app.outgoing.giveBackSendPerms(message.perms);
      const label = labelOf(message.mediaName);
      this.app.media.sending.notify(
        `${label} could not be sent. Is there enough free space for a copy of it?`,
        attendant,
      );
      await this.#giveUp(chat, message, error);
      return false;
    }
  }

  async #giveUp(chat: string, message: Message, why: unknown): Promise<void> {
    const { log, messageStore, storage } = this.app;
    logError(log, "seal_fail", why, { v: 2 });
    await storage.deleteSealed(message.mediaPath);
    await messageStore.setMediaGone(chat, message.id, true);
    this.#show(chat, message, { mediaGone: true });
  }

  async #place(
    { contact: { id } }: Conversation,
    { batch, fields, isOver, origin, timer }: Draft,
    file: Partial<Message>,
  ): Promise<Message | undefined> {
    const { clock, conversations, outgoing, storeBoot } = this.app;
    await storeBoot.whenOpen();
    if (await isOver?.()) return undefined;
    const chat = conversations.byId(id);
    if (!chat) return undefined;
    const message = newMessage(outgoing.newLocalId("m"), true, fields.text, clock.now(), {
      ...fields,
      ...file,
      status: addresseeOf(chat) === undefined ? "sent" : "sending",
    });
    await outgoing.queue(chat, message, { content: { batch }, origin, timer });
    return message;
  }

  /** Shows changes of an own message. After the lock, the chat has another object for it. */
  #show(chat: string, message: Message, fields: Partial<Message>): void {
    const listed = this.app.conversations.byId(chat)?.messages.findLast(({ id }) => id === message.id);
    for (const one of new Set([message, listed ?? message])) this.app.changed(Object.assign(one, fields));
  }

  #pathOf(wire: string, { extension, fields }: Draft): string {
    return this.app.storage.sealedBlobPath(folderOf(fields), `local_${wire}${extension}.enc`);
  }
}

/** How a notice names a file. */
export function labelOf(name: string | undefined): string {
  return name ? `"${withoutBidi(name)}"` : "This file";
}
