import { Family } from "#core/family.ts";
import { asObject, readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { Pace } from "#core/pace.ts";
import { RecentMap } from "#core/recent-map.ts";
import { type GroupChainIn, gtag } from "#crypto/groups/group-chain.ts";
import { type GroupWire, groupKeys } from "#crypto/groups/group-keys.ts";
import { fromBase64, fromUtf8, toBase64 } from "#crypto/primitives/encoding.ts";
import type { Arrival, Fate, KeepLetter } from "#features/messaging/receiving/arrival.ts";
import type { KeptLetter } from "#features/messaging/receiving/letter.ts";
import { shortId } from "#platform/log-text.ts";
import type { EarlyArrival } from "#records/early-arrival.ts";
import type { Group } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import type { Expected, GroupKeyRing } from "../chains/key-ring.ts";

/** What only ever travels pairwise. */
const pairwiseKeys = ["ss", "xf", "gsk", "gskq", "grp_meta"];

/** An envelope under a sender's chain, as the relay brought it. */
export interface GroupEnvelope {
  readonly relayId: string | undefined;
  readonly ciphertext: string;
  readonly relayAt: number | undefined;
}

/** What an envelope has turned out to hold. Its chain hasn't moved yet. */
interface Opened extends Expected {
  readonly ring: GroupKeyRing;
  readonly text: string;
  readonly body: Json | undefined;
}

/** Finds the chain that opens a group's envelope, and keeps those for which there is none yet. */
export class GroupEnvelopes extends Family {
  readonly #tags = this.untilLock(new RecentMap<string>(10_000));
  readonly #pace = new Pace(this.app.clock);

  /** The group's envelopes may have come before it did. */
  override groupChanged({ id }: Group): void {
    if (this.hasPending(id)) this.app.groups.exchange.gkAsk(id);
  }

  /** What stands for a group on its envelopes. */
  tagOf(groupId: string): string {
    if (!this.#tags.has(groupId)) this.#tags.set(groupId, toBase64(gtag(groupId)));
    return this.#tags.get(groupId) as string;
  }

  hasPending(groupId: string): boolean {
    return this.#pendingOf(groupId).length > 0;
  }

  /** `caughtUp` settles once all that came before this envelope is dealt with: its hand-over may be among that. */
  async onGroupEnvelope(envelope: GroupEnvelope, caughtUp: () => Promise<void>): Promise<Arrival | Fate> {
    const { conversations, groups, log, storeBoot } = this.app;
    const wire = groupKeys.parse(envelope.ciphertext);
    if (!wire) {
      log("security", "gk_malformed");
      return "done";
    }
    const known = await this.#ringFor(wire);
    const atOnce = known && this.#open(known, known.find(wire.counterTag), wire);
    if (atOnce) return this.#arrivalOf(atOnce, envelope);

    await caughtUp();
    await conversations.deletionsDone();
    const groupId = this.#gkGroupByTag(wire.groupTag);
    if (groupId !== undefined) await groups.inTurn(groupId, () => {});
    const ring = await this.#ringFor(wire);
    const found = ring ? await this.#seek(ring, wire.counterTag) : [];
    const opened = ring && this.#open(ring, found, wire);
    if (opened) return this.#arrivalOf(opened, envelope);
    if (isRepeat(found, wire)) return "done";
    // Behind the lock every group would seem unknown.
    if (!storeBoot.isOpen) return "later";
    if (found[0]) log("security", "gk_open_fail", { peer: shortId(found[0].chain.from) });
    if (groupId === undefined) log("security", "gk_no_group");
    await this.#gkKeep(envelope, wire);
    if (groupId !== undefined) groups.exchange.gkAsk(groupId);
    return "done";
  }

  /** After a start or the lock: the end may have come between a hand-over and the envelopes that waited for it. */
  async resume(): Promise<void> {
    const { groups } = this.app;
    for (const { id } of groups.all.filter(({ id }) => this.hasPending(id))) {
      const { chains } = await groups.receivedChains.ringOf(id);
      for (const sender of new Set(chains.map(({ from }) => from))) this.gkRetryPending(id, sender);
      groups.exchange.gkAsk(id);
    }
  }

  /** Opens the kept envelopes that this member's chains open, ahead of whatever comes from them after this call. */
  gkRetryPending(groupId: string, sender: string): void {
    const { groups, incoming, log } = this.app;
    if (!this.hasPending(groupId)) return;
    const retry = incoming.takeLate(sender, async (take) => {
      const ring = await groups.receivedChains.ringOf(groupId);
      let n = 0;
      for (const kept of this.#pendingOf(groupId)) {
        const found = await this.#seek(ring, fromBase64(kept.tag), sender);
        const ciphertext = found.length > 0 ? await groups.earlyArrivals.textOf(kept) : undefined;
        const wire = groupKeys.parse(ciphertext ?? "");
        const opened = wire && this.#open(ring, found, wire);
        if (opened && (await take(this.#arrivalOf(opened, { relayId: kept.id, relayAt: kept.relayAt })))) n++;
        if (wire && isRepeat(found, wire)) await groups.earlyArrivals.drop([kept]);
      }
      if (n > 0) log("crypto", "gk_opened_late", { n });
    });
    this.app.aside("gk_retry_fail", retry);
  }

  #pendingOf(groupId: string): EarlyArrival[] {
    const tag = this.tagOf(groupId);
    return this.app.groups.earlyArrivals.where(({ group, lacks }) => lacks === "chain" && group === tag);
  }

  #gkGroupByTag(groupTag: Uint8Array): string | undefined {
    const tag = toBase64(groupTag);
    return this.app.groups.all.find(({ id }) => this.tagOf(id) === tag)?.id;
  }

  async #ringFor({ groupTag }: GroupWire): Promise<GroupKeyRing | undefined> {
    const groupId = this.#gkGroupByTag(groupTag);
    return groupId === undefined ? undefined : this.app.groups.receivedChains.ringOf(groupId);
  }

  /** Looks through whole chains, also at what they have opened before. The first look at each takes a while. */
  async #seek(ring: GroupKeyRing, tag: Uint8Array, sender?: string): Promise<readonly Expected[]> {
    const isMeant = ({ from }: GroupChainIn) => sender === undefined || from === sender;
    const expected = ring.find(tag).filter(({ chain }) => isMeant(chain));
    if (expected.length > 0) return expected;
    const found: Expected[] = [];
    // A chain that is handed over meanwhile is looked at too.
    for (const chain of ring.eachChain()) {
      if (!isMeant(chain)) continue;
      await this.#pace.turn();
      const index = chain.seek(tag);
      if (index !== undefined) found.push({ chain, index });
    }
    return found;
  }

  #open(ring: GroupKeyRing, found: readonly Expected[], wire: GroupWire): Opened | undefined {
    for (const { chain, index } of found) {
      const plain = groupKeys.open(chain, index, wire);
      if (!plain) continue;
      const text = orNone(() => fromUtf8(plain)) ?? "";
      const body = readJsonObject(text);
      // Otherwise whoever handed over this chain has only copied it.
      if ((body?.by ?? chain.from) === chain.from) return { ring, chain, index, text, body };
    }
    return undefined;
  }

  #arrivalOf(opened: Opened, { relayAt, relayId }: Omit<GroupEnvelope, "ciphertext">): Arrival {
    return { relayId, from: opened.chain.from, open: (keep) => this.#take(opened, relayAt, keep) };
  }

  /** In its sender's turn. */
  async #take(opened: Opened, relayAt: number | undefined, keep: KeepLetter): Promise<KeptLetter | Fate> {
    const { groups, incoming, log, peerDevices } = this.app;
    const { body, chain, index, ring, text } = opened;
    const { dev: device, from, gid } = chain;
    const isBlocked = await incoming.isFromBlocked(from);
    const isRefused = device !== undefined && (await peerDevices.dlRefusesSender(from, device, relayAt));
    if (isRefused === "later" || (await groups.receivedChains.ringOf(gid)) !== ring) return "later";
    if (isRefused || !ring.has(chain) || chain.isSpent(index)) return "done";

    const isAllowed = asObject(body?.grp)?.id === gid && !pairwiseKeys.some((key) => key in (body ?? {}));
    if (!isAllowed) log("security", "gk_payload_refused", { peer: shortId(from) });
    else if (isBlocked) log("trust", "blocked_drop", { from: shortId(from) });
    const letter = isAllowed && !isBlocked ? { from, device, relayAt, text, underChain: true } : undefined;
    await groups.receivedChains.consume(ring, chain, index, letter && keep(letter));
    return letter ?? "done";
  }

  /** What has no id only mattered when it was sent. */
  async #gkKeep({ ciphertext, relayAt, relayId: id }: GroupEnvelope, wire: GroupWire): Promise<void> {
    const { groups, log } = this.app;
    if (id === undefined) return;
    const group = toBase64(wire.groupTag);
    const tag = toBase64(wire.counterTag);
    await groups.earlyArrivals.keep({ id, lacks: "chain", group, sender: "", tag, relayAt }, ciphertext);
    log("crypto", "gk_kept", { n: groups.earlyArrivals.where(({ lacks }) => lacks === "chain").length });
  }
}

/** Whether an envelope was opened before. */
function isRepeat(found: readonly Expected[], wire: GroupWire): boolean {
  return found.some(({ chain, index }) => chain.isSpent(index) && groupKeys.isSignedBy(chain, wire));
}
