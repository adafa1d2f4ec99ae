import { Family } from "#core/family.ts";
import type { Json } from "#records/message.ts";

/** Why something may go to somebody whom the user hasn't let in, and whether that includes people who are blocked. */
const exceptions = {
  /** Without a working session, a stranger's request could never be read. */
  repair: { despiteBlock: false },
  /** Members of a group needn't be each other's contacts. */
  member: { despiteBlock: false },
  /** Users may take back their own words, also after they have blocked the reader or deleted the chat. */
  unsend: { despiteBlock: true },
} as const;

export type GateException = keyof typeof exceptions;

/** Decides who may be told anything. The fan-out asks it for every envelope, so no sender has to remember to. */
export class Gate extends Family {
  /** The user's own devices, and people with a chat here who are neither blocked nor waiting for an answer. */
  admits(peer: string, exception?: GateException): boolean {
    const { blocks, conversations, relayAccountId, requests } = this.app;
    if (peer === relayAccountId) return true;
    if (blocks.isBlocked(peer)) return exception !== undefined && exceptions[exception].despiteBlock;
    return (
      exception !== undefined || (conversations.byAccount(peer) !== undefined && !requests.isRequest(peer))
    );
  }

  /** The body of a control. Whoever gets it by an exception isn't told the user's :Handle. */
  controlBody(peer: string, ctl: Json): Json {
    return { ctl, ...(this.admits(peer) && this.app.outgoing.idWire()) };
  }
}
