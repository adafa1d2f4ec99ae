import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";

/** Each sealed word costs an envelope, so a start is told no more often. */
const betweenStarts = 4000;
/** How long somebody counts as typing who doesn't say that it is over. */
const typingLasts = 6000;

/** Lets the two sides of a chat know that the other is writing. */
export class Typing extends Family {
  /** By the ids of chats. */
  readonly #starts = new OncePer(this.app.clock, betweenStarts);
  readonly #ends = new Map<string, Timer>();

  /** A stranger who waits for an answer learns nothing. */
  sendTyping(conversation: Conversation, on: boolean): void {
    const { controls, gate, relayChannel, sealing } = this.app;
    const { accountId: peer, id } = conversation.contact;
    if (!peer || !relayChannel || !gate.admits(peer)) return;
    if (!sealing.sealedPeer(peer)) relayChannel.typing(peer, on);
    else if (!on || this.#starts.take(id)) {
      const how = { wake: "none", ephemeral: true } as const;
      this.app.aside("typing_fail", controls.sendControl(conversation, { op: "typing", on }, how));
    }
  }

  /** A sealed start runs out by itself, so it is told again while the user goes on. */
  keepTyping(conversation: Conversation): void {
    if (this.app.sealing.sealedPeer(conversation.contact.accountId)) this.sendTyping(conversation, true);
  }

  /** What the other side has said last counts, and its time begins anew. */
  showTyping(conversation: Conversation, on: boolean): void {
    const { id } = conversation.contact;
    this.#ends.get(id)?.stop();
    if (on)
      this.#ends.set(
        id,
        this.app.clock.after(typingLasts, () => this.showTyping(conversation, false)),
      );
    if (conversation.typing === on) return;
    conversation.typing = on;
    this.app.changed(conversation);
  }
}
