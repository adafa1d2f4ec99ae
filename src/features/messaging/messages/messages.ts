import { Family } from "#core/family.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";
import { keepChange } from "#records/last-change.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import { beginTime, byUser, changeable, type Json, type Message, putReaction } from "#records/message.ts";
import { nextTime } from "../receiving/control.ts";
import { whenThereIsRoom } from "../receiving/when-there-is-room.ts";
import type { QueueOptions } from "../sending/controls.ts";
import type { Keep } from "../sending/outbox/outbox.ts";

/** How long a message that was deleted here can be brought back. */
export const undoLasts = 6000;

/** An album is deleted as a whole, unless a single item of it is meant. */
export interface Extent {
  single?: boolean;
}

/** What was deleted here last: gone from its chat, and still in the history. */
interface Pending {
  readonly conversation: string;
  readonly items: readonly Message[];
  readonly timer: Timer;
}

/** What can be done with a message that is there. However old it is, its author can change it and take it back. */
export class Messages extends Family {
  #pending: Pending | undefined;
  /** How many deletions can be undone, or are on their way to the disk. */
  #undecided = 0;

  /** Settles once what was deleted here is gone for good, or back. */
  decided(): Promise<void> {
    return this.app.until(() => this.#undecided === 0 || this.app.ended.aborted);
  }

  /** Changes the text of a message. Like all of which the other side is told, it fails and changes nothing when it can't be kept. */
  async editMessage(conversation: Conversation, message: Message, newText: string): Promise<void> {
    const { blocks, linkCards, log, messageStore } = this.app;
    const { accountId, id } = conversation.contact;
    const text = newText.trim();
    if (!isOwnText(message) || !text || text === message.text || blocks.isBlocked(accountId)) return;
    const { changedAt } = message;
    const at = nextTime(this.app, changedAt.get(changeable.text));
    const linkPreview = linkCards.cardAfter(message, text);
    await this.#tell(
      conversation,
      message,
      { op: "edit", text, at },
      {
        siblings: true,
        keep: (items) =>
          keepChange(
            changedAt,
            { name: changeable.text, at },
            () => messageStore.editAndQueue(items, id, message.id, text, { at, keepsCard: !!linkPreview }),
            () => Object.assign(message, { text, edited: true, linkPreview }),
          ),
      },
    );
    this.app.changed(message);
    log("msg", "edit", { wire: message.wireId });
  }

  /** Takes an own message away on both sides, and on all of the user's devices. */
  async unsend(conversation: Conversation, message: Message, extent?: Extent): Promise<void> {
    const { clock, conversations, media, messageStore, outbox } = this.app;
    const { id } = conversation.contact;
    if (!message.mine || message.deleted) return;
    await this.#withEachOf(conversation, message, extent, async (item) => {
      const keep: Keep = (items) => messageStore.deleteAndQueue(items, id, item.id, clock.now());
      // Others are told also of a message that still waits here: an earlier try may have arrived unanswered.
      await this.#tell(conversation, item, { op: "unsend" }, { siblings: true, keep });
      if (item.wireId) outbox.withdraw(id, item.wireId);
      conversations.takeAway(conversation, [item]);
      await media.files.erase(item);
    });
  }

  /** Takes an own message away on the other side only. Nobody there can tell which of the two it was. */
  async deleteForThem(conversation: Conversation, message: Message, extent?: Extent): Promise<void> {
    if (!message.mine || message.deleted) return;
    await this.#withEachOf(conversation, message, extent, async (item) => {
      const { wireId } = item;
      if (!wireId) return;
      await this.#tell(
        conversation,
        item,
        { op: "unsend" },
        {
          siblings: { op: "withdrawn", target: wireId },
          keep: (items) => this.#keepBack(conversation, item, items),
        },
      );
      await this.#noteKeptBack(conversation, item, wireId);
      this.app.log("msg", "delete_for_them", { wire: wireId });
    });
  }

  /** Does something with a message and its album. Some would stay if the window were closed meanwhile, so it asks first. */
  #withEachOf(...album: Parameters<typeof withEachOf>): Promise<void> {
    return this.app.media.handovers.during(() => withEachOf(...album));
  }

  /** The user has done so on another device. The copy of the message may still be to come. */
  async followDeleteForThem(conversation: Conversation, wire: string): Promise<void> {
    const { controls, conversations, messageStore, takenBack } = this.app;
    takenBack.keep(conversation.contact.id, wire);
    controls.changes.noteUnsent(conversation.contact.id, wire);
    const stored = await messageStore.messageByWire(conversation.contact.id, wire, byUser);
    if (!stored) return;
    const message = conversations.asItStands(conversation, stored) ?? stored;
    await this.#keepBack(conversation, message, []);
    await this.#noteKeptBack(conversation, message, wire);
  }

  /** Takes a message away here only. It can be brought back until the next one is deleted, or a little longer. */
  async deleteForMe(conversation: Conversation, message: Message, extent?: Extent): Promise<void> {
    const committed = this.commitPendingDelete();
    const items = itemsOf(conversation, message, extent);
    this.app.conversations.takeAway(conversation, items);
    const timer = this.app.clock.after(undoLasts, () => this.commitPendingDelete());
    this.#pending = { conversation: conversation.contact.id, items, timer };
    this.#undecided++;
    this.app.log("msg", "delete_me_pending");
    await committed;
    await this.app.aside("delete_note_fail", this.#notePending());
  }

  /**
   * For the start, before it reads the chats: what was deleted when the last run ended is taken away. Otherwise it would be
   * back, and would leave if it hadn't.
   */
  async finishDeletion(): Promise<void> {
    const { messageStore, secureStore } = this.app;
    const deleted = await secureStore.pendingDeletion.read();
    if (deleted.length === 0) return;
    for (const { chat, id, ts } of deleted) {
      const message = await messageStore.messageRef(String(chat), `local:${id}`);
      // By now, another message may have its id.
      if (message && message.ts === ts) await this.#erase(String(chat), message);
    }
    await secureStore.pendingDeletion.remove();
  }

  /** Carries out the deletion that waits. From now on it can't be brought back. */
  async commitPendingDelete(): Promise<void> {
    const pending = this.#takePending();
    if (!pending) return;
    const commit = async () => {
      await Promise.all(pending.items.map((item) => this.#erase(pending.conversation, item)));
      await this.#notePending();
      this.#wakeOutbox(pending.items);
      this.app.log("msg", "delete_me_committed");
    };
    // The user has seen it go. Left in the history, it would come back, and hold up its chat if it hasn't left.
    const later = () => whenThereIsRoom(this.app, commit).finally(() => this.#decide());
    await commit().then(
      () => this.#decide(),
      () => void this.app.aside("delete_fail", later()),
    );
  }

  /** Brings back what was deleted last. False when there is nothing, or when that isn't the message that is meant. */
  async undoDeleteForMe(meant?: Message): Promise<boolean> {
    if (meant && !this.#pending?.items.some(({ id }) => id === meant.id)) return false;
    const pending = this.#takePending();
    if (!pending) return false;
    await this.#bringBack(pending).finally(() => this.#decide());
    this.app.log("msg", "delete_me_undone");
    return true;
  }

  async #bringBack(pending: Pending): Promise<void> {
    const { conversations, diskRoom, media, messageStore, secureStore } = this.app;
    // First, since a start deletes for good what is noted.
    await diskRoom.writeAnyway(() => this.#notePending()).catch(() => secureStore.pendingDeletion.keep([]));
    // Receipts and changes have reached only what is stored, and its author may have taken it back.
    const stored = await Promise.all(
      pending.items.map(({ id }) => messageStore.messageRef(pending.conversation, `local:${id}`)),
    );
    const conversation = conversations.byId(pending.conversation);
    if (conversation) {
      for (const message of stored.flatMap((one) => one ?? [])) {
        conversations.place(conversation, message);
        media.downloads.downloadMedia(conversation, message);
      }
      this.app.changed(conversation);
    }
    this.#wakeOutbox(pending.items);
  }

  /**
   * Uses up a message that may be looked at once, on all of the user's devices. Unless the history keeps that, it fails and leaves it
   * unopened. With `moveFileTo` its sealed file goes there, for a caller who has kept the key and deletes it after showing it.
   */
  async burnViewOnce(conversation: Conversation, message: Message, { moveFileTo = "" } = {}): Promise<void> {
    const { senderId: by, wireId: target } = message;
    const siblings = target !== undefined && !message.mine && { op: "burnt", target, by };
    await this.#burn(conversation, message, moveFileTo, (keep) =>
      this.app.controls.queue(conversation, undefined, { siblings, keep }),
    );
  }

  /** The user has opened it on another device. False when it hasn't come yet. */
  async followBurn(conversation: Conversation, wire: string, author: string): Promise<boolean> {
    const { conversations, messageStore } = this.app;
    const { id } = conversation.contact;
    const stored = await messageStore.messageByWire(id, wire, author);
    if (!stored) return (await messageStore.knownWire(id, wire, author)) === "deleted";
    const message = conversations.asItStands(conversation, stored) ?? stored;
    await this.#burn(conversation, message, "", (keep) => keep([]));
    return true;
  }

  async #burn(
    { contact: { id } }: Conversation,
    message: Message,
    moveFileTo: string,
    write: (keep: Keep) => Promise<unknown>,
  ): Promise<void> {
    const { media, messageStore, program } = this.app;
    const { mediaKey, mediaPath, text, viewed, viewOnce } = message;
    if (!viewOnce || viewed) return;
    Object.assign(message, { viewed: true, text: "", mediaPath: undefined, mediaKey: undefined });
    try {
      await write(async (items) => {
        // What the history didn't take comes a second time, with the next start.
        if (!(await messageStore.messageRef(id, `local:${message.id}`)))
          throw new Error("the history doesn't have this message");
        await messageStore.burnAndQueue(items, id, message.id);
      });
    } catch (error) {
      Object.assign(message, { viewed, text, mediaPath, mediaKey });
      throw error;
    } finally {
      this.app.changed(message);
    }
    try {
      if (mediaPath && moveFileTo) await program.platform.files.rename(mediaPath, moveFileTo);
    } finally {
      await media.files.erase({ ...message, mediaKey, mediaPath });
    }
  }

  /**
   * Reacts to a message. The emoji that the user has given already is taken away. In a group, everybody has one of their own. A stranger is
   * let in by it, as by a reply.
   */
  async react(conversation: Conversation, message: Message, emoji: string | undefined): Promise<void> {
    const { blocks, messageStore, relayAccountId, requests } = this.app;
    const { contact, group } = conversation;
    const member = group?.ended ? undefined : group && relayAccountId;
    if (message.deleted || (group && !member) || blocks.isBlocked(contact.accountId)) return;
    const { reactionsBy } = message;
    const before = member ? reactionsBy.get(member) : message.reaction;
    const reaction = emoji === before ? undefined : emoji;
    const name = member ? changeable.reactionBy(member) : changeable.reaction;
    const at = nextTime(this.app, message.changedAt.get(name));
    const show = () => {
      if (member) putReaction(reactionsBy, member, reaction);
      else message.reaction = reaction;
    };
    requests.acceptRequest(conversation);
    await this.#tell(
      conversation,
      message,
      { op: "react", emoji: reaction ?? null, at },
      {
        siblings: true,
        keep: (items) =>
          keepChange(
            message.changedAt,
            { name, at },
            () =>
              member
                ? messageStore.reactInGroupAndQueue(items, contact.id, message.id, member, reaction, at)
                : messageStore.reactAndQueue(items, contact.id, message.id, reaction, at),
            show,
          ),
      },
    );
    this.app.changed(message);
  }

  /** If it hasn't left by now, it never will, and goes from here in time all the same. */
  async #keepBack({ contact }: Conversation, message: Message, items: Parameters<Keep>[0]): Promise<void> {
    const { connection, messageStore } = this.app;
    const now = connection.sharedNow;
    await messageStore.beginTimeAndQueue(items, contact.id, message.id, now);
    beginTime(message, now);
  }

  async #noteKeptBack(conversation: Conversation, message: Message, wire: string): Promise<void> {
    const { cards, outbox } = this.app;
    outbox.withdraw(conversation.contact.id, wire, { staysHere: true });
    this.app.changed(message);
    await cards.locations.noteWithdrawn(conversation, message);
  }

  /** A message that hasn't left holds up its chat for as long as its deletion can be undone. */
  #wakeOutbox(items: readonly Message[]): void {
    if (items.some(({ mine }) => mine)) this.app.outbox.wake();
  }

  #decide(): void {
    this.#undecided--;
    this.app.changed();
  }

  #takePending() {
    const pending = this.#pending;
    pending?.timer.stop();
    this.#pending = undefined;
    return pending;
  }

  async #notePending(): Promise<void> {
    const { pendingDeletion } = this.app.secureStore;
    const { conversation: chat, items } = this.#pending ?? {};
    await (items
      ? pendingDeletion.save(items.map(({ id, ts }) => ({ chat, id, ts })))
      : pendingDeletion.remove());
  }

  async #erase(conversation: string, message: Message): Promise<void> {
    await this.app.messageStore.deleteMessage(conversation, message.id, this.app.clock.now());
    await this.app.media.files.erase(message);
  }

  /** The other side can't know a message without a wire id. */
  async #tell(
    conversation: Conversation,
    { wireId }: Message,
    operation: Json,
    options: QueueOptions,
  ): Promise<void> {
    if (wireId) await this.app.controls.queue(conversation, { ...operation, target: wireId }, options);
    else await options.keep?.([]);
  }
}

export function itemsOf({ messages }: Conversation, message: Message, { single }: Extent = {}): Message[] {
  return single ? [message] : MediaAlbum.membersOf(messages, message);
}

/** Takes away each of the messages, and what is placed in their album meanwhile. */
async function withEachOf(
  conversation: Conversation,
  message: Message,
  extent: Extent | undefined,
  takeAway: (item: Message) => Promise<void>,
): Promise<void> {
  const done = new Set<Message>();
  for (;;) {
    const items = itemsOf(conversation, message, extent).filter((item) => !done.has(item));
    if (items.length === 0) return;
    for (const item of items) done.add(item);
    await Promise.all(items.map(takeAway));
  }
}

export function isOwnText({ deleted, mediaKind, mine, viewOnce }: Message): boolean {
  return mine && !deleted && !viewOnce && mediaKind === "none";
}
