import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { type RingBlocker, ringBlocker } from "#features/notifications/delivery-snapshot.ts";

const week = 7 * day;

/** Decides when the home may ask the user to remove what keeps calls from being seen. */
export class RingQuestion extends Family {
  #logged: string | undefined;
  #asked: RingBlocker | undefined;

  /** Nothing else has the user's attention. */
  get quietForPrompt(): boolean {
    const { calls, connection, onboarding, start } = this.app;
    const isAtHome = start.bootstrapped && !start.isClosed && onboarding.tourSeen;
    return isAtHome && !connection.upgradeRequired && calls.engine.phase === "idle" && !calls.live;
  }

  /** At most once a week, but for something new. What the user can't be led to isn't asked about. */
  async ringBlockerToAsk(): Promise<RingBlocker | undefined> {
    const { clock, log, notices, secureStore } = this.app;
    await notices.health.refreshDeliveryHealth();
    const blocker = ringBlocker(notices.health.snapshot);
    if (this.#logged !== `${blocker}`) log("call", "ring_gates", { blocker: blocker ?? null });
    this.#logged = `${blocker}`;
    const { doNotDisturb } = notices.health.snapshot;
    if (!blocker || (blocker === "dnd" && !doNotDisturb?.hasSettings)) return undefined;
    if (this.#asked && this.#asked !== blocker) return blocker;
    // A clock that was ahead may have dated the last time.
    return Math.abs(clock.now() - (await secureStore.fsiAskedAt.read())) > week ? blocker : undefined;
  }

  async markRingBlockerAsked(gate: RingBlocker): Promise<void> {
    const { clock, log, secureStore } = this.app;
    log("call", "ring_ask", { gate });
    this.#asked = gate;
    await secureStore.fsiAskedAt.save(clock.now());
  }
}
