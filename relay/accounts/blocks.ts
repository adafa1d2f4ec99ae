import type { Relay } from "../relay.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { day, iso } from "../server/times.ts";

interface Block {
  account: string;
  device: string;
  until: number;
  proof: string | null;
}

const blockTime = 30 * day;

/** Devices that an account's owner has blocked. */
export class Blocks {
  constructor(private readonly relay: Relay) {}

  of(account: string, device: string): Block | undefined {
    const sql = "SELECT * FROM blocks WHERE account = ? AND device = ?";
    return this.relay.store.get<Block>(sql, account, device);
  }

  refuse(account: string, device: string): void {
    const block = this.of(account, device);
    if (block) throw new Refusal(403, "device_blocked", { until: iso(block.until) });
  }

  /** Blocks a device, and gives the time at which it may ask again. Given a `proof`, the device erases itself. */
  add(account: string, device: string, proof: string | null = null): number {
    const { clock, envelopes, keys, online, push, store } = this.relay;
    const until = clock.now() + blockTime;
    store.run("INSERT OR REPLACE INTO blocks VALUES (?, ?, ?, ?)", account, device, until, proof);
    envelopes.end(account, device);
    keys.changed(account);
    online.end(account, (socket) => socket.device === device);
    if (proof) push.tellLost({ account, device });
    return until;
  }

  lift(account: string, device: string): void {
    this.relay.store.run("DELETE FROM blocks WHERE account = ? AND device = ?", account, device);
    this.relay.keys.changed(account);
  }

  /** Removes devices whose blocks have run out, so that they have to join anew. One that is to erase itself stays blocked until it has. */
  sweep(): Pieces {
    const { clock, devices, store, tokens } = this.relay;
    return store.inPieces((most) => {
      const due = store.all<Block>(
        `SELECT * FROM blocks WHERE until <= ? AND (proof IS NULL OR EXISTS
         (SELECT 1 FROM devices WHERE account = blocks.account AND id = blocks.device)) LIMIT ?`,
        ...[clock.now(), most],
      );
      for (const { account, device, proof } of due) {
        const left = devices.find(account, device);
        if (left) devices.remove(left);
        else tokens.endDevice(account, device);
        if (!proof) this.lift(account, device);
      }
      return due.length;
    });
  }
}
