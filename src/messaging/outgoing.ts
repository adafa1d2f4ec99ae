import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { Conversation } from "../records/conversation.ts";
import type { Json, Message } from "../records/message.ts";

export type Wake = "msg" | "none" | "call";

/** How an envelope travels. */
export interface SendOptions {
  /** Whether it may wake the device that it is for. */
  wake?: Wake | undefined;
  /** Worth nothing to a peer who isn't there. */
  ephemeral?: boolean | undefined;
  ring?: boolean | undefined;
  ringEnd?: boolean | undefined;
  cid?: string | undefined;
}

export interface TextOptions {
  fwdHops?: number;
  /** The chat's own timer when it isn't given. */
  msgTtlSec?: number;
  replyToText?: string | undefined;
  replyToWire?: string | undefined;
  viewOnce?: boolean;
}

/** Writes messages and seals them for every device that should read them. */
export class Outgoing extends Family {
  /** Returns once the message lies in its chat; it is sent beside that. */
  sendMessage(_conversation: Conversation, _text: string, _options?: TextOptions): void {
    unbuilt();
  }
  placeMessage(_conversation: Conversation, _message: Message): void {
    unbuilt();
  }
  insertSystemNotice(_conversation: Conversation, _text: string): void {
    unbuilt();
  }
  newWireId(): string {
    unbuilt();
  }
  /** Who writes, as peers may show it: what every body begins with. */
  idWire(): Json {
    unbuilt();
  }
  /** Gives whether an envelope left for at least one device. */
  async sealFanOut(
    _peer: string,
    _body: Uint8Array,
    _options?: SendOptions & { type?: string; onlyDev?: string },
  ): Promise<boolean> {
    unbuilt();
  }
}
