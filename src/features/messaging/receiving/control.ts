import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import { asObject } from "#core/json.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Group } from "#records/group.ts";
import { type ChangeTimes, type Moment, madeAt, nextAfter } from "#records/last-change.ts";
import { changeable, type Json } from "#records/message.ts";
import { maybe, time } from "../kinds/wire-fields.ts";

/** What somebody has told beside messages, with its fields as its schema gives them. */
export interface ReceivedControl<Fields = Json> {
  /** The peer who told it. In a copy from another device of the user: the peer who was told. */
  readonly from: string;
  /** Which of the peer's devices told it, if that is known. */
  readonly device?: string | undefined;
  /** It came in a session that began with that device's certificate. */
  readonly certified?: boolean | undefined;
  readonly fields: Fields;
  /** When the relay took it. */
  readonly relayAt: number | undefined;
}

export interface ChatControl<Fields = Json> extends ReceivedControl<Fields> {
  /** The chat with the peer. */
  readonly conversation: Conversation;
  /** The user has done it, on another device. */
  readonly isOwnCopy: boolean;
}

/** Told in a group. `from` is the member, or the user when it is a copy from another of their devices. */
export interface GroupControl<Fields = Json> extends ChatControl<Fields> {
  readonly group: Group;
}

/** Why something can't be done yet: in a group, a newer state may give its sender the right, or a message may follow. */
export type Lack = { readonly lacks: "state" } | { readonly lacks: "message"; readonly wire: string };

/** When something was changed, as `last-change.ts` compares it. */
export function timeOf(
  { connection }: AppState,
  { fields, relayAt }: ReceivedControl<{ at?: number | undefined }>,
): Moment {
  return madeAt(fields.at, relayAt, connection.sharedNow);
}

/**
 * The time for a change that is made here, where `last` is when the same thing was changed before. By a clock that is days ahead, no change
 * of anybody else would count until then.
 */
export function nextTime({ connection }: AppState, last: number | undefined): number {
  const { isClockDoubtful, sharedNow, toldByRelay } = connection;
  return nextAfter(last, isClockDoubtful ? sharedNow : Math.min(sharedNow, toldByRelay));
}

/** For a text that was edited before it came: an older edit may follow it. */
export function editTimes({ connection }: AppState, { ets }: Json, relayAt: number | undefined): ChangeTimes {
  const editedAt = v.parse(maybe(time), ets);
  if (editedAt === undefined) return new Map();
  return new Map([[changeable.text, madeAt(editedAt, relayAt, connection.sharedNow).at]]);
}

/**
 * What a control does, by who tells it. Nobody else is heard. The sender's next letter waits for the handler, so one that
 * has to wait for somebody else does that aside. One that gives a `Lack` is called again once that may be there.
 */
export interface Handlers<Fields> {
  /** Somebody with whom there is a chat. */
  readonly peer?: (app: AppState, control: ChatControl<Fields>) => unknown;
  /** An account with which there is no chat. That may be the user's own. */
  readonly stranger?: (app: AppState, control: ReceivedControl<Fields>) => unknown;
  /** Another device of the user, in a copy of what it told a peer. */
  readonly ownCopy?: (app: AppState, control: ReceivedControl<Fields>) => unknown;
  /** A member of a group, within its turn. */
  readonly member?: (app: AppState, control: GroupControl<Fields>) => Promise<Lack | undefined> | undefined;
}

/** The way by which a control came. Without either, it is a peer's. */
export interface Way {
  readonly isOwnCopy?: boolean;
  readonly inGroup?: Pick<GroupControl, "conversation" | "group">;
}

/** A row of the table of controls. "malformed" when the fields don't fit its schema; then nothing was done. */
export type ControlKind = (
  app: AppState,
  control: ReceivedControl,
  way: Way,
) => Promise<Lack | "malformed" | undefined>;

export function control<Fields>(
  schema: v.GenericSchema<unknown, Fields>,
  { member, ownCopy, peer, stranger }: Handlers<Fields>,
): ControlKind {
  return async (app, told, { inGroup, isOwnCopy = false }) => {
    const read = v.safeParse(schema, told.fields);
    if (!read.success) return "malformed";
    const received = { ...told, fields: read.output };
    if (inGroup) return member?.(app, { ...received, ...inGroup, isOwnCopy });
    const conversation = app.conversations.byAccount(told.from);
    if (!isOwnCopy && !conversation) return void (await stranger?.(app, received));
    const outcome = isOwnCopy
      ? await ownCopy?.(app, received)
      : conversation && (await peer?.(app, { ...received, conversation, isOwnCopy }));
    return isLack(outcome) ? outcome : undefined;
  };
}

function isLack(outcome: unknown): outcome is Lack {
  return asObject(outcome)?.lacks !== undefined;
}
