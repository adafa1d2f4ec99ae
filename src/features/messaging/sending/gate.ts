import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import { isGone } from "#records/conversation.ts";
import type { Group } from "#records/group.ts";
import type { Json, Message } from "#records/message.ts";

interface Exception {
  /** It includes people who are blocked. */
  readonly despiteBlock: boolean;
  /** For whom it is meant; everybody when this isn't given. */
  readonly holds?: (app: AppState, peer: string) => boolean;
}

/** Why something may go to somebody whom the user hasn't let in. */
const exceptions = {
  /** Without a working session, a stranger's request could never be read. */
  repair: { despiteBlock: false },
  /** Members of a group needn't be each other's contacts. But anybody can put the user into one, so it has to be welcome. */
  member: {
    despiteBlock: false,
    holds: ({ groups }, peer) => groups.sharedWith(peer).some((group) => groups.isWelcome(group)),
  },
  /** What was queued for a group's members leaves also when they, or the user, are out of it by now. */
  groupItem: { despiteBlock: false },
  /** Whoever follows a private Varo by its key asks the Conductor, whom they needn't know. */
  varoKey: { despiteBlock: false },
  /** The quiet switch tells the person whom the user has chosen, while no chat is loaded. */
  alert: { despiteBlock: false },
  /** Who is blocked during a call has to hear that the user is gone from it, or would go on hearing or calling them. */
  lastWord: { despiteBlock: true, holds: ({ groups }, peer) => groups.isFellow(peer) },
  /** Users may take back their own words, also after they have blocked the reader or deleted the chat. */
  unsend: { despiteBlock: true },
} satisfies Record<string, Exception>;

export type GateException = keyof typeof exceptions;

/**
 * Decides who may be told anything, and which messages may still leave. The fan-out asks the first for every envelope, so no sender has to
 * remember to. Whoever sends a message asks the second.
 */
export class Gate extends Family {
  /** The user's own devices, and people with a chat here who are neither blocked nor waiting for an answer. */
  admits(peer: string, exception?: GateException): boolean {
    const { blocks, conversations, relayAccountId, requests } = this.app;
    if (peer === relayAccountId) return true;
    // The official chat is answered on this device, and promises that nothing of it leaves.
    if (this.app.contacts.isOfficial(peer)) return false;
    const claimed: Exception | undefined = exception && exceptions[exception];
    if (blocks.isBlocked(peer)) return claimed?.despiteBlock ?? false;
    if (conversations.byAccount(peer) !== undefined && !requests.isRequest(peer)) return true;
    return claimed !== undefined && (claimed.holds?.(this.app, peer) ?? true);
  }

  /** Whether a member may be told what is said in a group. Where that isn't welcome, only those hear it who may be told anything. */
  admitsIn(group: Group, member: string): boolean {
    return this.admits(member, this.app.groups.isWelcome(group) ? "groupItem" : undefined);
  }

  /**
   * Whether a message may leave, for the first time or again: it is in its chat, and the user hasn't taken it back from the others. Ask right
   * before it goes, since they may do so during any wait. What was just deleted here doesn't leave, though it may yet be brought back.
   */
  mayLeave(chat: string, message: Message): boolean {
    const conversation = this.app.conversations.byId(chat);
    const isTakenBack = message.mine && this.app.takenBack.has(message.wireId ?? "");
    return conversation !== undefined && !isGone(conversation, message) && !isTakenBack;
  }

  /** The body of a control. Whoever gets it by an exception isn't told the user's :Handle. */
  controlBody(peer: string, ctl: Json): Json {
    return { ctl, ...(this.admits(peer) && this.app.outgoing.idWire()) };
  }
}
