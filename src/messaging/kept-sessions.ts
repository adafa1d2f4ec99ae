import { RatchetSession } from "../crypto/session.ts";
import type { Platform } from "../platform/platform.ts";

type Store = Pick<ReturnType<Platform["messageStore"]>, "loadSession" | "saveSessions">;

/** Null takes one away; what isn't named stays. */
export interface SessionChange {
  live?: RatchetSession | null;
  previous?: RatchetSession | null;
}

/** The session of each address, and the one before it, which still opens what was on its way when it was replaced. */
export class KeptSessions {
  readonly live = new Map<string, RatchetSession>();
  readonly previous = new Map<string, RatchetSession>();

  constructor(private readonly store: Store) {}

  session(address: string): Promise<RatchetSession | undefined> {
    return this.#find(this.live, address, address);
  }

  prevSession(address: string): Promise<RatchetSession | undefined> {
    return this.#find(this.previous, address, previousOf(address));
  }

  /** All of it reaches the disk together, with the rows that belong to it. */
  async keep(
    address: string,
    { live, previous }: SessionChange,
    rows: ReadonlyMap<string, string> = new Map(),
  ): Promise<void> {
    const changes = new Map<string, string | null>(rows);
    if (live !== undefined) changes.set(address, put(this.live, address, live));
    if (previous !== undefined) changes.set(previousOf(address), put(this.previous, address, previous));
    try {
      await this.store.saveSessions(changes);
    } catch (error) {
      // The disk has the state that counts: an envelope that wasn't kept is opened again when it comes again.
      this.live.delete(address);
      this.previous.delete(address);
      throw error;
    }
  }

  async #find(
    known: Map<string, RatchetSession>,
    address: string,
    row: string,
  ): Promise<RatchetSession | undefined> {
    const found = known.get(address);
    if (found) return found;
    const state = await this.store.loadSession(row);
    if (state === undefined) return undefined;
    try {
      const session = RatchetSession.fromJson(JSON.parse(state));
      known.set(address, session);
      return session;
    } catch {
      // Left as it is: the next message begins a new one.
      return undefined;
    }
  }
}

function previousOf(address: string): string {
  return `${address}#prev`;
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
