import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { Conversation } from "../records/conversation.ts";
import type { Message } from "../records/message.ts";

/** Sends again what has not left or not arrived. */
export class Outbox extends Family {
  async flushOutbox(): Promise<void> {
    unbuilt();
  }
  async redriveUndelivered(_options?: { onlyPeer?: string; minAgeSec?: number }): Promise<void> {
    unbuilt();
  }
  async resendOpenedElsewhere(_peer: string, _device: string, _since: unknown): Promise<void> {
    unbuilt();
  }
  /** Gives how many of the peer's messages may be tried anew. */
  resetRedriveBudget(_peer: string): number {
    unbuilt();
  }
  outboxStuck(_message: Message): boolean {
    unbuilt();
  }
  retryStuck(_message: Message): void {
    unbuilt();
  }
  canResendUndelivered(_message: Message): boolean {
    unbuilt();
  }
  resendUndelivered(_conversation: Conversation, _message: Message): void {
    unbuilt();
  }
}
