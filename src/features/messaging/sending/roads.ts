import type { AppState } from "#core/hall.ts";
import { asTexts } from "#core/json.ts";
import type { Answer } from "#net/channel/relay-answer.ts";
import { groupIdOf } from "#records/group.ts";
import { type OutboxItem, wholeGroup } from "#records/outbox-item.ts";
import { outboxKinds, type Parcel } from "./outbox/outbox-kinds.ts";
import { bodyBytes } from "./wire-body.ts";

/** A parcel that is on its way. */
export interface Posted {
  readonly answer: Promise<Answer>;
  /** Sends one of its envelopes once more, as it is, if that may still leave. False when the connection has ended under it. */
  readonly again?: (() => Promise<boolean>) | undefined;
  /** Members whom the group's envelope doesn't reach. Each gets an item of their own once this one is taken. */
  readonly singly?: readonly string[];
}

/** How the items of a line travel. */
export interface Road {
  admits(app: AppState, item: OutboxItem): boolean;
  /** `ahead` is what the line has on its way already. Nothing when no envelope was made. */
  post(
    app: AppState,
    item: OutboxItem,
    parcel: Parcel,
    ahead: readonly Posted[],
  ): Promise<Posted | undefined>;
  /** What it means for an item that there is nobody to get it. */
  nobodyThere(app: AppState, item: OutboxItem): Answer;
}

export function roadOf({ chat, kind, to }: OutboxItem): Road {
  if (kind === "read") return toAuthor;
  if (groupIdOf(chat) === undefined || kind === "copy" || kind === "groupState") return toAccount;
  if (kind === "lastGroupState") return to === wholeGroup ? toEachRecipient : toAccount;
  return to === wholeGroup ? toGroup : toMember;
}

const toAccount: Road = {
  admits: ({ gate }, { kind, to }) => gate.admits(to, outboxKinds[kind].exception),
  post: ({ fanOut }, { to }, { body, options }) => fanOut.post(to, bodyBytes(body), options),
  // Whoever has no computer now may have another one tomorrow.
  nobodyThere: ({ peerDevices }, { kind, to }) =>
    kind === "message" && !peerDevices.gonePeers.has(to) ? "later" : "no_recipient",
};

/** Receipts don't wait for an author who is blocked, but are dropped. */
const toAuthor: Road = { ...toAccount, admits: () => true };

/** Who gets it is decided when its turn has come. When it has to go again, nobody joins them who was added meanwhile. */
const toGroup: Road = {
  admits: ({ groups }, { chat }) => !groups.states.isListening(chat),
  post({ groups, outbox }, item, parcel, ahead) {
    const { chat, content } = item;
    const groupId = groupIdOf(chat) ?? "";
    if (outbox.isFirstTry(item)) content.among = [...(groups.groupOf(groupId)?.members ?? [])];
    const behind = ahead.flatMap(({ singly = [] }) => singly);
    return groups.sending.groupFanOut(groupId, parcel, behind, asTexts(content.among));
  },
  nobodyThere: () => "no_recipient",
};

/** An item that goes to each member singly only keeps its place in the group's line. */
const toEachRecipient: Road = {
  admits: () => true,
  post: async (_, { content }) => ({ answer: Promise.resolve("taken"), singly: asTexts(content.recipients) }),
  nobodyThere: () => "taken",
};

/** One member who is gone, removed or blocked doesn't count against the others. */
const toMember: Road = {
  admits: () => true,
  post: ({ groups }, { chat, to }, parcel) => groups.sending.postToMember(groupIdOf(chat) ?? "", to, parcel),
  nobodyThere: () => "taken",
};
