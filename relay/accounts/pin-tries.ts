import { day } from "#core/durations.ts";
import type { Device } from "../devices/devices.ts";
import type { Relay } from "../relay.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { iso } from "../server/times.ts";

/** The device that types a PIN. One that hasn't registered has no id. */
export type Asker = Pick<Device, "id" | "label">;

const most = 5;
const lockTime = day;

/**
 * Locks out whoever guesses a PIN. Each device counts by itself, but newcomers and all who sign in with the words
 * count as one (as device ""): what strangers do doesn't lock out the account's own devices.
 */
export class PinTries {
  constructor(private readonly relay: Relay) {}

  left(account: string, device: string): number {
    const tries = this.#of(account, device);
    return tries && tries.at + lockTime > this.relay.clock.now() ? most - tries.wrong : most;
  }

  /** For an account whose PIN or words have changed: what was guessed before says nothing about them. */
  forgetStrangers(account: string): void {
    this.relay.store.run("DELETE FROM pin_tries WHERE account = ? AND device = ''", account);
  }

  /** Refuses a wrong try, and any try for a day after the last one. `by` is the device that makes it, where that is known. */
  count(account: string, device: string, right: boolean, by?: Asker): void {
    const { clock, notices, store } = this.relay;
    const left = this.left(account, device);
    if (left === 0) throw this.#locked(account, device);
    if (right) {
      store.run("DELETE FROM pin_tries WHERE account = ? AND device = ?", account, device);
      return;
    }
    const wrong = most - left + 1;
    const now = clock.now();
    store.run(
      "INSERT OR REPLACE INTO pin_tries (account, device, wrong, at) VALUES (?, ?, ?, ?)",
      account,
      device,
      wrong,
      now,
    );
    const locked = wrong === most ? this.#locked(account, device) : undefined;
    if (device === "") {
      const who = by?.id && { device_id: by.id, label: by.label };
      notices.write(account, locked ? "pin_locked" : "pin_wrong", { ...locked?.more, ...who });
    }
    throw locked ?? new Refusal(403, "pin_wrong", { tries_left: left - 1 });
  }

  #locked(account: string, device: string): Refusal {
    const { at } = this.#of(account, device) ?? { at: this.relay.clock.now() };
    return new Refusal(403, "pin_locked", { until: iso(at + lockTime) });
  }

  #of(account: string, device: string): { wrong: number; at: number } | undefined {
    const sql = "SELECT wrong, at FROM pin_tries WHERE account = ? AND device = ?";
    return this.relay.store.get(sql, account, device);
  }
}
