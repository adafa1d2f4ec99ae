import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";

/** Each sealed word costs an envelope, so a start is told no more often. */
const betweenStarts = 4000;
/** How long somebody counts as typing who doesn't say that it is over. */
const typingLasts = 6000;
/** In a larger group it isn't told. */
const mostMembersTold = 16;

const lightly = { late: 0, ephemeral: true } as const;

/** Lets the people in a chat know who is writing. */
export class Typing extends Family {
  /** By the ids of chats. */
  readonly #starts = new OncePer(this.app.clock, betweenStarts);
  /** By the ids of chats, and in a group by member too. */
  readonly #ends = new Map<string, Timer>();

  /** A stranger who waits for an answer learns nothing. */
  sendTyping(conversation: Conversation, on: boolean): void {
    const { controls, gate, relayChannel, sealing } = this.app;
    const { accountId: peer, id } = conversation.contact;
    const tell = () =>
      this.app.aside("typing_fail", controls.sendControl(conversation, { op: "typing", on }, lightly));
    if (conversation.group) {
      if (on && conversation.group.members.length <= mostMembersTold && this.#starts.take(id)) tell();
    } else if (peer && relayChannel && gate.admits(peer)) {
      if (!sealing.sealedPeer(peer)) relayChannel.typing(peer, on);
      else if (!on || this.#starts.take(id)) tell();
    }
  }

  /** A sealed start runs out by itself, so it is told again while the user goes on. */
  keepTyping(conversation: Conversation): void {
    const { contact, group } = conversation;
    if (group || this.app.sealing.sealedPeer(contact.accountId)) this.sendTyping(conversation, true);
  }

  /** What the other side, or this member of a group, has said last counts, and its time begins anew. */
  showTyping(conversation: Conversation, on: boolean, member?: string): void {
    const { contact, typers, typing } = conversation;
    const name = `${contact.id} ${member}`;
    this.#ends.get(name)?.stop();
    this.#ends.delete(name);
    const end = () => this.showTyping(conversation, false, member);
    if (on) this.#ends.set(name, this.app.clock.after(typingLasts, end));
    if (on === (member === undefined ? typing : typers.has(member))) return;
    if (member !== undefined) typers[on ? "add" : "delete"](member);
    conversation.typing = on || typers.size > 0;
    this.app.changed(conversation);
  }
}
