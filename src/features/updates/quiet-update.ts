import { hour, minute } from "#core/durations.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { Reachability } from "#net/health/reachability.ts";
import { logError } from "#platform/log-error.ts";
import { errorKind } from "#platform/log-text.ts";
import { noAccount, type Task } from "#platform/platform.ts";
import type { Machine } from "./machine.ts";
import { UpdateInterrupted } from "./package-download.ts";
import { StagedPackage } from "./staged-package.ts";
import { UpdateService } from "./update-service.ts";

export const quietUpdateTask = "app.velmura.update";

/** Before the first run, and before the next look while link or battery are unfit. */
const delay = 15 * minute;
const period = 12 * hour;
const lowBattery = 15;

/** Fetches a newer build in the background, so that it is there when the user meets the update screen. */
export class QuietUpdate {
  readonly #staged: StagedPackage;

  constructor(private readonly machine: Machine) {
    this.#staged = new StagedPackage(machine);
  }

  /** At every start. A task that is scheduled already stays as it is, or each start would put it off. */
  async arm(): Promise<void> {
    await this.#staged.clearIfApplied();
    await this.machine.platform.tasks.schedule(this.#nextTask(), { keepExisting: true });
  }

  /** What the task does when it falls due. */
  async runHeadless(): Promise<void> {
    if (await this.#wouldCostTheUser()) return this.machine.platform.tasks.schedule(this.#nextTask());
    await loadSodium();
    await this.run();
  }

  /** Gives the outcome, as it is logged. */
  async run(): Promise<string> {
    const { build, platform } = this.machine;
    if (!platform.can.install) return "unsupported";
    const outcome = await this.#stage().catch((error) =>
      error instanceof UpdateInterrupted ? `interrupted_${error.percent}` : `error_${errorKind(error)}`,
    );
    platform.log("update", `quiet_${outcome}`, { have: build.number });
    return outcome;
  }

  async #stage(): Promise<string> {
    // A service of its own, so that what it finds doesn't cover an open window.
    const service = new UpdateService(this.machine);
    const info = await service.check();
    if (!info) {
      if (service.reached) await this.#staged.clearIfApplied();
      return "none";
    }
    if (await this.#staged.stagedFor(info)) return "staged_already";
    await this.#staged.stage(info, await service.downloadVerified(info, () => {}, { quiet: true }));
    return "staged";
  }

  async #wouldCostTheUser(): Promise<boolean> {
    const { platform } = this.machine;
    const power = await platform.power
      .read()
      .catch((error) => void logError(platform.log, "power_info", error));
    const { level = 100, charging = false } = power ?? {};
    return (level <= lowBattery && !charging) || new Reachability(platform).onMeteredLink();
  }

  #nextTask(): Task {
    const at = this.machine.platform.clock.now() + delay;
    return { name: quietUpdateTask, slot: noAccount, at, every: period };
  }
}
