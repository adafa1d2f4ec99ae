import { day, minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { randomBelow } from "#crypto/primitives/primitives.ts";

const shortestWait = minute;
const longestWait = 30 * minute;
/** Accounts cost nothing. */
const mostWaiting = 200;

/**
 * Anybody can send what doesn't open, and whoever is answered at once knows that the user is here. So people who may be told
 * nothing else get their repair some minutes later, and once a day. The day is on the disk, since the relay brings the same envelope
 * again after each start.
 */
export class StrangerRepairs {
  readonly #waiting = new Set<string>();

  constructor(private readonly app: AppState) {}

  /** Members of the user's groups are no strangers: until their sessions are mended, they can't read what is written there. */
  async repairFor(peer: string, repair: () => Promise<void>): Promise<void> {
    if (this.app.gate.admits(peer, "member")) return repair();
    if (this.#waiting.has(peer) || this.#waiting.size >= mostWaiting || !this.#isDue(peer)) return;
    this.#waiting.add(peer);
    this.#wait(peer, repair);
  }

  isWaiting(peer: string): boolean {
    return this.#waiting.has(peer);
  }

  #wait(peer: string, repair: () => Promise<void>): void {
    const { clock, connection } = this.app;
    clock.after(shortestWait + randomBelow(longestWait - shortestWait), () => {
      if (!connection.channelJoined) return this.#wait(peer, repair);
      this.#waiting.delete(peer);
      this.app.aside("repair_fail", this.#repairNow(peer, repair));
    });
  }

  async #repairNow(peer: string, repair: () => Promise<void>): Promise<void> {
    const { strangersRepaired } = this.app.rows;
    for (const one of [...strangersRepaired.all.keys()]) if (this.#isDue(one)) strangersRepaired.delete(one);
    strangersRepaired.set(peer, this.app.clock.now());
    await repair();
  }

  /** Whether a stranger's repair is due, which happens once a day. A clock that was set back ends the day. */
  #isDue(peer: string): boolean {
    const passed =
      this.app.clock.now() - (this.app.rows.strangersRepaired.get(peer) ?? Number.NEGATIVE_INFINITY);
    return passed >= day || passed < 0;
  }
}
