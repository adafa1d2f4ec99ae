import { Family } from "#core/family.ts";
import { asObject, asText } from "#core/json.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Json } from "#records/message.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import type { SendOnce } from "./fan-out.ts";
import type { Keep } from "./outbox/outbox.ts";
import { addresseeOf, newItem, outboxKinds } from "./outbox/outbox-kinds.ts";
import type { Posted } from "./roads.ts";
import { ToldChanges } from "./told-changes.ts";

export interface QueueOptions {
  /**
   * What the user's other devices are told: the same, nothing, or another control. Whoever doesn't say tells them the same in a
   * group, and nothing in a chat of two.
   */
  siblings?: boolean | Json | undefined;
  /** Writes what the control tells of together with it. Also called where there is nobody to tell. */
  keep?: Keep | undefined;
  /** It also goes to somebody who is blocked, and when the chat is deleted. */
  takesBack?: boolean;
}

/** A control for one person, which needs no chat. */
export interface DirectControl {
  to: string;
  ctl: Json;
  /** Until it has left, `outbox.withdraw("", wire)` takes it out. */
  wire?: string;
  /** It also goes to somebody who is blocked, or whose chat is deleted. */
  takesBack?: boolean;
  /** The user's other devices learn of it. */
  siblings?: boolean;
}

/** What is sent beside messages: edits, reactions, receipts, typing and the like. */
export class Controls extends Family {
  readonly changes = new ToldChanges(this.app);

  override storeClosed(): void {
    this.changes.forget();
  }

  /**
   * Tells the other side what the user has decided, through the outbox: it arrives, and in order. Done once it is on the
   * disk, and fails when it can't be kept. Without a control, only the user's other devices are told.
   */
  async queue(
    conversation: Conversation,
    ctl: Json | undefined,
    { siblings, keep, takesBack = ctl?.op === "unsend" }: QueueOptions = {},
  ): Promise<void> {
    const chat = conversation.contact.id;
    const to = addresseeOf(conversation);
    if (to === undefined) return void (await keep?.([]));
    const kind = takesBack ? "unsend" : "control";
    const about = { chat, to, wire: asText(ctl?.target) };
    const told = siblings === true ? ctl : asObject(siblings);
    if (conversation.group || !told || (ctl && !this.#waitsForUser(to, kind)))
      return this.app.outbox.add([newItem(kind, about, { ctl, siblings })], keep);
    // Behind an item that waits for the user to accept or unblock, their other devices would never hear of it.
    const copy = this.app.outbox.copyOf({ chat, to }, { ctl: told });
    await this.app.outbox.add(ctl ? [newItem(kind, about, { ctl }), ...copy] : copy, keep);
  }

  #waitsForUser(to: string, kind: OutboxItem["kind"]): boolean {
    const { contacts, gate } = this.app;
    return !contacts.isOfficial(to) && !gate.admits(to, outboxKinds[kind].exception);
  }

  /** Queues all of these, or none of them. What one person is told so keeps its order, whatever becomes of their chat. */
  async queueAll(all: readonly DirectControl[]): Promise<void> {
    const itemOf = ({ ctl, siblings, takesBack, to, wire }: DirectControl) =>
      newItem(takesBack ? "unsend" : "control", { chat: "", to, wire }, { ctl, siblings });
    if (all.length > 0) await this.app.outbox.add(all.map(itemOf));
  }

  /** Tells a chat, or an account with which there may be none, what may get lost. */
  sendControl(to: Conversation | string, ctl: Json, how: SendOnce): Promise<Posted | undefined> {
    const { gate, outgoing } = this.app;
    const peer = typeof to === "string" ? to : !to.group && to.contact.accountId;
    return outgoing.sendOnce(to, peer ? gate.controlBody(peer, ctl) : { ctl }, how);
  }
}
