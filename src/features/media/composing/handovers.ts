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

/** The sealed file of a message that the user has, to be sent anew. */
export interface StoredFile extends Pick<ChosenFile, "name" | "size" | "type"> {
  readonly sealed: string;
  readonly key: string;
}

/** Where something is to go, for as long as that chat exists. */
interface Destination {
  readonly chatId: string;
  /** Its chat was deleted. */
  dropped: boolean;
}

interface Running extends Handover, Destination {
  progress: number;
  /** Stops the copy that is being made. */
  copying?: AbortController;
}

const lost = "Velmura ended before all that you sent here was ready. Send again what is missing.";

/** Makes the message, with what the user had forbidden for it when they tapped Send. */
type Send<Item, Sent = unknown> = (item: Item, perms: number) => Promise<Sent>;

/**
 * The seconds between Send and the message, in which a file is copied or a recording converted. That goes on when the user
 * leaves the chat, rests behind the lock, and fails with "aborted" when the chat is deleted or the account ends.
 */
export class Handovers extends Family {
  #unkept = 0;
  /** The chat of each Send that is being made ready. */
  readonly #unready: string[] = [];
  #running: readonly Running[] = [];
  readonly #batches = new Set<Destination>();
  #lastId = 0;

  /** What was lost with the last window or program can't be sent any more, but its chat says so. */
  override async storeOpened(): Promise<void> {
    const { conversations, outgoing, rows } = this.app;
    for (const chat of [...rows.beingMadeReady.all.keys()]) {
      const conversation = conversations.byId(chat);
      // Behind the lock it has only waited, and goes on now.
      if (!conversation || this.#unready.includes(chat)) continue;
      await outgoing.storeSystemNotice(conversation, lost);
      rows.beingMadeReady.delete(chat);
    }
  }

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
    for (const batch of this.#batches) if (batch.chatId === contact.id) batch.dropped = true;
  }

  /** Whether closing the window now would lose something that the user has sent. */
  get isBusy(): boolean {
    return this.#unkept > 0;
  }

  /** For whatever a Send has begun, until the disk has all of it. */
  async during<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#unkept++;
    this.app.changed();
    try {
      return await work();
    } finally {
      this.#unkept--;
      this.app.changed();
    }
  }

  /**
   * For what becomes messages of a chat, until the disk has all of it. Those that an end of the program cuts off are told of after the next
   * start.
   */
  async makingReady<Result>({ contact: { id } }: Conversation, work: () => Promise<Result>): Promise<Result> {
    this.#unready.push(id);
    this.#noteUnready(id);
    try {
      return await this.during(work);
    } finally {
      this.#unready.splice(this.#unready.indexOf(id), 1);
      this.#noteUnready(id);
    }
  }

  /** What the end of the account has cut off stays noted. */
  #noteUnready(chat: string): void {
    const { ended, rows } = this.app;
    if (rows.isOpen && !ended.aborted)
      rows.beingMadeReady.set(chat, this.#unready.includes(chat) || undefined);
  }

  /** Settles once the disk has all that the user has sent. Behind the lock that would take until they are back. */
  async finished(): Promise<void> {
    await this.app.until(() => !this.isBusy || !this.app.storeBoot.isOpen);
  }

  underWayIn({ contact }: Conversation): readonly Handover[] {
    return this.#in(contact.id);
  }

  /** Sends files one by one that were chosen together. One that fails doesn't stop the others: it is thrown after them. */
  sendEach<File>(conversation: Conversation, files: readonly File[], send: Send<File>): Promise<void> {
    return this.makingReady(conversation, () => this.#sendEach(conversation, files, send));
  }

  async #sendEach<File>({ contact }: Conversation, files: readonly File[], send: Send<File>): Promise<void> {
    const batch = { chatId: contact.id, dropped: false };
    const perms = this.app.outgoing.consumeSendPerms();
    const failures: unknown[] = [];
    this.#batches.add(batch);
    try {
      for (const file of files) {
        await this.#whenOpen(batch);
        await send(file, perms).catch((error) => failures.push(error));
      }
    } finally {
      this.#batches.delete(batch);
    }
    if (failures.length === 0) return;
    if (!batch.dropped) this.app.outgoing.giveBackSendPerms(perms);
    throw failures[0];
  }

  /**
   * Sends a file of the user's. A page knows no path of it, so `send` is given a plain copy in "tmp", which it deletes. Without `perms`
   * it takes those that are armed.
   */
  sendCopy<Sent>(
    conversation: Conversation,
    file: ChosenFile | StoredFile,
    send: Send<string, Sent>,
    perms?: number,
  ): Promise<Sent> {
    return this.#handOver(conversation, file.name, (running) => this.#copy(running, file), send, perms);
  }

  /** Only the copy, for an item that others follow. Whoever asked deletes it. */
  copyOf(conversation: Conversation, file: StoredFile): Promise<string> {
    return this.sendCopy(conversation, file, async (path) => path, 0);
  }

  /** Stops the recording. Its sound never touches the disk unsealed. */
  sendRecording<Sent>(
    conversation: Conversation,
    recording: Recording,
    send: Send<Uint8Array, Sent>,
  ): Promise<Sent> {
    const convert = async (running: Running) => {
      const bytes = await recording.stop();
      await this.#whenOpen(running);
      return bytes;
    };
    return this.#handOver(conversation, undefined, convert, send);
  }

  #handOver<Item, Sent>(
    conversation: Conversation,
    name: string | undefined,
    prepare: (running: Running) => Promise<Item>,
    send: Send<Item, Sent>,
    // Taken now, or a text that is written meanwhile would get them.
    perms = this.app.outgoing.consumeSendPerms(),
  ): Promise<Sent> {
    return this.makingReady(conversation, async () =>
      send(await this.#prepared(conversation, name, prepare, perms), perms),
    );
  }

  async #prepared<Item>(
    { contact }: Conversation,
    name: string | undefined,
    prepare: (running: Running) => Promise<Item>,
    perms: number,
  ): Promise<Item> {
    const { outgoing } = this.app;
    const running = { id: ++this.#lastId, chatId: contact.id, name, progress: 0, dropped: false };
    this.#set([...this.#running, running]);
    try {
      return await prepare(running);
    } catch (error) {
      if (!running.dropped) outgoing.giveBackSendPerms(perms);
      throw error;
    } finally {
      this.#set(this.#running.filter((one) => one !== running));
    }
  }

  /** Makes a plain copy of a file. None may lie behind the lock: one that it interrupts is deleted, and begun again after the unlock. */
  async #copy(running: Running, file: ChosenFile | StoredFile): Promise<string> {
    const { program, storage } = this.app;
    const { files, jobs } = program.platform;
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
        if ("sealed" in file) await jobs.openFile({ ...file, plain: path, signal });
        else await files.copyIn(path, file, { signal, onCopied });
        signal.throwIfAborted();
        return path;
      } catch (error) {
        await storage.disposeTmp(path);
        if (!signal.aborted) throw error;
      }
    }
  }

  /** Waits while the lock is closed. */
  async #whenOpen(to: Destination): Promise<void> {
    const { ended, storeBoot } = this.app;
    const isOver = () => ended.aborted || to.dropped;
    await this.app.until(() => isOver() || storeBoot.isOpen);
    if (isOver()) throw new PlatformError("aborted", "its chat is gone");
  }

  #in(chat: string): Running[] {
    return this.#running.filter((one) => one.chatId === chat);
  }

  #set(running: readonly Running[]): void {
    this.#running = running;
    this.app.changed();
  }
}
