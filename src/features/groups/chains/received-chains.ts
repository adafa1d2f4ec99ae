import { Family } from "#core/family.ts";
import { orNone } from "#core/or-none.ts";
import { Pace } from "#core/pace.ts";
import { GroupChainIn } from "#crypto/groups/group-chain.ts";
import { shortId } from "#platform/log-text.ts";
import type { LetterRow } from "#storage/history/letter-rows.ts";
import { GroupKeyRing } from "./key-ring.ts";

/** Of one member in one group. Each device begins a new one with each start, and nobody says that an old one has ended. */
const mostChains = 16;

/** The chains of other members. One changes in memory only once the change is on the disk. */
export class ReceivedChains extends Family {
  /** By group. A ring is filled when its group's first envelope comes, so the start waits for none. */
  readonly #rings = this.untilLock(new Map<string, Promise<GroupKeyRing>>());
  readonly #pace = new Pace(this.app.clock);

  override async groupForgotten(groupId: string): Promise<void> {
    this.#rings.delete(groupId);
    const rows = await this.app.messageStore.loadSessionsByPrefix(prefixOf(groupId));
    await this.#write([...rows.keys()].map((row) => [row, null]));
  }

  /** Fails while the history is closed. */
  ringOf(groupId: string): Promise<GroupKeyRing> {
    const known = this.#rings.get(groupId);
    if (known) return known;
    const loading = this.#gkLoad(groupId).catch((error) => {
      if (this.#rings.get(groupId) === loading) this.#rings.delete(groupId);
      throw error;
    });
    this.#rings.set(groupId, loading);
    return loading;
  }

  /** Takes a member's chain. One that is held already stays where it stands, however often it is handed over. */
  async take(chain: GroupChainIn): Promise<void> {
    const { from, gid, kid } = chain;
    const ring = await this.ringOf(gid);
    if (ring.chain(from, kid)) return;
    const isOther = ({ dev }: GroupChainIn) => Number(dev !== chain.dev);
    // Otherwise a device that is started often would push out the chain with which another one still writes.
    const theirs = ring.chains
      .filter((held) => held.from === from)
      .sort((one, other) => isOther(one) - isOther(other));
    const outdated = theirs.slice(0, 1 - mostChains);
    await this.#write([rowOf(chain), ...outdated.map(noRowOf)]);
    for (const old of outdated) ring.remove(old);
    ring.put(chain);
    this.app.log("crypto", "gk_chain_in", { peer: shortId(from) });
  }

  /** Gives up the key of a message. That is one write with its letter, which can't be opened a second time. */
  async consume(ring: GroupKeyRing, chain: GroupChainIn, index: number, letter?: LetterRow): Promise<void> {
    const moved = chain.copy();
    moved.consume(index);
    await this.#write([rowOf(moved)], letter);
    chain.consume(index);
    ring.advanced(chain);
  }

  /** For devices that their account doesn't have any more. Chains that name no device stay. */
  async gkDropChainsOf(peer: string, devices: readonly string[]): Promise<void> {
    const { groups, log } = this.app;
    let n = 0;
    for (const { id } of groups.all.filter(({ members }) => members.includes(peer))) {
      const ring = await this.ringOf(id);
      const theirs = ring.chains.filter(({ dev, from }) => from === peer && dev && devices.includes(dev));
      for (const chain of theirs) ring.remove(chain);
      await this.#write(theirs.map(noRowOf));
      n += theirs.length;
    }
    if (n > 0) log("security", "gk_chains_dropped", { peer: shortId(peer), n });
  }

  async #gkLoad(groupId: string): Promise<GroupKeyRing> {
    const { log, messageStore } = this.app;
    const ring = new GroupKeyRing();
    for (const row of (await messageStore.loadSessionsByPrefix(prefixOf(groupId))).values()) {
      await this.#pace.turn();
      const chain = orNone(() => GroupChainIn.fromJson(JSON.parse(row)));
      if (chain) ring.put(chain);
    }
    log("crypto", "gk_loaded", { in: ring.chains.length });
    return ring;
  }

  async #write(rows: readonly Row[], letter?: LetterRow): Promise<void> {
    if (rows.length > 0) await this.app.messageStore.saveSessions(new Map(rows), { letter });
  }
}

/** Null takes the row away. */
type Row = readonly [name: string, state: string | null];

function prefixOf(groupId: string): string {
  return `gk:i:${groupId}|`;
}

function noRowOf({ from, gid, kid }: GroupChainIn): Row {
  return [`${prefixOf(gid)}${from}|${kid}`, null];
}

function rowOf(chain: GroupChainIn): Row {
  return [noRowOf(chain)[0], JSON.stringify(chain.toJson())];
}
