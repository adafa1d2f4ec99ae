import { hour } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import type { Timer } from "#platform/clock.ts";

const redriveEvery = 45_000;
/** While nobody looks, only every so many times. */
const pace = 7;
const frontendsLast = 6 * hour;

/** What is caught up with whenever the relay has let this device in, and from time to time while it does. */
export class JoinHousekeeping {
  #timer: Timer | undefined;
  #held: Timer | undefined;
  #frontendsAt: number | undefined;

  constructor(private readonly app: AppState) {}

  /** A call that rings or connects comes first. */
  run(): void {
    this.stop();
    this.#held = this.app.calls.connection.afterCallSettles(() => this.#catchUp());
  }

  #catchUp(): void {
    const { clock, connection, lifecycle, outbox, peerKeys, receipts, redrive, relay } = this.app;
    const tasks = {
      clock: () => relay.health(),
      publish_pq: () => peerKeys.publishPqPrekey(),
      redrive: () => redrive.redriveUndelivered(),
      story_deletes: () => this.app.flashes.retracting.redriveStoryDeletes(),
      receipts_again: () => receipts.reemitReadReceipts(),
      corpus: () => this.app.help.overlay.refreshCorpus(),
      packs: () => this.app.faces.packs.mmAutoUpdatePacks(),
      frontends: () => this.#refreshFrontends(),
    };
    for (const [name, task] of Object.entries(tasks)) this.app.aside(`${name}_fail`, task());
    let ticks = 0;
    this.#timer = clock.every(redriveEvery, async () => {
      ticks++;
      outbox.wake();
      receipts.flushOverdue();
      this.app.aside("clock_fail", connection.checkClock());
      if (lifecycle.inBackground && ticks % pace !== 0) return;
      this.app.aside("story_deletes_fail", this.app.flashes.retracting.redriveStoryDeletes());
      await redrive.redriveUndelivered();
    });
  }

  stop(): void {
    this.#held?.stop();
    this.#timer?.stop();
    this.#timer = undefined;
  }

  /** The ways that the relay named last, until it names others. */
  async recallFrontends(): Promise<void> {
    const { log, program, secureStore } = this.app;
    const kept = await secureStore.frontends.read();
    if (kept.size === 0) return;
    program.http.applyFrontends(kept);
    log("relay", "frontends_cached", { hosts: kept.size });
  }

  /** Other ways to the relay, for a network that keeps its name from being looked up. */
  async #refreshFrontends(): Promise<void> {
    const { clock, log, program, relay, secureStore } = this.app;
    const now = clock.now();
    if (this.#frontendsAt !== undefined && now - this.#frontendsAt < frontendsLast) return;
    const found = await relay.frontends();
    if (!found) return log("relay", "frontends_skip", { why: "none" });
    this.#frontendsAt = now;
    program.http.applyFrontends(found);
    await secureStore.frontends.keep(found);
    log("relay", "frontends_ok", { hosts: found.size, ips: addressesOf(found) });
  }
}

function addressesOf(frontends: ReadonlyMap<string, readonly string[]>): number {
  return [...frontends.values()].flat().length;
}
