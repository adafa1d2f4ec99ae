import { Family } from "#core/family.ts";
import type { Attendant } from "#features/safety/send-check.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import { byUser, canForward, isOver, type Message } from "#records/message.ts";
import { forwardAlbum, forwardSingle, type Original } from "./copies.ts";

/** A message that is passed on, and the chat that has its album and its note of origin. */
export interface Source {
  readonly message: Message;
  readonly conversation: Conversation | undefined;
}

/** Sends the content of a message anew, as the user's own, to another chat. */
export class Forwarding extends Family {
  /** An item of an album takes the whole album along. Gives whether a copy was placed, and never fails. */
  async forwardMessage(target: Conversation, source: Source, attendant: Attendant = {}): Promise<boolean> {
    const { app } = this;
    // The chat may have been deleted, or closed by the lock, since the user picked it.
    if (!app.conversations.has(target)) return false;
    if (!app.orgs.orgForwardAllowed(target)) {
      app.log("org", "forward_out_refused");
      return false;
    }
    try {
      const current = await Promise.all(
        albumOf(source).map((message) => this.#asItStands({ ...source, message })),
      );
      const items = current.filter((message) => message !== undefined).filter((one) => this.#mayGo(one));
      const originals = await Promise.all(items.map((message) => this.#withOrigin({ ...source, message })));
      const [first, second] = originals;
      if (!first) return false;
      return await (second
        ? forwardAlbum(app, target, originals, attendant)
        : forwardSingle(app, target, first, attendant));
    } catch (error) {
      logError(app.log, "forward_fail", error);
      return false;
    }
  }

  /** A source that was read from the history hasn't heard of what its author did since. Nothing when it is gone. */
  async #asItStands({ conversation, message }: Source): Promise<Message | undefined> {
    if (!conversation) return message;
    return (await this.app.media.data.messageOf({ chat: conversation.contact.id, id: message.id }))?.message;
  }

  #mayGo(message: Message): boolean {
    const { deleted, viewOnce, wireId } = message;
    if (deleted || isOver(message, this.app.clock.now()) || viewOnce) return false;
    if (!canForward(message)) this.app.log("trust", "forward_blocked", { wire: wireId });
    return canForward(message);
  }

  async #withOrigin({ conversation, message }: Source): Promise<Original> {
    const { mine, senderId, wireId } = message;
    const author = mine ? byUser : (senderId ?? conversation?.contact.accountId);
    if (!conversation || !wireId || author === undefined) return { message, origin: undefined };
    return { message, origin: await this.app.messageStore.originOf(conversation.contact.id, wireId, author) };
  }
}

/** Keeps the first item of each album, since that takes the others along. */
export function oncePerAlbum(sources: readonly Source[]): Source[] {
  const taken = new Set<string>();
  const keyOf = ({ conversation, message }: Source) => `${conversation?.contact.id}|${message.id}`;
  return sources.filter((source) => {
    if (taken.has(keyOf(source))) return false;
    for (const message of albumOf(source)) taken.add(keyOf({ ...source, message }));
    return true;
  });
}

/** As far as it is loaded. A viewer may hold an item from the history, which goes alone. */
function albumOf({ conversation, message }: Source): Message[] {
  const members = MediaAlbum.membersOf(conversation?.messages ?? [], message);
  return members.some(({ id }) => id === message.id) ? members : [message];
}
