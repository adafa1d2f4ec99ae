import { ctag, type GroupChainIn } from "#crypto/groups/group-chain.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";

/** One message of a chain. */
export interface Expected {
  readonly chain: GroupChainIn;
  readonly index: number;
}

/** The chains that other members have handed over for one group, and the tags of the messages that they may send next. */
export class GroupKeyRing {
  /** With the tags of each by index. The newest chain comes last. */
  readonly #chains = new Map<GroupChainIn, Map<number, string>>();
  /** Several for one tag when a member passes off somebody's chain as their own. */
  readonly #expect = new Map<string, readonly Expected[]>();

  get chains(): GroupChainIn[] {
    return [...this.#chains.keys()];
  }

  /** Gives each chain, also those that are put in while the caller waits between two. */
  eachChain(): Iterable<GroupChainIn> {
    return this.#chains.keys();
  }

  has(chain: GroupChainIn): boolean {
    return this.#chains.has(chain);
  }

  chain(sender: string, kid: string): GroupChainIn | undefined {
    return this.chains.find((chain) => chain.from === sender && chain.kid === kid);
  }

  put(chain: GroupChainIn): void {
    this.#chains.set(chain, new Map());
    this.advanced(chain);
  }

  remove(chain: GroupChainIn): void {
    this.#reindex(chain, new Set());
    this.#chains.delete(chain);
  }

  /** The chain has given up a key. */
  advanced(chain: GroupChainIn): void {
    this.#reindex(chain, new Set(chain.expected()));
  }

  find(messageTag: Uint8Array): readonly Expected[] {
    return this.#expect.get(toBase64(messageTag)) ?? [];
  }

  /** Computes only the tags that are new: one for each message that comes in order. */
  #reindex(chain: GroupChainIn, indexes: ReadonlySet<number>): void {
    const tags = this.#chains.get(chain);
    if (!tags) return;
    for (const [index, tag] of tags) {
      if (indexes.has(index)) continue;
      tags.delete(index);
      const others = this.#expect.get(tag)?.filter((expected) => expected.chain !== chain);
      if (others?.length) this.#expect.set(tag, others);
      else this.#expect.delete(tag);
    }
    for (const index of indexes) {
      if (tags.has(index)) continue;
      const tag = toBase64(ctag(chain.tk, index));
      tags.set(index, tag);
      this.#expect.set(tag, (this.#expect.get(tag) ?? []).concat({ chain, index }));
    }
  }
}
