/*
 * Holds the parts that link, move and sync devices, all built on the same app, so that each can
 * reach the others through it.
 */
import { Door } from "#core/family.ts";
import { DeviceLink } from "./link/device-link.ts";
import { LinkHolder } from "./link/holder.ts";
import { Move } from "./move/move.ts";
import { Roster } from "./roster/roster.ts";
import { DeviceSignals } from "./signals/signals.ts";
import { DeviceSync } from "./sync/device-sync.ts";
import { Transfer } from "./transfer/transfer.ts";

/** How another device comes into the account, and gets what the others have. */
export class Linking extends Door {
  /**
   * These fields are set up in order once Door's constructor has run, so this.app is there.
   */
  readonly signals = new DeviceSignals(this.app);
  readonly newDevice = new DeviceLink(this.app);
  readonly holder = new LinkHolder(this.app);
  readonly roster = new Roster(this.app);
  readonly transfer = new Transfer(this.app);
  readonly move = new Move(this.app);
  readonly sync = new DeviceSync(this.app);
}
