import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { Conversation } from "../records/conversation.ts";
import type { Json } from "../records/message.ts";
import type { SendOptions } from "./outgoing.ts";
import { bodyBytes } from "./wire-body.ts";

/** What is sent beside messages: edits, reactions, receipts, typing and the like. */
export class Controls extends Family {
  /** Tells the other side; nothing happens in a chat with nobody on the other side. */
  async sendControl(conversation: Conversation, operation: Json, options?: SendOptions): Promise<void> {
    const { outgoing } = this.app;
    const peer = conversation.contact.accountId;
    if (!peer) return;
    const body = { ctl: operation, ...outgoing.idWire() };
    await outgoing.sealFanOut(peer, bodyBytes(body), options);
  }
  /** `from` is the account that wrote it. */
  async applyControl(_from: string, _operation: Json, _body: Json): Promise<void> {
    unbuilt();
  }
}
