import { Door } from "#core/family.ts";
import { DeviceSignals } from "./signals.ts";
import { DeviceSync } from "./sync/device-sync.ts";

/** How another device comes into the account, and gets what the others have. */
export class Linking extends Door {
  readonly signals = new DeviceSignals(this.app);
  readonly sync = new DeviceSync(this.app);
}
