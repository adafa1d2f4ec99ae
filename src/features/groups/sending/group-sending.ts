import { Family } from "#core/family.ts";
import type { SendOnce, SendOptions } from "#features/messaging/sending/fan-out.ts";
import type { Parcel } from "#features/messaging/sending/outbox/outbox-kinds.ts";
import type { Posted } from "#features/messaging/sending/roads.ts";
import { bodyBytes } from "#features/messaging/sending/wire-body.ts";
import type { Answer } from "#net/channel/relay-answer.ts";
import { type Group, groupConversationId, isMember, membersExcept } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import { wholeGroup } from "#records/outbox-item.ts";
import { groupMark } from "../state/group-mark.ts";
import { planGroupSend } from "./send-plan.ts";

/** The members who get one envelope under this device's chain, and those who need their own. */
interface Sealed {
  readonly text?: string | undefined;
  readonly sealed: readonly string[];
  readonly pairwise: readonly string[];
}

/** Takes what the user writes in a group to its members: sealed once for all who can read that, pairwise for the rest. */
export class GroupSending extends Family {
  /** Why nothing can be written there, in the words of the chat's notice. */
  refusalFor(group: Group): string | undefined {
    const { relayAccount, relayAccountId } = this.app;
    if (group.ended) return "This group has ended.";
    if (isMember(group, relayAccountId)) return undefined;
    return group.members.some((member) => relayAccount.isFormer(member))
      ? "This group is at the relay that you used before. Make it anew here."
      : "You are no longer a member of this group.";
  }

  /**
   * The other members to whom a message goes. The relay spreads one envelope to many, so the gate is asked here. Whom the user has removed
   * isn't written to while others have yet to hear that again. Whom they have blocked since still hears what they take back.
   */
  recipientsOf(group: Group, { exception }: SendOptions = {}): string[] {
    const { gate, groups, peerDevices, relayAccountId } = this.app;
    const { wishes } = groups.courses.of(group);
    const isRemoved = (member: string) =>
      wishes.some(({ deed: [name, about] }) => name === "remove" && about === member);
    return membersExcept(group, relayAccountId).filter(
      (member) =>
        (exception === "unsend" || gate.admitsIn(group, member)) &&
        !peerDevices.gonePeers.has(member) &&
        !isRemoved(member),
    );
  }

  /**
   * For an item of the outbox. `behind` are members who have yet to get an earlier one pairwise: the group's envelope
   * would overtake that, so they get this one pairwise too. Only those `among` the members get it.
   */
  async groupFanOut(
    groupId: string,
    parcel: Parcel,
    behind: readonly string[],
    among: readonly string[],
  ): Promise<Posted | undefined> {
    const { groups, log, outbox } = this.app;
    const chat = groupConversationId(groupId);
    const isMeant = (member: string) => among.includes(member);
    const isFree = (member: string) =>
      isMeant(member) && !behind.includes(member) && !outbox.hasWaiting(chat, member);
    if (groups.ownChains.gkOn) {
      // States that are just leaving are worth the wait.
      await outbox.flushMembers(chat);
      await this.#handOver(groupId, isFree);
    }
    return groups.inTurn(groupId, async () => {
      const group = groups.groupOf(groupId);
      if (!this.app.storeBoot.isOpen || parcel.options?.isWanted?.() === false) return undefined;
      if (!group || this.#isOver(group, wholeGroup))
        return { answer: Promise.resolve<Answer>("no_recipient") };
      const recipients = this.recipientsOf(group, parcel.options).filter(isMeant);
      const { text, sealed, pairwise } = await this.#seal(group, recipients, parcel.body, isFree);
      log("group", "gk_send", { group: sealed.length, pairwise: pairwise.length });
      return { answer: this.#deliver(text, sealed, parcel.options), singly: pairwise };
    });
  }

  /** For the item that one member has got in the place of the group's envelope. */
  async postToMember(
    groupId: string,
    member: string,
    { body, options }: Parcel,
  ): Promise<Posted | undefined> {
    const { fanOut, groups, storeBoot } = this.app;
    const groupWithThem = () => {
      const group = groups.groupOf(groupId);
      return group && this.recipientsOf(group, options).includes(member) ? group : undefined;
    };
    const group = groupWithThem();
    const isWanted = () => {
      const group = groupWithThem();
      return group !== undefined && !this.#isOver(group, member) && options?.isWanted?.() !== false;
    };
    const how = { ...options, exception: options?.exception ?? "groupItem", isWanted };
    const posted = group && (await fanOut.post(member, bodyBytes({ grp: groupMark(group), ...body }), how));
    if (posted || !storeBoot.isOpen) return posted;
    const left = groupWithThem();
    if (left && !this.#isOver(left, member)) return undefined;
    return { answer: Promise.resolve(left ? "not_member" : "taken") };
  }

  /** The user was removed. What they wrote before leaving or ending the group by themselves still goes out. */
  #isOver(group: Group, to: string): boolean {
    const { outbox } = this.app;
    const chat = groupConversationId(group.id);
    const isLeaving = [wholeGroup, to].some((line) => outbox.hasWaiting(chat, line, "lastGroupState"));
    return this.refusalFor(group) !== undefined && !isLeaving;
  }

  /** For what may get lost, such as who is typing. A control that must arrive goes through `controls.queue`. */
  async sendGroupControl(groupId: string, body: Json, how: SendOnce): Promise<Posted | undefined> {
    const { clock, groups, outgoing, relayChannel } = this.app;
    if (how.late === 0 && !(await relayChannel?.whenCarrying())) return undefined;
    const terms = { until: clock.now() + how.late, isWanted: how.isWanted };
    // Pairwise, each sign of typing would cost as much as this does once.
    if (groups.ownChains.gkOn) await this.#handOver(groupId, () => true);
    const rest = await groups.inTurn(groupId, async () => {
      const group = groups.groupOf(groupId);
      if (!relayChannel || !group || this.refusalFor(group)) return undefined;
      const recipients = this.recipientsOf(group).filter((member) => how.among?.includes(member) ?? true);
      const { text, sealed, pairwise } = await this.#seal(group, recipients, body, () => true);
      if (how.isWanted?.() === false) return undefined;
      const isSent = text !== undefined && relayChannel.sendGroup(itemOf(text, sealed, how), terms);
      const members = isSent ? pairwise : [...sealed, ...pairwise];
      return { body: { grp: groupMark(group), ...body }, isSent, members };
    });
    const singly = rest && (await outgoing.sendOnce(rest.members, rest.body, how));
    return singly ?? (rest?.isSent ? { answer: Promise.resolve("later") } : undefined);
  }

  /** Outside the group's turn, since it waits for the relay. Whoever doesn't get the chain gets the body pairwise. */
  async #handOver(groupId: string, isFree: (member: string) => boolean): Promise<void> {
    const { groups, log } = this.app;
    const lacking = await groups.inTurn(groupId, async () => {
      const group = groups.groupOf(groupId);
      const isReady = this.#readiness(isFree);
      const recipients = group && !this.refusalFor(group) ? this.recipientsOf(group) : [];
      const chain = group && recipients.some(isReady) ? await groups.ownChains.gkChainFor(group) : undefined;
      return chain && { chain, give: planGroupSend(isReady, chain.to, recipients).give };
    });
    if (!lacking?.give.length) return;
    await groups.exchange.give(lacking.chain, lacking.give);
    log("crypto", "gk_give", { to: lacking.give.length });
  }

  /** Within the group's turn, so that nobody who has been removed by now can read it. */
  async #seal(
    group: Group,
    recipients: readonly string[],
    body: Json,
    isFree: (member: string) => boolean,
  ): Promise<Sealed> {
    const { groups, relayAccountId } = this.app;
    const allPairwise = { sealed: [], pairwise: recipients };
    const chain = groups.ownChains.gkOn ? await groups.ownChains.inUse(group) : undefined;
    if (!chain) return allPairwise;
    const { give, pairwise, sealed } = planGroupSend(this.#readiness(isFree), chain.to, recipients);
    // Every member has the chain's keys, and could hand them on as their own. So the body says whose they are.
    const plain = bodyBytes({ grp: groupMark(group), ...body, by: relayAccountId });
    const text = sealed.length > 0 ? await groups.ownChains.seal(chain, plain) : undefined;
    return text === undefined ? allPairwise : { text, sealed, pairwise: [...give, ...pairwise] };
  }

  #readiness(isFree: (member: string) => boolean): (member: string) => boolean {
    return (member) => isFree(member) && this.app.sealing.gk1Ok(member);
  }

  async #deliver(text: string | undefined, to: readonly string[], options?: SendOptions): Promise<Answer> {
    if (text === undefined) return "taken";
    const answer = (await this.app.relayChannel?.deliverGroup(itemOf(text, to, options))) ?? "later";
    return answer === "no_recipient" ? "taken" : answer;
  }
}

function itemOf(ciphertext: string, to: readonly string[], { ephemeral, wake = "none" }: SendOptions = {}) {
  return { to: [...to], ciphertext, type: "seal", wake, ephemeral: ephemeral || undefined };
}
