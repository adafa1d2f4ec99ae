import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import type { Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import type { WakeLine } from "./wake-line.ts";

/** The device that a push token belongs to. */
export interface Sleeper {
  account: string;
  device: string;
}

/** Tells a device that isn't joined that something waits for it, in one word and without saying whom it comes from. */
export class Push {
  /** By account and device. */
  readonly #lines = new Map<string, WakeLine>();

  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "POST /api/push_token": (call) => {
      const { devices, store, tokens } = this.relay;
      const { account, device } = tokens.caller(call);
      const isOwn = device === (call.body.maybeText("device_id") ?? device);
      if (!isOwn || !devices.find(account, device)) throw new Refusal(403, "device_auth_required");
      const digest = digestOf(call.body.text("token"));
      // Devices say it at every join, and a write would cost each of them a wait for the disk.
      const known = this.sleeperOf(digest);
      if (known?.account !== account || known.device !== device)
        store.run(
          "INSERT OR REPLACE INTO push_tokens (account, device, digest) VALUES (?, ?, ?)",
          account,
          device,
          digest,
        );
      return { fcm: "ok" };
    },

    "DELETE /api/push_token/{platform}": (call) => {
      const { account } = this.relay.tokens.caller(call);
      this.relay.store.run(
        "DELETE FROM push_tokens WHERE account = ? AND device = coalesce(?, device)",
        account,
        call.query.get("device_id") || null,
      );
      return {};
    },
  };

  /** Nobody when the token was removed, or its device has been signed out. */
  sleeperOf(digest: Uint8Array): Sleeper | undefined {
    return this.relay.store.get<Sleeper>(
      `SELECT account, device FROM push_tokens AS push WHERE digest = ?
       AND EXISTS (SELECT 1 FROM tokens WHERE account = push.account AND device = push.device AND NOT signed_out)`,
      digest,
    );
  }

  /** Takes a device's new line, and closes the one before: it has one at a time. */
  add(sleeper: Sleeper, line: WakeLine): void {
    this.#lines.get(nameOf(sleeper))?.close();
    this.#lines.set(nameOf(sleeper), line);
    this.wakeIfWaiting(sleeper);
  }

  remove(sleeper: Sleeper, line: WakeLine): void {
    if (this.#lines.get(nameOf(sleeper)) === line) this.#lines.delete(nameOf(sleeper));
  }

  /** Wakes a device for which a message was queued. */
  wake(sleeper: Sleeper, envelope: number): void {
    this.#lineOf(sleeper)?.wake(envelope);
  }

  /** Something has happened to the security of this account. Devices that are to erase themselves needn't know. */
  warn(account: string, notice: number): void {
    for (const device of this.relay.devices.addressed(account))
      this.#lineOf({ account, device })?.warn(notice);
  }

  /** Tells a device that it is to erase itself. */
  tellLost(sleeper: Sleeper): void {
    this.#lineOf(sleeper)?.tellLost();
  }

  /** For a device that has just begun to listen, or has just left its queue. */
  wakeIfWaiting(sleeper: Sleeper): void {
    const { blocks, devices, envelopes, notices } = this.relay;
    const { account, device } = sleeper;
    const line = this.#lineOf(sleeper);
    if (!line) return;
    if (blocks.of(account, device)?.proof) line.tellLost();
    if (!devices.addressed(account, device)[0]) return;
    const notice = notices.missedBy(account, device);
    if (notice) line.warn(notice);
    const last = envelopes.lastToWake(account, device);
    if (last !== undefined) line.remind(last);
    this.ring(sleeper);
  }

  /** Tells a device of the call that waits for it, and how those have ended of which its line hasn't heard that. */
  ring(sleeper: Sleeper): void {
    const line = this.#lineOf(sleeper);
    if (!line) return;
    const calls = this.relay.envelopes.waitingCalls(sleeper.account, sleeper.device);
    for (const { cid, missed, offer } of calls) if (offer === undefined) line.endRing(cid, missed);
    const ringing = calls.find(({ offer }) => offer !== undefined);
    if (ringing?.offer !== undefined) line.ring(ringing.cid, ringing.offer);
  }

  /** A device no longer rings for this call. Where others still do, its user has answered or declined it here. */
  ringDone(account: string, cid: string): void {
    const { devices, envelopes } = this.relay;
    for (const device of devices.addressed(account)) envelopes.take(account, device, cid);
  }

  /**
   * The user has declined this call on a device that can't tell the caller before its account is open. The others needn't ring on.
   * `offer` is the one for which the device rang: it may say this again on its next line, when the user has been asked anew.
   */
  declined({ account, device }: Sleeper, cid: string, offer = Number.POSITIVE_INFINITY): void {
    const { devices, envelopes, lost, online } = this.relay;
    const call = envelopes.waitingCalls(account, device).find((call) => call.cid === cid);
    // Whoever has a lost device isn't to end its owner's calls.
    if (!call || (call.offer ?? 0) > offer || lost.has(account, device)) return;
    const all = devices.addressed(account);
    for (const one of all) envelopes.decline(account, one, cid, device);
    for (const other of all) {
      if (other === device) continue;
      online.device(account, other)?.emit("ring:done", { cid });
      this.ring({ account, device: other });
    }
  }

  /** A call that waits for a device that is joining, and that was declined on another one behind its lock. */
  declinedAsleep({ account, device }: Sleeper): string | undefined {
    const calls = this.relay.envelopes.waitingCalls(account, device);
    return calls.find(({ declined }) => declined)?.cid;
  }

  /** The line over which a device is woken. None while it is joined: then it gets the message itself. */
  #lineOf(sleeper: Sleeper): WakeLine | undefined {
    const line = this.#lines.get(nameOf(sleeper));
    return line && !this.relay.online.device(sleeper.account, sleeper.device) ? line : undefined;
  }
}

function nameOf({ account, device }: Sleeper): string {
  return `${account} ${device}`;
}
