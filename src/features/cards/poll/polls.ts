import { Family } from "#core/family.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { ballotToken } from "#crypto/identity/identity-codes.ts";
import { fromBase64 } from "#crypto/primitives/encoding.ts";
import { nextTime } from "#features/messaging/receiving/control.ts";
import { castVote, decodePoll, encodePoll, mostPollOptions, votedAt } from "#records/cards/poll.ts";
import type { Conversation } from "#records/conversation.ts";
import { isAdmin, pollsAdminsOnly } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import { changeCard, currentCard } from "../change-card.ts";
import { sendCard } from "../send-card.ts";

/** Polls in groups, and the user's votes. */
export class Polls extends Family {
  /** Slow to derive. They go with the identity, which the lock takes out of memory. */
  readonly #ballotKeys = new WeakMap<VelmuraIdentity, Uint8Array>();

  canCreatePoll({ group }: Conversation): boolean {
    const { groups, relayAccountId } = this.app;
    if (!group || groups.sending.refusalFor(group)) return false;
    return !(group.flags & pollsAdminsOnly) || isAdmin(group, relayAccountId);
  }

  /** Gives whether there is a poll. */
  async createGroupPoll(
    conversation: Conversation,
    asked: string,
    offered: readonly string[],
    anonymous = false,
    name = "",
  ): Promise<boolean> {
    const question = asked.trim();
    const options = offered.map((option) => option.trim()).filter(Boolean);
    if (!this.canCreatePoll(conversation) || !question) return false;
    if (options.length < 2 || options.length > mostPollOptions) return false;
    const text = encodePoll({ question, options, anonymous, name: name.trim(), votes: new Map() });
    const poll = await sendCard(this.app, conversation, "poll", text);
    if (poll) this.app.log("group", "poll_create", { wire: poll.wireId, opts: options.length });
    return poll !== undefined;
  }

  /** Choosing the same option again withdraws the vote. */
  async votePoll(conversation: Conversation, message: Message, index: number): Promise<void> {
    const { groups, log, messageStore, relayAccountId } = this.app;
    const groupId = conversation.group?.id;
    const { mediaKind, wireId } = message;
    if (!groupId || !relayAccountId || mediaKind !== "poll" || !wireId || index < 0) return;
    // A vote names its poll by the wire id alone. One on a member's forgery would count in the poll whose id that took.
    const first = await messageStore.messageByWire(conversation.contact.id, wireId, undefined);
    if (first?.id !== message.id) return;
    // The members' votes are counted within the group's turn too, so none overwrites another.
    await groups.inTurn(groupId, async () => {
      const [group, poll] = [groups.groupOf(groupId), await currentCard(this.app, conversation, message)];
      if (!group || groups.sending.refusalFor(group) || !poll) return;
      const anon = decodePoll(poll.text).anonymous;
      const retract = this.myPollVote(poll) === index;
      const choice = { opt: retract ? -1 : index, tok: anon ? this.#ballotToken(poll) : undefined };
      const at = nextTime(this.app, votedAt(poll, relayAccountId, choice));
      const cast = castVote({ ...poll, changedAt: new Map(poll.changedAt) }, relayAccountId, choice, { at });
      if (!cast) return;
      const [text, change] = cast;
      await changeCard(this.app, conversation, poll, text, { op: "poll_vote", ...choice, at }, change);
      log("group", "poll_vote", { retract, anon });
    });
  }

  /** The index of the option that the user has chosen, or -1. */
  myPollVote(message: Message): number {
    const { anonymous, votes } = decodePoll(message.text);
    const key = anonymous ? this.#ballotToken(message) : this.app.relayAccountId;
    return key === undefined ? -1 : (votes.get(key) ?? -1);
  }

  /** The same on all devices of the account. A vote from before it moved to new words stays under the token that it was cast with. */
  #ballotToken({ text, wireId = "" }: Message): string | undefined {
    const { formerKeys, identity } = this.app;
    if (!identity) return undefined;
    const key = this.#ballotKeys.get(identity) ?? identity.ballotKey();
    this.#ballotKeys.set(identity, key);
    const { votes } = decodePoll(text);
    const former = formerKeys.all.map(({ ballot }) => fromBase64(ballot));
    const [token = "", ...earlier] = [key, ...former].map((one) => ballotToken(one, wireId));
    return [token, ...earlier].find((one) => votes.has(one)) ?? token;
  }
}
