import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { Conversation } from "../records/conversation.ts";
import type { Json } from "../records/message.ts";

/** Opens what arrives and puts it where it belongs. */
export class Incoming extends Family {
  async handleIncoming(_payload: Json): Promise<void> {
    unbuilt();
  }
  alreadyHaveWire(_conversation: Conversation, _wireId: string): boolean {
    unbuilt();
  }
  /** The chat with this account; a new one when there is none. */
  connectedConversationFor(
    _accountId: string,
    _options?: { inbound?: boolean; preAuth?: unknown },
  ): Conversation {
    unbuilt();
  }
}
