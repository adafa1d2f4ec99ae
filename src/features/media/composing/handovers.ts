import { Family } from "#core/family.ts";
import { type ChosenFile, PlatformError, type Recording } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";

/** An item that the user has sent, and that isn't a message yet. */
export interface Handover {
  readonly id: number;
  readonly chatId: string;
  /** None for a voice note. */
  readonly name: string | undefined;
  /** From 0 to 1. */
  readonly progress: number;
}

interface Running extends Handover {
  progress: number;
  readonly isQuiet: boolean;
  /** Its chat was deleted. */
  dropped: boolean;
  /** Stops the copy that is being made. */
  copying?: AbortController;
}

/** Makes the message, with what the user had forbidden for it when they tapped Send. */
type Send<Item> = (item: Item, perms: number) => Promise<unknown>;

/**
 * The seconds between Send and the message, in which a file is copied or a recording converted. That goes on when the user
 * leaves the chat, rests behind the lock, and fails with "aborted" when the chat is deleted or the account ends.
 */
export class Handovers extends Family {
  #running: readonly Running[] = [];
  #lastId = 0;

  override storeClosed(): void {
    for (const { copying } of this.#running) copying?.abort();
  }

  override stop(): void {
    this.storeClosed();
  }

  override chatDeleted({ contact }: Conversation): void {
    for (const one of this.#in(contact.id)) {
      one.dropped = true;
      one.copying?.abort();
    }
  }

  underWayIn({ contact }: Conversation): readonly Handover[] {
    return this.#in(contact.id);
  }

  /** A page knows no path of the user's files, so `send` is given a plain copy in "tmp", which it deletes. */
  sendCopy(conversation: Conversation, file: ChosenFile, send: Send<string>): Promise<void> {
    return this.#handOver(conversation, file.name, (running) => this.#copy(running, file), send);
  }

  /** Stops the recording. Its sound never touches the disk unsealed. */
  sendRecording(conversation: Conversation, recording: Recording, send: Send<Uint8Array>): Promise<void> {
    const convert = async (running: Running) => {
      const bytes = await recording.stop();
      await this.#whenOpen(running);
      return bytes;
    };
    return this.#handOver(conversation, undefined, convert, send);
  }

  async #handOver<Item>(
    { contact }: Conversation,
    name: string | undefined,
    prepare: (running: Running) => Promise<Item>,
    send: Send<Item>,
  ): Promise<void> {
    const { outgoing, quiet } = this.app;
    const isQuiet = quiet.decoyActive;
    const running = { id: ++this.#lastId, chatId: contact.id, name, progress: 0, isQuiet, dropped: false };
    // Taken now, or a text that is written meanwhile would get it.
    const perms = outgoing.consumeSendPerms();
    let item: Item;
    this.#set([...this.#running, running]);
    try {
      item = await prepare(running);
    } catch (error) {
      if (perms && !running.dropped) outgoing.armNoSave = true;
      throw error;
    } finally {
      this.#set(this.#running.filter((one) => one !== running));
    }
    await send(item, perms);
  }

  /** No plain copy may lie behind the lock: one that it interrupts is deleted, and begun again after the unlock. */
  async #copy(running: Running, file: ChosenFile): Promise<string> {
    const { program, storage } = this.app;
    const onCopied = (bytes: number) => {
      running.progress = bytes / Math.max(1, file.size);
      this.app.changed();
    };
    for (;;) {
      await this.#whenOpen(running);
      running.copying = new AbortController();
      const { signal } = running.copying;
      const path = await storage.newScratchFile(file.name);
      try {
        await program.platform.files.copyIn(path, file, { signal, onCopied });
        signal.throwIfAborted();
        return path;
      } catch (error) {
        await storage.disposeTmp(path);
        if (!signal.aborted) throw error;
      }
    }
  }

  /** Waits for the history in which it began. */
  async #whenOpen(running: Running): Promise<void> {
    const { ended, quiet, storeBoot } = this.app;
    const isOver = () => ended.aborted || running.dropped;
    await this.app.until(() => isOver() || (storeBoot.isOpen && quiet.decoyActive === running.isQuiet));
    if (isOver()) throw new PlatformError("aborted", "its chat is gone");
  }

  #in(chat: string): Running[] {
    const { decoyActive } = this.app.quiet;
    return this.#running.filter(({ chatId, isQuiet }) => chatId === chat && isQuiet === decoyActive);
  }

  #set(running: readonly Running[]): void {
    this.#running = running;
    this.app.changed();
  }
}
