import { day } from "#core/durations.ts";
import type { Device } from "../devices/devices.ts";
import type { Relay } from "../relay.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { iso } from "../server/times.ts";

interface Block {
  account: string;
  device: string;
  until: number;
  proof: string | null;
}

/** With a proof, a device that is blocked erases itself. */
type Leaver = Pick<Device, "account" | "id"> & { proof?: string | undefined };

const blockTime = 30 * day;

/** What putting a device out brings, by the reason. */
const reasons = {
  removed: { blocks: false, endsWebKey: true, renewsShare: true },
  lost_report: { blocks: true, endsWebKey: true, renewsShare: true },
  // The share is renewed with the new PIN.
  not_me: { blocks: true, endsWebKey: true, renewsShare: false },
  // It has never been on the account.
  denied: { blocks: true, endsWebKey: false, renewsShare: true },
};

/** Puts devices out, and knows those that are blocked. */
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

  /** Puts devices out against the will of whoever has them. Gives the time at which those that it blocks may ask again. */
  putOut(why: keyof typeof reasons, ...leavers: readonly Leaver[]): number {
    const { clock, devices, pins, rotations, website } = this.relay;
    const { blocks, endsWebKey, renewsShare } = reasons[why];
    const until = clock.now() + blockTime;
    const readable = new Set<string>();
    for (const leaver of leavers) {
      const { account, id } = leaver;
      const device = devices.find(account, id);
      // A device that isn't on the account has signed in with the words, or may have left with them while it was held.
      if (device?.has_had_words !== 0) readable.add(account);
      rotations.stopOf(account, id, why);
      // The device goes on making valid digits, maybe with a key of which the owner's devices know nothing.
      if (endsWebKey) website.turnOff(account);
      if (blocks) this.#block(leaver, until, why === "lost_report");
      else if (device) devices.remove(device, "device_removed");
    }
    if (renewsShare) for (const account of readable) pins.putOut(account);
    return until;
  }

  /** Removes devices whose blocks have run out, so that they have to join anew. One that is to erase itself stays blocked until it has. */
  sweep(): Pieces {
    const { clock, devices, store, tokens } = this.relay;
    return store.inPieces((most) => {
      const due = store.all<Block>(
        `SELECT * FROM blocks WHERE until <= ? AND (proof IS NULL OR EXISTS
         (SELECT 1 FROM devices WHERE account = blocks.account AND id = blocks.device)) LIMIT ?`,
        clock.now(),
        most,
      );
      for (const { account, device, proof } of due) {
        const left = devices.find(account, device);
        if (left) devices.remove(left);
        else tokens.endDevice(account, device);
        if (!proof) store.run("DELETE FROM blocks WHERE account = ? AND device = ?", account, device);
      }
      return due.length;
    });
  }

  #block({ account, id, proof }: Leaver, until: number, onlyReported: boolean): void {
    const { envelopes, keys, online, pins, push, store } = this.relay;
    store.run(
      `INSERT INTO blocks (account, device, until, proof, only_reported)
        VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET until = excluded.until,
       proof = coalesce(excluded.proof, proof), only_reported = min(only_reported, excluded.only_reported)`,
      account,
      id,
      until,
      proof ?? null,
      Number(onlyReported),
    );
    envelopes.end(account, id);
    keys.changed(account);
    online.end(account, (socket) => socket.device === id);
    pins.deviceLeaves({ account, id });
    if (!proof) return;
    store.run("DELETE FROM held_devices WHERE account = ? AND device = ?", account, id);
    push.tellLost({ account, device: id });
  }
}
