import { logError } from "#platform/log-error.ts";
import type { Machine } from "./machine.ts";
import { QuietMac } from "./quiet-mac.ts";
import { QuietUpdate } from "./quiet-update.ts";
import { UpdateAttempt } from "./update-attempt.ts";
import { UpdateGate } from "./update-gate.ts";
import { UpdateService } from "./update-service.ts";

/** `program.updates`. They belong to the program, and so outlive a change of account. */
export class Updates {
  readonly quietMac: QuietMac;
  readonly service: UpdateService;
  readonly gate: UpdateGate;
  readonly attempt: UpdateAttempt;

  constructor(
    private readonly machine: Machine,
    changed: () => void,
  ) {
    this.quietMac = new QuietMac(machine.platform.log);
    this.service = new UpdateService(machine, (build) => {
      this.quietMac.sight(build);
      this.attempt.lookForRoom().catch((error) => logError(machine.platform.log, "update_room", error));
      changed();
    });
    this.gate = new UpdateGate(machine, this.service);
    this.attempt = new UpdateAttempt(machine, this.service, this.gate, changed);
  }

  /** The newer build on offer. */
  get pending(): number | undefined {
    return this.service.pending;
  }

  /** A newer build is on offer that Velmura can install itself, and the user is to do that before all else. */
  get isDue(): boolean {
    const isWaiting = this.quietMac.showing || this.attempt.isPutOff;
    return this.machine.platform.can.install && this.pending !== undefined && !isWaiting;
  }

  /** For the window, once it is there. Gives what ends it. */
  watch(): () => void {
    const { machine, gate } = this;
    new QuietUpdate(machine).arm().catch((error) => logError(machine.platform.log, "update_arm", error));
    gate.start();
    return () => gate.stop();
  }
}
