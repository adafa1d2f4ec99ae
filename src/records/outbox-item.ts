import type { Json } from "./message.ts";

/** Stands for the account in an item that goes to all members of its chat's group. */
export const wholeGroup = "";

/** Something that has to reach one account, or a group. It is kept until the relay has taken it or refused it for good. */
export interface OutboxItem {
  readonly id: string;
  /** What kind of item it is decides how it is sent, and what `content` holds. */
  readonly kind:
    | "message"
    | "control"
    | "unsend"
    | "read"
    | "copy"
    | "chatPicture"
    | "hiding"
    | "groupState"
    | "lastGroupState";
  /** The id of its chat. Items of one chat for one account leave in the order in which they came. */
  readonly chat: string;
  readonly to: string;
  /** The wire id of the message that it is, or that it is about. */
  readonly wire?: string | undefined;
  readonly content: Json;
  /** It leaves even when its chat has been deleted. */
  readonly outlivesChat: boolean;
}
