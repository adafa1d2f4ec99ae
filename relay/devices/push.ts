import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import type { Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { ShortLived } from "../server/short-lived.ts";
import { minute } from "../server/times.ts";
import type { WakeLine } from "./wake-line.ts";

/** The device that a push token belongs to. */
export interface Sleeper {
  account: string;
  device: string;
}

/** For so long it is known which call a device rang for, and that it was answered or declined elsewhere. */
const ringsRemembered = 10 * minute;
/** Who stops ringing so shortly before the end has let the time run out. */
const lastMoments = 2000;

/** Tells a device that isn't joined that something waits for it, in one word and without saying whom it comes from. */
export class Push {
  /** By account and device. */
  readonly #lines = new Map<string, WakeLine>();
  /** The call that each device was last told of. It outlives the line, whose successor must hear of the end. */
  readonly #rung: ShortLived<string>;
  /**
   * By account and call: one of the account's devices has answered or declined it. That device, if it can't tell the caller before it
   * is unlocked.
   */
  readonly #settled: ShortLived<string | undefined>;

  constructor(private readonly relay: Relay) {
    this.#rung = new ShortLived(relay.clock, ringsRemembered);
    this.#settled = new ShortLived(relay.clock, ringsRemembered);
  }

  readonly calls: Calls = {
    "POST /api/push_token": (call) => {
      const { devices, store, tokens } = this.relay;
      const { account, device } = tokens.caller(call);
      const isOwn = device && device === (call.body.maybeText("device_id") ?? device);
      if (!isOwn || !devices.find(account, device)) throw new Refusal(403, "device_auth_required");
      const digest = digestOf(call.body.text("token"));
      // Devices say it at every join, and a write would cost each of them a wait for the disk.
      const known = this.sleeperOf(digest);
      if (known?.account !== account || known.device !== device)
        store.run("INSERT OR REPLACE INTO push_tokens VALUES (?, ?, ?)", account, device, digest);
      return { fcm: "ok" };
    },

    "DELETE /api/push_token/{platform}": (call) => {
      const { account } = this.relay.tokens.caller(call);
      this.relay.store.run(
        "DELETE FROM push_tokens WHERE account = ? AND device = coalesce(?, device)",
        ...[account, call.query.get("device_id") || null],
      );
      return {};
    },
  };

  /** Nobody when the token was removed, or its device has been signed out. */
  sleeperOf(digest: Uint8Array): Sleeper | undefined {
    return this.relay.store.get<Sleeper>(
      `SELECT account, device FROM push_tokens AS push WHERE digest = ?
       AND EXISTS (SELECT 1 FROM tokens WHERE account = push.account AND device = push.device)`,
      digest,
    );
  }

  /** A device has one line at a time. */
  add(sleeper: Sleeper, line: WakeLine): void {
    this.#lines.get(nameOf(sleeper))?.close();
    this.#lines.set(nameOf(sleeper), line);
    this.wakeIfWaiting(sleeper);
  }

  remove(sleeper: Sleeper, line: WakeLine): void {
    if (this.#lines.get(nameOf(sleeper)) === line) this.#lines.delete(nameOf(sleeper));
  }

  /** A message was queued for this device. */
  wake(sleeper: Sleeper, envelope: number): void {
    this.#lineOf(sleeper)?.wake(envelope);
  }

  /** Something has happened to the security of this account. Devices that are to erase themselves needn't know. */
  warn(account: string): void {
    for (const device of this.relay.devices.addressed(account)) this.#lineOf({ account, device })?.warn();
  }

  /** This device is to erase itself. */
  tellLost(sleeper: Sleeper): void {
    this.#lineOf(sleeper)?.tellLost();
  }

  /** For a device that has just begun to listen, or has just left its queue. */
  wakeIfWaiting(sleeper: Sleeper): void {
    const { envelopes, lost } = this.relay;
    const { account, device } = sleeper;
    const line = this.#lineOf(sleeper);
    if (line && lost.proofFor(account, device)) line.tellLost();
    const last = line && envelopes.lastToWake(account, device);
    if (last !== undefined) line?.wake(last);
    this.ring(sleeper);
  }

  /** Tells a device that the call that it rings for has ended, and of the call that waits for it. */
  ring(sleeper: Sleeper): void {
    const { envelopes } = this.relay;
    const { account, device } = sleeper;
    const line = this.#lineOf(sleeper);
    if (!line) return;
    const rung = this.#rung.get(nameOf(sleeper));
    const isSettled = (cid: string) => this.#settled.has(`${account} ${cid}`);
    if (rung && (isSettled(rung) || !envelopes.rings(rung, [sleeper]))) {
      this.#rung.take(nameOf(sleeper));
      line.endRing(rung, !isSettled(rung));
    }
    const cid = envelopes.waitingRing(account, device, (cid) => !isSettled(cid));
    if (cid && line.ring(cid)) this.#rung.set(nameOf(sleeper), cid);
  }

  /** The device no longer rings for this call. Where others still do, its user has answered or declined it here. */
  ringDone({ account, device }: Sleeper, cid: string): void {
    const { devices, envelopes } = this.relay;
    if (this.#rung.get(nameOf({ account, device })) === cid) this.#rung.take(nameOf({ account, device }));
    const all = devices.addressed(account).map((device) => ({ account, device }));
    if (!this.#settled.has(`${account} ${cid}`) && envelopes.rings(cid, all, lastMoments))
      this.#settled.set(`${account} ${cid}`, undefined);
  }

  /**
   * The user has declined this call on a device that can't tell the caller before its account is open. That device needs no word of
   * its end any more, and the others needn't ring on.
   */
  declined({ account, device }: Sleeper, cid: string): void {
    const { devices, online } = this.relay;
    if (this.#rung.get(nameOf({ account, device })) !== cid) return;
    this.#rung.take(nameOf({ account, device }));
    this.#settled.set(`${account} ${cid}`, device);
    for (const other of devices.addressed(account)) {
      if (other === device) continue;
      online.device(account, other)?.emit("ring:done", { cid });
      this.ring({ account, device: other });
    }
  }

  /** A call that waits for a device that is joining, and that was declined on another one behind its lock. */
  declinedAsleep({ account, device }: Sleeper): string | undefined {
    return this.relay.envelopes.waitingRing(account, device, (cid) => {
      const by = this.#settled.get(`${account} ${cid}`);
      return by !== undefined && by !== device;
    });
  }

  /** None while the device is joined: then it gets the message itself. */
  #lineOf(sleeper: Sleeper): WakeLine | undefined {
    const line = this.#lines.get(nameOf(sleeper));
    return line && !this.relay.online.device(sleeper.account, sleeper.device) ? line : undefined;
  }
}

function nameOf({ account, device }: Sleeper): string {
  return `${account} ${device}`;
}
