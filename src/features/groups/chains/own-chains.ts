import { Family } from "#core/family.ts";
import { orNone } from "#core/or-none.ts";
import {
  chainOutFromJson,
  chainOutToJson,
  endedWith,
  type GroupChainOut,
  isWorn,
} from "#crypto/groups/group-chain.ts";
import { groupKeys } from "#crypto/groups/group-keys.ts";
import { logError } from "#platform/log-error.ts";
import { type Group, isMember } from "#records/group.ts";

/** A chain serves one set of members: whoever joins can't read what came before, nor whoever leaves what follows. */
function gkRoster({ members }: Group): string {
  return members.toSorted().join(",");
}

/** This device's sending chain in each group. All but `gkOn` and `gkRekeyGroups` is called within the group's turn. */
export class OwnChains extends Family {
  /** By group. One is read from the history when it is first needed. */
  #chains = new Map<string, GroupChainOut | undefined>();
  /**
   * The ids of those that were begun since the start. Nothing more is written under others: if the data folder was set
   * back in between, members have used up their next keys, and would take each message for a repeat.
   */
  readonly #fresh = new Set<string>();

  override storeClosed(): void {
    this.#chains = new Map();
  }

  /** The others refuse a chain from somebody who is out. If the user is let in again, it would count as handed over. */
  override async groupChanged(group: Group): Promise<void> {
    if (!isMember(group, this.app.relayAccountId))
      await this.app.aside("gk_rekey_fail", this.#drop(group.id));
  }

  override async groupForgotten(groupId: string): Promise<void> {
    await this.#drop(groupId);
  }

  /** Whether anything is sent under chains now. */
  get gkOn(): boolean {
    const { devices, relayChannel } = this.app;
    const isOffered = relayChannel?.settings.groupSenderKeys === true && relayChannel.supportsGroup;
    return isOffered && devices.deviceId !== undefined;
  }

  /** The one that was made for the members of today, worn or not. */
  async inUse(group: Group): Promise<GroupChainOut | undefined> {
    const chain = await this.#chainOf(group.id);
    return chain?.roster === gkRoster(group) ? chain : undefined;
  }

  /** The chains with which something may have been written since the start, and which this member was handed. */
  heldBy(member: string): GroupChainOut[] {
    const chains = [...this.#chains.values()].filter((chain) => chain !== undefined);
    return chains.filter((chain) => this.#isUsable(chain) && chain.to.has(member));
  }

  /** The one for the next message, which may be a new one. Nothing when that can't be kept. */
  async gkChainFor(group: Group): Promise<GroupChainOut | undefined> {
    const { clock, log } = this.app;
    const now = clock.now();
    const present = await this.inUse(group);
    if (present && this.#isUsable(present)) return present;
    const earlier = present ? endedWith(present, now) : [];
    const chains = this.#chains;
    const chain = groupKeys.newChain(group.id, gkRoster(group), now, earlier);
    if (!(await this.#save(chain))) return undefined;
    this.#fresh.add(chain.kid);
    chains.set(group.id, chain);
    log("crypto", "gk_chain_new", { members: group.members.length });
    return chain;
  }

  /** Nothing unless the chain's next step is on the disk: after a restart, two messages would get the same key. */
  async seal(chain: GroupChainOut, plain: Uint8Array): Promise<string | undefined> {
    if (!this.#isPresent(chain) || !this.#isUsable(chain)) return undefined;
    const text = groupKeys.seal(chain, plain);
    return (await this.#save(chain)) ? text : undefined;
  }

  async noteHolders(chain: GroupChainOut, members: readonly string[]): Promise<void> {
    for (const member of members) chain.to.add(member);
    if (this.#isPresent(chain)) await this.#save(chain);
  }

  /** Ends the chains of these groups, so that the next message in each begins a new one. Gives how many there were. */
  async gkRekeyGroups(isMeant: (group: Group) => boolean): Promise<number> {
    const { groups } = this.app;
    const ended = groups.all.filter(isMeant).map(({ id }) => groups.inTurn(id, () => this.#drop(id)));
    return (await Promise.all(ended)).filter(Boolean).length;
  }

  #isUsable(chain: GroupChainOut): boolean {
    return this.#fresh.has(chain.kid) && !isWorn(chain, this.app.clock.now());
  }

  /** Whether a chain is still in use: it wasn't replaced, ended or taken out of memory during a wait. */
  #isPresent(chain: GroupChainOut): boolean {
    return this.#chains.get(chain.gid) === chain;
  }

  async #chainOf(groupId: string): Promise<GroupChainOut | undefined> {
    const chains = this.#chains;
    if (!chains.has(groupId)) {
      const row = await this.app.messageStore.loadSession(rowOf(groupId));
      chains.set(groupId, row === undefined ? undefined : orNone(() => chainOutFromJson(JSON.parse(row))));
    }
    return this.#chains.get(groupId);
  }

  async #drop(groupId: string): Promise<boolean> {
    if (!(await this.#chainOf(groupId))) return false;
    this.#chains.set(groupId, undefined);
    await this.app.messageStore.deleteSession(rowOf(groupId));
    return true;
  }

  async #save(chain: GroupChainOut): Promise<boolean> {
    const { log, messageStore } = this.app;
    try {
      await messageStore.saveSessions(new Map([[rowOf(chain.gid), JSON.stringify(chainOutToJson(chain))]]));
      return true;
    } catch (error) {
      logError(log, "gk_save_fail", error);
      return false;
    }
  }
}

function rowOf(groupId: string): string {
  return `gk:o:${groupId}`;
}
