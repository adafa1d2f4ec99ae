import { day, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asObject } from "#core/json.ts";
import { OncePer } from "#core/once-per.ts";
import { orNone } from "#core/or-none.ts";
import {
  distributionOf,
  type EndedChain,
  GroupChainIn,
  type GroupChainOut,
  isOld,
} from "#crypto/groups/group-chain.ts";
import type { Letter } from "#features/messaging/receiving/letter.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import type { Timer } from "#platform/clock.ts";
import { shortId } from "#platform/log-text.ts";
import { type Group, isMember } from "#records/group.ts";
import { isDeviceName, isKeyId } from "#records/wire-names.ts";
import { groupMark } from "../state/group-mark.ts";

const askPause = 10 * minute;
const answerPause = minute;
const tellPause = day;

/** How members come by each other's sender chains ("gk", for group keys). All of it travels pairwise. */
export class ChainExchange extends Family {
  readonly #asks = this.untilLock(new OncePer(this.app.clock, askPause));
  readonly #answers = new OncePer(this.app.clock, answerPause);
  readonly #tellings = new OncePer(this.app.clock, tellPause);
  /** Accounts from which something didn't open lately. */
  readonly #unopened = new OncePer(this.app.clock, askPause);
  /** By group, until it is looked at whether asking has helped. */
  readonly #secondAsks = new Map<string, Timer>();

  override storeClosed(): void {
    for (const timer of this.#secondAsks.values()) timer.stop();
    this.#secondAsks.clear();
  }

  /** Sends a chain to members, and notes who has it: those for whom the relay has taken it. Gives how many they are. */
  async give(chain: GroupChainOut, members: readonly string[]): Promise<number> {
    const { groups } = this.app;
    const isTaken = await Promise.all(members.map((member) => this.#handOver(chain.gid, chain, member)));
    const holders = members.filter((_, place) => isTaken[place]);
    await groups.inTurn(chain.gid, () => groups.ownChains.noteHolders(chain, holders));
    return holders.length;
  }

  async #handOver(groupId: string, chain: EndedChain, member: string): Promise<boolean> {
    const { devices, gate, groups, outgoing } = this.app;
    const group = groups.groupOf(groupId);
    if (!group) return false;
    const body = { grp: groupMark(group), gsk: distributionOf(chain, devices.deviceId) };
    const isWanted = () => isMember(group, member) && gate.admitsIn(group, member);
    return outgoing.sealFanOut(member, body, { exception: "groupItem", isWanted });
  }

  /** A member hands over their chain. */
  async gkOnDistribution({ id }: Group, { body, device, from }: Letter): Promise<void> {
    const { groups, log } = this.app;
    const gsk = asObject(body.gsk);
    // The session knows better which device wrote: one that named another would outlast its own removal.
    const chain = orNone(() =>
      GroupChainIn.fromDistribution(id, from, { ...gsk, dev: device ?? gsk?.dev }, this.app.clock.now()),
    );
    if (!chain || !isKeyId(chain.kid) || (chain.dev !== undefined && !isDeviceName(chain.dev)))
      return log("crypto", "gk_dist_bad");
    await groups.receivedChains.take(chain);
    this.#unopened.forget(from);
    groups.envelopes.gkRetryPending(id, from);
  }

  /** What didn't open may have been a chain. */
  noteUnopened(peer: string): void {
    this.#unopened.note(peer);
  }

  /** An envelope of this group waits for its chain. If it still does after the pause, everybody is asked once more. */
  gkAsk(groupId: string): void {
    const { clock, groups } = this.app;
    const hasAskedBefore = this.#secondAsks.has(groupId);
    if (this.#asks.take(groupId)) this.app.aside("gk_ask_fail", this.#ask(groupId, hasAskedBefore));
    if (hasAskedBefore) return;
    const askAgain = async () => {
      this.#secondAsks.delete(groupId);
      if (groups.envelopes.hasPending(groupId) && this.#asks.take(groupId)) await this.#ask(groupId, true);
    };
    this.#secondAsks.set(
      groupId,
      clock.after(askPause, () => this.app.aside("gk_ask_fail", askAgain())),
    );
  }

  /**
   * Asks for a chain that is missing, and nobody can tell whose it is. It is most likely that of somebody whose hand-over didn't open, or
   * else of somebody of whom none from the last week is held: after a long absence that is everybody. When a member's data folder was set
   * back, all others miss that one chain, and would else all ask each other.
   */
  async #ask(groupId: string, everybody: boolean): Promise<void> {
    const { clock, groups, log, outgoing } = this.app;
    const group = groups.groupOf(groupId);
    if (!group || groups.sending.refusalFor(group)) return;
    const { chains } = await groups.receivedChains.ringOf(groupId);
    const known = new Set(chains.filter((chain) => !isOld(chain, clock.now())).map(({ from }) => from));
    const others = groups.sending.recipientsOf(group);
    const unopened = others.filter((member) => this.#unopened.isRecent(member));
    const unknown = others.filter((member) => !known.has(member));
    const likely = [unopened, unknown].find(({ length }) => length > 0);
    const asked = everybody || !likely ? others : likely;
    const body = { grp: groupMark(group), gskq: { v: 1 } };
    if (await outgoing.sendOnce(asked, body, { late: noLimit }))
      log("crypto", "gk_ask", { to: asked.length });
    // Nobody could be asked, such as strangers whose group the user hasn't accepted yet. Once they can be, no pause may hold it up.
    else this.#asks.forget(groupId);
  }

  /** A member asks for chains. Called within the group's turn. No new chain is begun just to answer with it. */
  async gkOnAsk(group: Group, { from }: Letter): Promise<void> {
    const { groups } = this.app;
    if (groups.sending.refusalFor(group) || !groups.ownChains.gkOn) return;
    const chain = await groups.ownChains.inUse(group);
    if (!chain || !this.#answers.take(`${group.id}|${from}`)) return;
    this.app.aside("gk_answer_fail", this.#giveAll(chain, from));
  }

  /** The session with a member was renewed, since something in it didn't open: that may have been a chain. */
  async giveAgain(member: string): Promise<void> {
    for (const chain of this.app.groups.ownChains.heldBy(member)) await this.#giveAll(chain, member);
  }

  async #giveAll(chain: GroupChainOut, member: string): Promise<void> {
    for (const earlier of chain.earlier) await this.#handOver(chain.gid, earlier, member);
    if ((await this.give(chain, [member])) > 0)
      this.app.log("crypto", "gk_answer", { peer: shortId(member) });
  }

  /** A member writes pairwise, maybe only because they don't know that this device reads chains. */
  gkTell(peer: string): void {
    const { contacts, log, relayChannel, sealing } = this.app;
    const isOffered = relayChannel?.settings.groupSenderKeys === true;
    if (!isOffered || contacts.isOfficial(peer) || !this.#tellings.take(peer)) return;
    this.app.aside("seal_announce_fail", sealing.announceSealedAgain(peer));
    log("crypto", "gk_tell", { peer: shortId(peer) });
  }
}
