import { Family } from "#core/family.ts";
import type { PowerFacts } from "#platform/platform.ts";

/** Facts of this age are read again when the user looks at them. */
const staleAfter = 31_000;

/** Knows when the computer has to spare its battery. */
export class PowerInfo extends Family {
  /** As it was last asked for; nothing where the computer doesn't tell. */
  powerInfo: PowerFacts | undefined;
  powerInfoAt: number | undefined;

  override load(): void {
    this.app.aside("power_info_fail", this.refreshPowerInfo("boot"));
  }

  /** The user wants it, or the computer does. */
  get lowPowerEffective(): boolean {
    return this.app.settings.lowPower || this.powerInfo?.saver === true;
  }

  /** By the time of the last question, since some browsers never answer with any facts. */
  get isStale(): boolean {
    return this.powerInfoAt === undefined || this.app.clock.now() - this.powerInfoAt >= staleAfter;
  }

  async refreshPowerInfo(why: string): Promise<void> {
    const { clock, log, program, settings } = this.app;
    this.powerInfo = await program.platform.power.read();
    this.powerInfoAt = clock.now();
    if (this.powerInfo) {
      const { level: lvl, charging, saver, thermal, tempC: t } = this.powerInfo;
      const lp = settings.lowPower;
      log("power", "info", { why, lvl, chg: charging === true, saver: saver === true, thermal, t, lp });
    }
    this.app.changed();
  }
}
