import { hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { Pace } from "#core/pace.ts";
import { Serial } from "#core/serial.ts";
import { type Box3, isAccount } from "#crypto/discovery/number-box.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { DiscoveryError } from "#net/api/relay-errors.ts";
import { type Beacon, beaconsOf, knownAccountIn } from "./beacons.ts";
import type { Book } from "./book/address-book.ts";
import { fillTokenCache } from "./token-cache.ts";

/** Somebody who is findable by a number of the address book. */
export interface FoundPerson {
  /** As the address book has it. */
  readonly name: string;
  readonly number: string;
  /** Of a contact. For anybody else "k:" and the hash of their box, which names no account. */
  readonly account: string;
  /** How a hello reaches them. None for a contact. */
  readonly beacon: Beacon | undefined;
  /** How many were found behind this number, and which of them this is, from 1. */
  readonly candidates: number;
  readonly index: number;
  /** What the first contact behind this number is called here. */
  readonly knownAs: string | undefined;
}

export interface Outcome {
  readonly people: readonly FoundPerson[];
  /** How many of the book's numbers could be looked for. The day's budget may end before all of them. */
  readonly checked: number;
  readonly total: number;
  readonly isSpent: boolean;
}

/** Finds out who of the address book is here, without telling the relay a number or which beacons matter. */
export class Lookup extends Family {
  /** Two at once would each have the same numbers signed. */
  readonly #turns = new Serial();
  // What was looked up goes by the address book as it was read: another file, or another country for numbers without a code, gives a new one.
  readonly #complete = new WeakSet<Book>();
  readonly #lastQuietLookup = new WeakMap<Book, number>();

  /** Every number of this book has been looked for, so a hello from any other is not mutual. */
  isComplete(book: Book): boolean {
    return this.#complete.has(book);
  }

  /** Has at most so many new numbers signed. Fails with "offline", with "no_permission" without an address book, or as the relay does. */
  findPeopleIKnow({ most }: { most?: number } = {}): Promise<Outcome> {
    return this.#turns.run(() => this.#find(most));
  }

  /** For hellos that can't be judged yet. At most once an hour, since any stranger can ask for it. */
  async quietLookupForKnocks(book: Book): Promise<void> {
    const now = this.app.clock.now();
    if (now - (this.#lastQuietLookup.get(book) ?? Number.NEGATIVE_INFINITY) < hour) return;
    this.#lastQuietLookup.set(book, now);
    await this.findPeopleIKnow().catch(() => {});
  }

  async #find(most: number | undefined): Promise<Outcome> {
    const { discovery, log, relayAccountId, storeBoot } = this.app;
    if (!relayAccountId) throw new DiscoveryError("offline");
    const whole = await discovery.book.read();
    if (!whole) throw new DiscoveryError("no_permission");
    const book = new Map(whole);
    for (const own of discovery.findable.discoveryOwnNumbers) book.delete(own);

    const { fresh, isSpent, keyFp, keys } = await fillTokenCache(this.app, book, most);
    const beacons = keys.size > 0 ? await beaconsOf(this.app, keys) : new Map<string, Beacon[]>();
    const { linked, people } = await this.#peopleOf(book, beacons);
    // The lock has taken the chats away, and every contact would look like a stranger.
    if (!storeBoot.isOpen) throw new DiscoveryError("offline");
    const checked = keys.size;
    const total = book.size;
    const connected = people.filter(({ beacon }) => !beacon).length;
    const counts = { found: people.length, connected, checked, n: total, fresh, beacons: beacons.size };
    log("discovery", "lookup_done", { ...counts, key: keyFp.slice(0, 8), budget: isSpent || undefined });

    if (total > 0 && checked >= total) this.#complete.add(whole);
    else this.#complete.delete(whole);
    await discovery.links.noteLookup(book, new Set(keys.keys()), linked);
    discovery.knocks.recheckHeldKnocks();
    return { people, checked, total, isSpent: isSpent && checked < total };
  }

  /** Each person once, under the first number that they have. `linked` has the first contact behind each number. */
  async #peopleOf(book: Book, beacons: ReadonlyMap<string, Beacon[]>) {
    const { clock, contacts, conversations, relayAccountId = "" } = this.app;
    const people: FoundPerson[] = [];
    const linked = new Map<string, string>();
    const listed = new Set<string>();
    const nameOf = (account: string | undefined) => {
      const contact = account && conversations.byAccount(account)?.contact;
      return contact ? contacts.contactDisplay(contact) : undefined;
    };
    const pace = new Pace(clock);
    for (const [number, name] of book) {
      const candidates = new Map<string, Beacon | undefined>();
      for (const beacon of beacons.get(number) ?? []) {
        await pace.turn();
        if (isAccount(beacon.box, relayAccountId)) continue;
        const known = knownAccountIn(this.app, beacon.box);
        candidates.set(known ?? strangerIdOf(beacon.box), known ? undefined : beacon);
        if (known && !linked.has(number)) linked.set(number, known);
      }
      for (const [at, [account, beacon]] of [...candidates].entries()) {
        const person = beacon ? b64u(beacon.box.knockPub) : account;
        if (listed.has(person)) continue;
        listed.add(person);
        const knownAs = nameOf(beacon ? linked.get(number) : account);
        people.push({ name, number, account, beacon, candidates: candidates.size, index: at + 1, knownAs });
      }
    }
    return { people, linked };
  }
}

function strangerIdOf({ hash }: Box3): string {
  return `k:${b64u(hash)}`;
}
