/*
 * Keeps a row in removed_devices for a device that was taken off an account, and turns that device
 * away with a 403 until the row is deleted. Account and device are matched together in each query,
 * so an equal device name under another account isn't touched.
 */
import type { Relay } from "../relay.ts";
import { Refusal } from "../server/requests/refusal.ts";

/** The devices that were taken off their account, and come back only when their user wants that. */
export class Removed {
  constructor(private readonly relay: Relay) {}

  has(account: string, device: string): boolean {
    const sql = "SELECT 1 FROM removed_devices WHERE account = ? AND device = ?";
    return this.relay.store.get(sql, account, device) !== undefined;
  }

  refuse(account: string, device: string): void {
    if (this.has(account, device)) throw new Refusal(403, "device_removed");
  }

  /**
   * OR IGNORE lets a repeated removal pass without an error when the table's key already holds the
   * pair.
   */
  add(account: string, device: string): void {
    this.relay.store.run(
      "INSERT OR IGNORE INTO removed_devices (account, device) VALUES (?, ?)",
      account,
      device,
    );
  }

  forget(account: string, device: string): void {
    this.relay.store.run("DELETE FROM removed_devices WHERE account = ? AND device = ?", account, device);
  }
}
