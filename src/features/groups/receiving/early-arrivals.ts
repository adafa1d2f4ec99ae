import { Family } from "#core/family.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Conversation } from "#records/conversation.ts";
import type { EarlyArrival } from "#records/early-arrival.ts";
import { givingWay, keptFor } from "./early-limits.ts";

type NewArrival = Omit<EarlyArrival, "id" | "keptAt" | "size"> & { readonly id?: string };

/**
 * Keeps on the disk what came before something that it needs, within limits: `lacks` says what that is. Only what finds them again is in
 * memory.
 */
export class EarlyArrivals extends Family {
  #kept = new Map<string, EarlyArrival>();

  override async storeOpened(): Promise<void> {
    const { clock, messageStore, storeBoot } = this.app;
    const stored = await messageStore.loadEarly();
    if (!storeBoot.isOpen) return;
    this.#kept = new Map(stored.map((arrival) => [arrival.id, arrival]));
    this.#dropAside(({ keptAt }) => clock.now() - keptAt > keptFor);
  }

  override storeClosed(): void {
    this.#kept = new Map();
  }

  override chatDeleted({ contact, group }: Conversation): void {
    this.#dropAside(({ group: of, lacks, sender }) =>
      group ? lacks === "message" && of === group.id : lacks === "text" && sender === contact.accountId,
    );
  }

  override groupForgotten(groupId: string): void {
    const tag = this.app.groups.envelopes.tagOf(groupId);
    this.#dropAside(({ group }) => group === groupId || group === tag);
  }

  /** In the order in which they came. */
  where(fits: (arrival: EarlyArrival) => boolean): EarlyArrival[] {
    return [...this.#kept.values()].filter(fits);
  }

  /** Keeps what came too early. It can be found from this call on. Fails when it can't be written. */
  async keep(about: NewArrival, text: string): Promise<void> {
    const { clock, messageStore } = this.app;
    const arrival = { id: b64u(randomBytes(12)), ...about, keptAt: clock.now(), size: text.length };
    const kept = this.#kept;
    if (kept.has(arrival.id)) return;
    kept.set(arrival.id, arrival);
    const alike = this.where(({ lacks }) => (lacks === "chain") === (arrival.lacks === "chain"));
    const going = givingWay(alike, this.#knownGroups(), clock.now()).map(({ id }) => id);
    try {
      if (going.includes(arrival.id)) await messageStore.dropEarly(going);
      else await messageStore.keepEarly(arrival, text, going);
    } catch (error) {
      kept.delete(arrival.id);
      throw error;
    }
    for (const id of going) kept.delete(id);
  }

  /** Nothing when it has given way meanwhile. */
  textOf({ id }: EarlyArrival): Promise<string | undefined> {
    return this.app.messageStore.loadEarlyText(id);
  }

  async drop(arrivals: readonly EarlyArrival[]): Promise<void> {
    if (arrivals.length === 0) return;
    await this.app.messageStore.dropEarly(arrivals.map(({ id }) => id));
    for (const { id } of arrivals) this.#kept.delete(id);
  }

  #dropAside(goes: (arrival: EarlyArrival) => boolean): void {
    this.app.aside("early_drop_fail", this.drop(this.where(goes)));
  }

  #knownGroups(): (arrival: EarlyArrival) => boolean {
    const { all, envelopes } = this.app.groups;
    const names = new Set(all.flatMap(({ id }) => [id, envelopes.tagOf(id)]));
    // Of chats of two, only those that are there have any.
    return ({ group, lacks }) => lacks === "text" || names.has(group);
  }
}
