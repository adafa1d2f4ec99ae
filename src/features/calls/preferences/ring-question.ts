import { Family } from "#core/family.ts";
import { ringBlocker } from "#features/notifications/delivery-snapshot.ts";

const week = 7 * 24 * 3_600_000;

/** Decides when the home may ask the user to remove what keeps calls from being seen. */
export class RingQuestion extends Family {
  #logged: string | undefined;

  /** Nothing else has the user's attention. */
  get quietForPrompt(): boolean {
    const { calls, connection, onboarding, start } = this.app;
    const isAtHome = start.bootstrapped && !start.isClosed && onboarding.tourSeen;
    return isAtHome && !connection.upgradeRequired && calls.engine.phase === "idle" && !calls.group.isLive;
  }

  /** At most once a week. */
  async ringBlockerToAsk(): Promise<string | undefined> {
    const { clock, log, notices, secureStore } = this.app;
    await notices.health.refreshDeliveryHealth();
    const blocker = ringBlocker(notices.health.snapshot);
    if (this.#logged !== `${blocker}`) log("call", "ring_gates", { blocker: blocker ?? null });
    this.#logged = `${blocker}`;
    return clock.now() - (await secureStore.fsiAskedAt.read()) > week ? blocker : undefined;
  }

  async markRingBlockerAsked(gate: string): Promise<void> {
    const { clock, log, secureStore } = this.app;
    log("call", "ring_ask", { gate });
    await secureStore.fsiAskedAt.save(clock.now());
  }
}
