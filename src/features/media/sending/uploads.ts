import { hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { Lane } from "#core/lane.ts";
import { OncePer } from "#core/once-per.ts";
import { RecentMap } from "#core/recent-map.ts";
import { isMediaV2 } from "#crypto/media/media-key.ts";
import { RelayFull, RelayTooLarge } from "#net/api/relay-errors.ts";
import type { Wake } from "#net/channel/relay-item.ts";
import { logError } from "#platform/log-error.ts";
import { type Conversation, isGone } from "#records/conversation.ts";
import type { BegunUpload } from "#records/media/begun-upload.ts";
import type { Json, Message } from "#records/message.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import type { Retriable } from "../transfers.ts";
import { wholeMb } from "./limits.ts";
import { labelOf } from "./own-items.ts";
import { readersOf, Upload } from "./upload.ts";

const lookPause = 15_000;
const longestRest = hour;

/** What a message is announced with, once the relay has its file. */
export interface Announcement {
  /** Keys of its body that aren't stored with the message. */
  readonly extras: Json;
  readonly wake: Wake;
}

/**
 * Takes the files of the outbox's messages to the relay. It keeps no list of its own: the outbox asks for each message
 * whenever it tries to send, so after a failure, the lock or a kill an upload goes on by itself.
 */
export class Uploads extends Family implements Retriable {
  /** The wire ids of what is being uploaded or waits for its turn. */
  readonly #uploadsInFlight = new Set<string>();
  /** What each message is announced with, kept by its item, so that it goes when the relay has taken that or the lock closes. */
  readonly #extras = new WeakMap<OutboxItem, Json>();
  /** The relay has just said that it has their files, which holds for one try. */
  readonly #seen = new WeakSet<OutboxItem>();
  /** Each look leads to another try, and while the relay refuses those, two files would have each other looked for without end. */
  readonly #looks = new OncePer(this.app.clock, lookPause);
  /** Apart, so that no photo waits for a film. */
  readonly #lanes = { oneRequest: new Lane(2), parts: new Lane(2) };
  /** By batch, the item that wakes the reader. */
  readonly #wakers = new RecentMap<string>(256);
  /** Items that have failed and wait for the timer of all transfers, whatever else has the outbox look through its items. */
  #resting = new WeakSet<OutboxItem>();
  #hasWaiting = false;
  /** Since when the relay has had no room, by the steady clock. Each try brings it the whole file in vain, so they become ever rarer. */
  #fullSince: number | undefined;
  #restsUntil = 0;

  isInFlight(wire: string): boolean {
    return this.#uploadsInFlight.has(wire);
  }

  get isUploading(): boolean {
    return this.#uploadsInFlight.size > 0;
  }

  get hasWaiting(): boolean {
    return this.#hasWaiting;
  }

  async retryWaiting(): Promise<void> {
    if (this.app.clock.steady() < this.#restsUntil) return;
    this.#hasWaiting = false;
    this.#resting = new WeakSet();
    await this.app.outbox.flushOutbox();
  }

  /**
   * "uploading": the outbox is woken when there is more to say. Nothing for a message that has no file to send and never
   * will.
   */
  announcementOf(
    item: OutboxItem,
    conversation: Conversation,
    message: Message,
  ): Announcement | "uploading" | undefined {
    const { wire = "" } = item;
    // For a member who gets it singly, behind the group's item.
    const given = item.content.announced as Announcement | undefined;
    const isFirstTry = this.app.outbox.isFirstTry(item);
    if (given && isFirstTry) return given;
    if (this.isInFlight(wire) || this.app.media.sending.items.isSealing(wire)) return "uploading";
    if (!message.mediaKey || !message.mediaPath) return given;
    const extras = this.#extras.get(item);
    // Somebody may have got it with an earlier try, and the relay deletes a file once all have it who were there by then.
    const isThere = this.#seen.delete(item) || isFirstTry;
    if (!extras || !message.blobId || !isThere) {
      if (this.#resting.has(item)) return "uploading";
      // The outbox asks again by itself.
      if (extras && message.blobId && !this.#looks.take(item.id)) return "uploading";
      this.app.aside("upload_fail", this.#run(item, conversation, message));
      return "uploading";
    }
    if (given) return given;
    const { group } = conversation;
    if (group)
      this.app.log("group", "media_send", { wire, kind: message.mediaKind, to: group.members.length - 1 });
    return { extras, wake: this.#wakeFor(item) };
  }

  /**
   * The extras of a message that goes again beside the outbox, once the relay has its file, which it may have deleted since. Nothing when
   * that fails.
   */
  async extrasAnew(conversation: Conversation, message: Message): Promise<Json | undefined> {
    const { ended, log } = this.app;
    if (!message.mediaKey || !message.mediaPath) return {};
    if (this.isInFlight(message.wireId ?? "")) return undefined;
    const upload = new Upload(this.app, conversation, message, ended);
    try {
      return await this.#inLane(message, () => upload.run());
    } catch (error) {
      if (!ended.aborted) logError(log, "upload_fail", error, { to: readersOf(conversation) });
      return undefined;
    }
  }

  /** What the relay has of a film or file by now, for the next try. */
  noteBegun(chat: string, wire: string, begun: BegunUpload | undefined): void {
    const { begunUploads } = this.app.rows;
    const all = new Map(begunUploads.get(chat));
    if (begun) all.set(wire, begun);
    else all.delete(wire);
    begunUploads.set(chat, all.size > 0 ? all : undefined);
  }

  async #run(item: OutboxItem, conversation: Conversation, message: Message): Promise<void> {
    const isSettled = await this.#inLane(message, () => this.#try(item, conversation, message));
    if (isSettled) this.app.outbox.wakeChat(item.chat);
  }

  #inLane<T>(message: Message, work: () => Promise<T>): Promise<T> {
    const { mediaKey, wireId: wire = "" } = message;
    this.#uploadsInFlight.add(wire);
    return this.#lanes[isMediaV2(mediaKey) ? "parts" : "oneRequest"].run(work).finally(() => {
      this.#uploadsInFlight.delete(wire);
      this.app.media.transfers.setProgress(message, undefined);
    });
  }

  /** False when it has failed in a way that a later try may get past. */
  async #try(item: OutboxItem, conversation: Conversation, message: Message): Promise<boolean> {
    const { blocks, ended, media, outbox } = this.app;
    const unwanted = new AbortController();
    const look = () => {
      const isOut = isGone(conversation, message) || blocks.isBlocked(conversation.contact.accountId);
      if (isOut || !outbox.has(item)) unwanted.abort();
    };
    look();
    const stopLooking = this.app.listen(look);
    const signal = AbortSignal.any([unwanted.signal, ended]);
    try {
      const known = this.#extras.get(item) ?? (item.content.announced as Announcement | undefined)?.extras;
      this.#extras.set(item, await new Upload(this.app, conversation, message, signal).run(known));
      this.#seen.add(item);
      this.#fullSince = undefined;
      this.#restsUntil = 0;
      outbox.notSent.forget(item.wire ?? "");
      media.transfers.resetRetries();
      return true;
    } catch (error) {
      look();
      return signal.aborted || (await this.#failed(item, conversation, message, error));
    } finally {
      stopLooking();
    }
  }

  /** True when there is no use in another try. */
  async #failed(
    item: OutboxItem,
    conversation: Conversation,
    message: Message,
    error: unknown,
  ): Promise<boolean> {
    const { clock, log, media, outbox, relayChannel } = this.app;
    const { mediaKey, mediaName, wireId = "" } = message;
    if (error instanceof RelayTooLarge) {
      const limit = error.maxBytes === undefined ? "" : ` It takes up to ${wholeMb(error.maxBytes)}.`;
      log("error", "upload_fail", { v: isMediaV2(mediaKey) ? 2 : 1, err: "too_large" });
      media.sending.notify(`${labelOf(mediaName)} is too large for this relay.${limit}`);
      await outbox.notSent.refuse(wireId);
      return true;
    }
    logError(log, "upload_fail", error, {
      to: readersOf(conversation),
      ...(isMediaV2(mediaKey) && { v: 2 }),
    });
    if (error instanceof RelayFull) {
      // Making room takes people days, and a text would wait as long.
      const now = clock.steady();
      this.#fullSince ??= now;
      this.#restsUntil = now + Math.min(longestRest, (now - this.#fullSince) / 4);
    } else if (relayChannel?.carries) await outbox.countFailure(conversation.contact.id, [wireId]);
    this.#hasWaiting = true;
    this.#resting.add(item);
    media.transfers.scheduleTransferRetry();
    return false;
  }

  /** Of a batch, the first item that is ready wakes the reader, however often it has to go. */
  #wakeFor({ content, id }: OutboxItem): Wake {
    const batch = asText(content.batch);
    if (batch === undefined) return "msg";
    if (!this.#wakers.has(batch)) this.#wakers.set(batch, id);
    return this.#wakers.get(batch) === id ? "msg" : "none";
  }
}
