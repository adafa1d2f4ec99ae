import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";

/** What the list tells a row. All else a bubble reads from its message and the application. */
export interface BubbleProps {
  /** Of an album, the first. */
  message: Message;
  conversation: Conversation;
  onReply: (message: Message) => void;
  /** To a message by its id or wire id; without one, nowhere. */
  onJumpTo: (id: string | undefined) => unknown;
  /** A jump has just ended here. */
  highlighted: boolean;
  searchHit: boolean;
  album: readonly Message[] | undefined;
  albumCount: number;
  albumGone: number;
  /** Without it, a long press opens the menu. */
  onLongPress: (() => void) | undefined;
  selecting: boolean;
}

/** The message that something is done with. */
export interface Target extends Pick<BubbleProps, "message" | "conversation" | "onReply"> {
  /** What the user has marked there, which is copied in place of the whole. */
  marked?: string | undefined;
}
