import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { Conversation } from "../records/conversation.ts";
import type { Json } from "../records/message.ts";
import type { SendOptions } from "./outgoing.ts";

/** What is sent beside messages: edits, reactions, receipts, typing and the like. */
export class Controls extends Family {
  async sendControl(_conversation: Conversation, _operation: Json, _options?: SendOptions): Promise<void> {
    unbuilt();
  }
  /** `from` is the account that wrote it. */
  async applyControl(_from: string, _operation: Json, _body: Json): Promise<void> {
    unbuilt();
  }
}
