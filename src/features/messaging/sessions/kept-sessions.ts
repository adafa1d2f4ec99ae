import { orNone } from "#core/or-none.ts";
import { RatchetSession } from "#crypto/sessions/session.ts";
import { isOver, unlessOver } from "#platform/over.ts";
import type { Platform } from "#platform/platform.ts";
import type { OpenedEnvelope } from "#storage/history/session-rows.ts";
import { type Opening, readOpening, writeOpening } from "./opening.ts";

type Store = Pick<ReturnType<Platform["messageStore"]>, "loadSession" | "saveSessions" | "wasAnswered">;

/** Null takes one away; what isn't named stays. A new session in use makes the one that was there the previous one. */
export interface SessionChange {
  live?: RatchetSession | null;
  previous?: RatchetSession | null;
  /** Begun beside the one in use, to see whether the peer can have such; or the last but one, once such a session is in use. */
  trial?: RatchetSession | null;
  /** The opening with which `live` was just begun. It is kept until the relay has taken it. */
  first?: Opening | null | undefined;
}

/**
 * The session of each address; the one before it, which still opens what was on its way when it was replaced; and one that is only
 * tried. No other change may cost that one: its first envelope has left, and the peer may go on in it. Also behind the lock, since
 * an alert may leave there: nothing is found then, and what can't be written is kept until it can.
 */
export class KeptSessions {
  readonly live = new Map<string, RatchetSession>();
  readonly previous = new Map<string, RatchetSession>();
  readonly trials = new Map<string, RatchetSession>();
  /** First envelopes that the relay hasn't taken yet, by address. */
  readonly #firsts = new Map<string, Opening>();
  /** Changed while the history was closed. */
  readonly #unwritten = new Set<string>();

  constructor(private readonly store: Store) {}

  /** For the lock. One that isn't on the disk yet stays, or its next message would have the key of the last. */
  forget(): void {
    this.previous.clear();
    this.trials.clear();
    for (const address of this.live.keys()) if (!this.#unwritten.has(address)) this.live.delete(address);
  }

  async session(address: string): Promise<RatchetSession | undefined> {
    const live = this.live.get(address);
    if (live && this.#unwritten.has(address)) await this.keep(address, { live });
    if (live) return live;
    const stored = await this.#find(this.live, address, address);
    const first = stored?.unanswered ? await this.#load(firstOf(address)) : undefined;
    if (first === undefined) this.#firsts.delete(address);
    else this.#firsts.set(address, readOpening(first));
    return stored;
  }

  /** How a session in memory was begun, while the relay hasn't taken that yet. A peer who has answered has it. */
  untakenFirst(address: string): Opening | undefined {
    return this.live.get(address)?.unanswered ? this.#firsts.get(address) : undefined;
  }

  async dropFirst(address: string): Promise<void> {
    if (this.#firsts.delete(address)) await this.#write(new Map([[firstOf(address), null]]));
  }

  /** Whether the peer has begun a session with this key before. Only once: the relay can bring its first envelope at any time. */
  async wasAnswered(address: string, ek: string): Promise<boolean> {
    const live = await this.session(address);
    const previous = await this.prevSession(address);
    const isInUse = [live, previous].some((session) => session?.originEk === ek);
    return isInUse || (await unlessOver(this.store.wasAnswered({ address, ek }))) === true;
  }

  prevSession(address: string): Promise<RatchetSession | undefined> {
    return this.#find(this.previous, address, previousOf(address));
  }

  trialSession(address: string): Promise<RatchetSession | undefined> {
    return this.#find(this.trials, address, trialOf(address));
  }

  /**
   * The session before it takes the place of the one in use, whose first envelope must not leave any more. The peer may have that
   * one all the same, so it still opens what they write. If they have never answered in the one before either, it may have given
   * way like this itself: then they don't know it, and the next word begins another.
   */
  async changePlaces(address: string): Promise<RatchetSession | undefined> {
    const live = this.live.get(address) ?? null;
    const previous = (await this.prevSession(address)) ?? null;
    const change = previous?.unanswered ? { live: null } : { live: previous, previous: live };
    await this.keep(address, { ...change, first: null });
    return this.live.get(address);
  }

  /** All of it reaches the disk together, with the letter that it has opened. */
  async keep(address: string, change: SessionChange, opened?: OpenedEnvelope): Promise<void> {
    const { live, previous = live ? await this.#replaced(address, live) : undefined, trial } = change;
    const changes = new Map<string, string | null>();
    if (change.first) {
      this.#firsts.set(address, change.first);
      changes.set(firstOf(address), writeOpening(change.first));
    } else if (
      change.first === null ||
      (live !== undefined && !live?.unanswered && (this.#firsts.has(address) || !live))
    ) {
      this.#firsts.delete(address);
      changes.set(firstOf(address), null);
    }
    if (live !== undefined) changes.set(address, put(this.live, address, live));
    if (previous !== undefined) changes.set(previousOf(address), put(this.previous, address, previous));
    if (trial !== undefined) changes.set(trialOf(address), put(this.trials, address, trial));
    try {
      if (!(await this.#write(changes, opened))) this.#unwritten.add(address);
      else if (live !== undefined) this.#unwritten.delete(address);
    } catch (error) {
      // The disk has the state that counts: an envelope that wasn't kept is opened again when it comes again. But whoever has written
      // while the history was closed is ahead of it.
      if (opened || !this.#unwritten.has(address)) this.live.delete(address);
      this.previous.delete(address);
      this.trials.delete(address);
      throw error;
    }
  }

  async #replaced(address: string, live: RatchetSession): Promise<RatchetSession | undefined> {
    const known = this.live.get(address);
    if (known && known !== live) return known;
    if (known && !this.#unwritten.has(address)) return undefined;
    // While the history was closed, a session may have been begun beside the one that is in there.
    const stored = await this.#read(address);
    return stored?.start === live.start ? undefined : stored;
  }

  async #find(
    known: Map<string, RatchetSession>,
    address: string,
    row: string,
  ): Promise<RatchetSession | undefined> {
    const found = known.get(address) ?? (await this.#read(row));
    if (found) known.set(address, found);
    return found;
  }

  async #read(row: string): Promise<RatchetSession | undefined> {
    const state = await this.#load(row);
    // A session that can't be read is left as it is: the next message begins a new one.
    return state === undefined ? undefined : orNone(() => RatchetSession.fromJson(JSON.parse(state)));
  }

  #load(row: string): Promise<string | undefined> {
    return unlessOver(this.store.loadSession(row));
  }

  /** False while the history is closed. A letter must not be taken for kept, so then it fails. */
  async #write(changes: ReadonlyMap<string, string | null>, opened?: OpenedEnvelope): Promise<boolean> {
    try {
      await this.store.saveSessions(changes, opened);
      return true;
    } catch (error) {
      if (isOver(error) && !opened?.letter) return false;
      throw error;
    }
  }
}

function previousOf(address: string): string {
  return `${address}#prev`;
}

function trialOf(address: string): string {
  return `${address}#trial`;
}

function firstOf(address: string): string {
  return `${address}#first`;
}

/** Gives what is written of it. */
function put(
  known: Map<string, RatchetSession>,
  address: string,
  session: RatchetSession | null,
): string | null {
  if (session) known.set(address, session);
  else known.delete(address);
  return session && JSON.stringify(session.toJson());
}
