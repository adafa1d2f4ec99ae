import { Family } from "../app/family.ts";
import type { Conversation } from "../records/conversation.ts";

/** Each sealed word costs an envelope, so a start is told no more often. */
const betweenStarts = 4000;

/** Tells the other side of a chat that the user is writing. */
export class Typing extends Family {
  /** When the last start was told, by the ids of chats. */
  readonly #typingSentAt = new Map<string, number>();

  /** A stranger who waits for an answer learns nothing. */
  sendTyping(conversation: Conversation, on: boolean): void {
    const { controls, relayChannel, requests, sealing } = this.app;
    const { accountId: peer, id } = conversation.contact;
    if (!peer || !relayChannel || requests.isRequest(peer)) return;
    if (!sealing.sealedPeer(peer)) relayChannel.typing(peer, on);
    else if (!on || this.#mayStart(id)) {
      const how = { wake: "none", ephemeral: true } as const;
      this.app.aside("typing_fail", controls.sendControl(conversation, { op: "typing", on }, how));
    }
  }

  #mayStart(chat: string): boolean {
    const now = this.app.clock.steady();
    if (now - (this.#typingSentAt.get(chat) ?? -Infinity) < betweenStarts) return false;
    this.#typingSentAt.set(chat, now);
    return true;
  }
}
