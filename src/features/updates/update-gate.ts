import { type Build, webOriginOf } from "#build";
import { minute } from "#core/durations.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { forgetLegacyMarkers, noteLaunch } from "./launch-note.ts";
import type { Machine } from "./machine.ts";
import type { UpdateInfo, UpdateService } from "./update-service.ts";

const period = 30 * minute;
const shortestPause = minute;

/** How the user gets a new build: installed by Velmura itself, or from the website. */
export type UpdateRoute = "inApp" | "downloadPage";

export function externalUri(build: Build): string {
  return `${webOriginOf(build)}/get`;
}

/** Whether enough time has passed, in either direction, since the clock may have been set back. */
function due(last: number | undefined, now: number): boolean {
  return last === undefined || Math.abs(now - last) >= shortestPause;
}

/** Decides when to ask for a newer build, and remembers the last offer. */
export class UpdateGate {
  #info: UpdateInfo | undefined;
  #lastCheck: number | undefined;
  #running: Promise<void> | undefined;
  #timer: Timer | undefined;

  constructor(
    private readonly machine: Machine,
    private readonly service: UpdateService,
  ) {}

  get route(): UpdateRoute {
    return this.machine.platform.can.install ? "inApp" : "downloadPage";
  }

  get checking(): boolean {
    return this.#running !== undefined;
  }

  /** Checks now, and every half hour while the window is in front. */
  start(): void {
    if (this.#timer) return;
    const { clock, front, log } = this.machine.platform;
    for (const chore of [forgetLegacyMarkers, noteLaunch])
      chore(this.machine).catch((error) => logError(log, "update_start", error));
    void this.check("cold_start");
    this.#timer = clock.every(period, () => front.inFront && this.check("tick"));
  }

  stop(): void {
    this.#timer?.stop();
    this.#timer = undefined;
  }

  /** Gives whether the update host was reached; false at once while another check runs. */
  async check(why: "cold_start" | "tick" | "manual" | "gate_tap", { force = false } = {}): Promise<boolean> {
    if (this.checking) return false;
    const { clock, log } = this.machine.platform;
    if (force || due(this.#lastCheck, clock.now())) {
      this.#lastCheck = clock.now();
      log("update", "check", { why });
      this.#running = this.#ask();
      await this.#running;
    }
    return this.service.reached;
  }

  /** The last offer, or else what a fresh check finds. */
  async offer(): Promise<UpdateInfo | undefined> {
    if (!this.#info) await (this.#running ?? this.check("gate_tap", { force: true }));
    return this.#info;
  }

  /** For an offer that led nowhere: it may have been replaced or withdrawn since. */
  forgetOffer(): void {
    this.#info = undefined;
  }

  async #ask(): Promise<void> {
    const { service } = this;
    const info = await service.check();
    const isWithdrawn = service.reached && service.pending === undefined;
    if (info || isWithdrawn) this.#info = info;
    this.#running = undefined;
  }
}
