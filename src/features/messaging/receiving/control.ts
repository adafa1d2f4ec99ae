import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Json } from "#records/message.ts";

/** What somebody has told beside messages, with its fields as its schema gives them. */
export interface ReceivedControl<Fields = Json> {
  /** The peer who told it. In a copy from another device of the user: the peer who was told. */
  readonly from: string;
  readonly fields: Fields;
  /** When the relay took it. */
  readonly relayAt: number | undefined;
}

export interface ChatControl<Fields = Json> extends ReceivedControl<Fields> {
  /** The chat with the peer. */
  readonly conversation: Conversation;
}

/**
 * What a control does, by who tells it. Nobody else is heard. The sender's next letter waits for the handler, so one that
 * has to wait for somebody else does that aside.
 */
export interface Handlers<Fields> {
  /** Somebody with whom there is a chat. */
  readonly peer?: (app: AppState, control: ChatControl<Fields>) => unknown;
  /** An account with which there is no chat. That may be the user's own. */
  readonly stranger?: (app: AppState, control: ReceivedControl<Fields>) => unknown;
  /** Another device of the user, in a copy of what it told a peer. */
  readonly ownCopy?: (app: AppState, control: ReceivedControl<Fields>) => unknown;
}

/** A row of the table of controls. False when the fields don't fit its schema; then nothing was done. */
export type ControlKind = (app: AppState, control: ReceivedControl, isOwnCopy: boolean) => Promise<boolean>;

export function control<Fields>(
  schema: v.GenericSchema<unknown, Fields>,
  { ownCopy, peer, stranger }: Handlers<Fields>,
): ControlKind {
  return async (app, told, isOwnCopy) => {
    const read = v.safeParse(schema, told.fields);
    if (!read.success) return false;
    const received = { ...told, fields: read.output };
    const conversation = app.conversations.byAccount(told.from);
    if (isOwnCopy) await ownCopy?.(app, received);
    else if (conversation) await peer?.(app, { ...received, conversation });
    else await stranger?.(app, received);
    return true;
  };
}
