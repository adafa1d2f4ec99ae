import { Family } from "#core/family.ts";
import type { Attendant } from "#features/safety/send-check.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { byUser, canForward, isOver, type Message } from "#records/message.ts";
import { forwardAlbum, forwardSingle, type Original } from "./copies.ts";

/** What is passed on as one: a message, or several of one album. */
export interface Source {
  readonly messages: readonly Message[];
  /** The chat that has them, and their notes of origin. */
  readonly conversation: Conversation | undefined;
}

/** Sends the content of messages anew, as the user's own, to another chat. */
export class Forwarding extends Family {
  /** Gives whether a copy was placed, and never fails. */
  async forwardMessage(
    { contact }: Conversation,
    { conversation, messages }: Source,
    attendant: Attendant = {},
  ): Promise<boolean> {
    const { app } = this;
    try {
      await app.storeBoot.whenOpen();
      // The chat may have been deleted since the user picked it, and after a lock it is another object.
      const target = app.conversations.byId(contact.id);
      if (!target) return false;
      if (!app.orgs.orgForwardAllowed(target)) {
        app.log("org", "forward_out_refused");
        return false;
      }
      const current = await Promise.all(messages.map((message) => this.#asItStands(conversation, message)));
      const items = current.filter((message) => message !== undefined).filter((one) => this.#mayGo(one));
      const originals = await Promise.all(items.map((message) => this.#withOrigin(conversation, message)));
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

  /** A message that was read from the history hasn't heard of what its author did since. Nothing when it is gone. */
  async #asItStands(conversation: Conversation | undefined, message: Message): Promise<Message | undefined> {
    if (!conversation) return message;
    return (await this.app.media.data.messageOf({ chat: conversation.contact.id, id: message.id }))?.message;
  }

  #mayGo(message: Message): boolean {
    const { deleted, viewOnce, wireId } = message;
    if (deleted || isOver(message, this.app.connection.sharedNow) || viewOnce) return false;
    if (!canForward(message)) this.app.log("trust", "forward_blocked", { wire: wireId });
    return canForward(message);
  }

  /** What was filed in a notebook goes on with the way and the author of the message that it shows. */
  async #withOrigin(chat: Conversation | undefined, message: Message): Promise<Original> {
    const { messageStore, reruv } = this.app;
    const source = message.refWire ? await reruv.sourceOf(message) : undefined;
    const { conversation, message: first } = source ?? { conversation: chat, message };
    const { forwardHops: hops, mine, senderId, wireId } = first;
    const author = mine ? byUser : (senderId ?? conversation?.contact.accountId);
    if (!conversation || !wireId || author === undefined) return { hops, message, origin: undefined };
    return { hops, message, origin: await messageStore.originOf(conversation.contact.id, wireId, author) };
  }
}
