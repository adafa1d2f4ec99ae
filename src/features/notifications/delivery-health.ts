import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import { errorText } from "#platform/log-text.ts";
import { atRisk, type DeliverySnapshot, mayRun, toLog, wakeSummary } from "./delivery-snapshot.ts";

/** Knows whether notices can reach the user, and asks for what they need. */
export class DeliveryHealth extends Family {
  snapshot: DeliverySnapshot = {};
  /** The browser asks the user whether it may show notices. */
  isAsking = false;
  #asked = false;
  #logged = "";

  override load(): void {
    void this.refreshDeliveryHealth();
  }

  /** Asks for notices, but not before the tour, which explains what they are for. */
  override joined(): void {
    const { onboarded, tourSeen } = this.app.onboarding;
    if (!onboarded || !tourSeen || this.#asked) return;
    this.#asked = true;
    this.app.aside("notif_ask_fail", this.requestPermission());
  }

  /** The browser doesn't show any. */
  get notifOff(): boolean {
    return this.app.program.platform.can.notify && this.snapshot.notificationsEnabled === false;
  }

  /** The user may have changed something in the browser. A check that fails keeps what was known. */
  async refreshDeliveryHealth(): Promise<void> {
    const { ended, log, program } = this.app;
    const { background, eventLog, notices } = program.platform;
    const before = this.snapshot.wake;
    // The browser answers at once, while the desktop may take its time.
    this.#keep({ notificationsEnabled: notices.allowed, notificationsRefused: notices.refused });
    try {
      const wake = await background.status();
      this.#keep({ wake });
      await this.mayRing();
      if (JSON.stringify(before) === JSON.stringify(wake)) return;
      await eventLog.noteWakeHealth(wakeSummary(wake), {
        bg_restricted: !mayRun(wake),
        at_risk: atRisk(wake),
      });
    } catch (error) {
      if (!ended.aborted) logError(log, "delivery_health", error);
    }
  }

  /** Whether a call may make a sound just now. Users ask for quiet while they do something else, so each call looks anew. */
  async mayRing(): Promise<boolean> {
    const { log, program } = this.app;
    this.#keep({ doNotDisturb: await program.platform.doNotDisturb.read() });
    const facts = toLog(this.snapshot);
    if (JSON.stringify(facts) !== this.#logged) log("notif", "delivery_health", facts);
    this.#logged = JSON.stringify(facts);
    return !this.snapshot.doNotDisturb?.on;
  }

  async requestPermission(): Promise<void> {
    this.isAsking = true;
    try {
      await this.app.program.platform.notices.ask();
    } finally {
      this.isAsking = false;
    }
    // Whoever asked needn't wait for the desktop, which may take its time.
    this.app.aside("delivery_health", this.refreshDeliveryHealth());
  }

  /** For the tour. */
  async askNotificationPermission(): Promise<void> {
    const { log } = this.app;
    try {
      await this.requestPermission();
      log("notif", "tour_asked");
    } catch (error) {
      log("notif", "tour_ask_fail", { err: errorText(error) });
    }
  }

  /** Whether Velmura keeps running without its window. It holds for all accounts of this computer. */
  async allowBackground(allowed: boolean): Promise<void> {
    await this.app.program.platform.background.allow(allowed);
    await this.refreshDeliveryHealth();
  }

  #keep(found: DeliverySnapshot): void {
    const next = { ...this.snapshot, ...found };
    if (JSON.stringify(next) === JSON.stringify(this.snapshot)) return;
    this.snapshot = next;
    this.app.changed();
  }
}
