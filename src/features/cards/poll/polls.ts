import { Family } from "#core/family.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { ballotToken } from "#crypto/identity/identity-codes.ts";
import { fromBase64 } from "#crypto/primitives/encoding.ts";
import { nextTime } from "#features/messaging/receiving/control.ts";
import {
  castVote,
  decodePoll,
  encodePoll,
  mostPollOptions,
  type Vote,
  votedAt,
} from "#records/cards/poll.ts";
import type { Conversation } from "#records/conversation.ts";
import { isAdmin, pollsAdminsOnly } from "#records/group.ts";
import { changeable, type Message } from "#records/message.ts";
import { changeCard, currentCard } from "../change-card.ts";
import { sendCard } from "../send-card.ts";

/** The others couldn't tell for which poll it was. */
const uncountable = "Votes on this poll can’t be counted. Ask for a new one.";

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

  /** Choosing the same option again withdraws the vote. Gives why it can't be cast. */
  async votePoll(conversation: Conversation, message: Message, index: number): Promise<string | undefined> {
    const { groups, log, messageStore, relayAccountId } = this.app;
    const groupId = conversation.group?.id;
    const { mediaKind, wireId } = message;
    if (!groupId || !relayAccountId || mediaKind !== "poll" || index < 0) return undefined;
    if (!wireId) return uncountable;
    // A vote names its poll by the wire id alone. One on a member's forgery would count in the poll whose id that took.
    const first = await messageStore.messageByWire(conversation.contact.id, wireId, undefined);
    if (first?.id !== message.id) return uncountable;
    // The members' votes are counted within the group's turn too, so none overwrites another.
    return groups.inTurn(groupId, async () => {
      const group = groups.groupOf(groupId);
      const poll = await currentCard(this.app, conversation, message);
      const refusal = group && groups.sending.refusalFor(group);
      if (!group || refusal || !poll) return refusal;
      const anon = decodePoll(poll.text).anonymous;
      const retract = this.myPollVote(poll) === index;
      const [tok, ...others] = anon ? this.#ballotTokens(poll) : [];
      for (const other of others)
        await this.#cast(conversation, poll, relayAccountId, { opt: -1, tok: other });
      const choice = { opt: retract ? -1 : index, tok };
      if (!(await this.#cast(conversation, poll, relayAccountId, choice))) return uncountable;
      log("group", "poll_vote", { retract, anon });
      return undefined;
    });
  }

  /** Gives whether it counts. */
  async #cast(conversation: Conversation, poll: Message, voter: string, choice: Vote): Promise<boolean> {
    const at = nextTime(this.app, votedAt(poll, voter, choice));
    const cast = castVote({ ...poll, changedAt: new Map(poll.changedAt) }, voter, choice, { at });
    if (!cast) return false;
    const [text, change] = cast;
    await changeCard(this.app, conversation, poll, text, { op: "poll_vote", ...choice, at }, change);
    return true;
  }

  /** The index of the option that the user has chosen, or -1. */
  myPollVote(message: Message): number {
    const { anonymous, votes } = decodePoll(message.text);
    const key = anonymous ? this.#ballotTokens(message)[0] : this.app.relayAccountId;
    return key === undefined ? -1 : (votes.get(key) ?? -1);
  }

  /** What the user has chosen in a poll, or withdrawn, and when: for whoever has missed it. */
  votesCastIn(poll: Message): [at: number, choice: Vote][] {
    const { relayAccountId = "" } = this.app;
    const { anonymous, votes } = decodePoll(poll.text);
    const keys = anonymous ? this.#ballotTokens(poll) : [relayAccountId];
    return keys.flatMap((key): [number, Vote][] => {
      const at = poll.changedAt.get(changeable.vote(key));
      return at === undefined ? [] : [[at, { opt: votes.get(key) ?? -1, tok: anonymous ? key : undefined }]];
    });
  }

  /**
   * The tokens under which the account's votes in a poll are cast: the same on all of its devices. A vote from before it moved to new words
   * stays under the token that it was cast with. There is a second one where a device voted without knowing of the move.
   */
  #ballotTokens({ text, wireId = "" }: Message): string[] {
    const { formerKeys, identity } = this.app;
    if (!identity) return [];
    const key = this.#ballotKeys.get(identity) ?? identity.ballotKey();
    this.#ballotKeys.set(identity, key);
    const { votes } = decodePoll(text);
    const former = formerKeys.all.map(({ ballot }) => fromBase64(ballot));
    const tokens = [key, ...former].map((one) => ballotToken(one, wireId));
    const used = tokens.filter((one) => votes.has(one));
    return used.length > 0 ? used : tokens.slice(0, 1);
  }
}
