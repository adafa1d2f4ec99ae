import { hour } from "#core/durations.ts";
import type { Relay } from "../relay.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Call, Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { ShortLived } from "../server/short-lived.ts";
import { iso } from "../server/times.ts";
import { readProofs, shownProofs } from "./proofs.ts";
import type { Caller } from "./tokens.ts";

interface Report {
  account: string;
  id: string;
  proof: string;
}

/** How long the owner has to cancel a newcomer's report, since the newcomer may be a thief. */
const grace = 48 * hour;
/** How long no newcomer may report after a held device has cancelled: its owner needs time to turn a thief away. */
const respite = hour;

/** Takes reports of lost devices, holds those that a newcomer has reported, and tells devices to erase themselves. */
export class Lost {
  /** When each account's respite ends. */
  readonly #respites: ShortLived<number>;

  constructor(private readonly relay: Relay) {
    this.#respites = new ShortLived(relay.clock, respite);
  }

  readonly calls: Calls = {
    "PUT /api/lost/verifier": (call) => {
      const { store, tokens } = this.relay;
      const { account } = tokens.caller(call);
      store.run("UPDATE accounts SET lost_verifier = ? WHERE id = ?", call.body.text("verifier"), account);
      return {};
    },

    "POST /api/lost/report": (call) => {
      const { clock, devices, notices, store, tokens } = this.relay;
      const { account, id, settles_at } = tokens.device(call);
      const proof = readProofs(call.body) ?? call.body.text("proof");
      const now = clock.now();
      const lane = settles_at <= now ? "fast" : "slow";
      // A newcomer that settles during the respite waits only for that.
      devices.refuseIfNew({ settles_at: Math.min(settles_at, this.#respites.get(account) ?? now) });
      const eraseAt = lane === "fast" ? now : now + grace;
      const targets = devices.addressed(account).filter((device) => device !== id);
      const reports = targets.map((target) => ({ account, id: target, proof }));
      if (lane === "fast") this.#flag(reports);
      else for (const report of reports) this.#hold(report, eraseAt);
      const facts = { lane, erase_at: iso(eraseAt) };
      if (targets.length > 0) notices.write(account, "lost_reported", { ...facts, from: "device" });
      // Counts also the devices of an earlier report that haven't heard of it yet.
      const sql = `SELECT count(*) AS n FROM devices WHERE account = ? AND id <> ? AND id IN
        (SELECT device FROM held_devices WHERE account = devices.account
         UNION SELECT device FROM blocks WHERE account = devices.account AND only_reported)`;
      return { devices: store.get<{ n: number }>(sql, account, id)?.n ?? 0, ...facts };
    },

    "GET /api/lost/check/{device}": (call) => {
      const { account } = this.#formerOrPresent(call);
      const device = call.part(0);
      const heldUntil = this.#heldUntil(account, device);
      const proof = this.relay.blocks.of(account, device)?.proof;
      if (proof) return { flag: { targets: [device], ...shownProofs(proof) } };
      return heldUntil ? { pending: { erase_at: iso(heldUntil) } } : {};
    },

    "DELETE /api/lost/report": (call) => {
      const { blocks, clock, devices, keys, notices, pins, store, tokens } = this.relay;
      const { account, device: id } = tokens.caller(call, { cutOff: true });
      this.#flagDue(account);
      blocks.refuse(account, id);
      // A device that hasn't registered yet shares the tries of all who sign in.
      const device = devices.find(account, id) ?? { account, id: "", label: "", settles_at: 0 };
      if (pins.has(account)) pins.expect(device, call.body.maybeText("pin"));
      if (this.#eraseAt(account, id)) this.#respites.set(account, clock.now() + respite);
      const held = store.run("DELETE FROM held_devices WHERE account = ?", account).changes;
      // A device that hasn't heard of its flag yet is spared too.
      const flagged = store.run("DELETE FROM blocks WHERE account = ? AND only_reported", account).changes;
      if (flagged > 0) keys.changed(account);
      if (held + flagged > 0) notices.write(account, "lost_cancelled", {});
      return {};
    },

    "POST /api/lost/erased": (call) => {
      const { devices, store, tokens } = this.relay;
      const { account, device: id } = this.#formerOrPresent(call);
      if (id !== call.body.text("device")) throw new Refusal(403, "device_auth_required");
      // A device that is only held can't have heard that it is to erase itself. Whoever has it would end the report that way.
      this.#refuseHeld(this.#heldUntil(account, id));
      const sql = "UPDATE blocks SET proof = NULL, only_reported = 0 WHERE account = ? AND device = ?";
      store.run(sql, account, id);
      const device = devices.find(account, id);
      if (device) devices.remove(device, "dl_stale");
      else tokens.endDevice(account, id);
      return {};
    },
  };

  /** Whether a device was reported or turned away, and hasn't said yet that it is erased. */
  has(account: string, device: string): boolean {
    return this.#eraseAt(account, device) !== undefined || !!this.relay.blocks.of(account, device)?.proof;
  }

  /** Refuses a device that is blocked, or reported lost: whoever has it must not be able to strike back. */
  refuse(account: string, device: string): void {
    const heldUntil = this.#heldUntil(account, device);
    this.relay.blocks.refuse(account, device);
    this.#refuseHeld(heldUntil);
  }

  sweep(): Pieces {
    return this.relay.store.inPieces((most) => this.#flagDue(undefined, most));
  }

  /**
   * The device that calls, also one that was signed out: a new PIN signs a lost device out, and it must still hear that it is to erase
   * itself.
   */
  #formerOrPresent(call: Call): Caller {
    const { tokens } = this.relay;
    return tokens.signedOut(call) ?? tokens.caller(call, { cutOff: true });
  }

  #refuseHeld(until: number | undefined): void {
    if (until) throw new Refusal(403, "lost_pending", { erase_at: iso(until) });
  }

  /** Holds a reported device until it is to erase itself. A second report doesn't put off the first. */
  #hold({ account, id, proof }: Report, eraseAt: number): void {
    const { online, rotations, store } = this.relay;
    rotations.stopOf(account, id, "lost_report");
    store.run(
      "INSERT OR IGNORE INTO held_devices (account, device, proof, erase_at) VALUES (?, ?, ?, ?)",
      account,
      id,
      proof,
      eraseAt,
    );
    online.end(account, (socket) => socket.device === id);
  }

  #flag(reports: readonly Report[]): void {
    const { blocks, online } = this.relay;
    for (const { account, id, proof } of reports)
      online.device(account, id)?.emit("lost:flag", { targets: [id], ...shownProofs(proof) });
    blocks.putOut("lost_report", ...reports);
  }

  #flagDue(account?: string, most = -1): number {
    const { clock, store } = this.relay;
    const sql = `SELECT account, device AS id, proof FROM held_devices
                 WHERE erase_at <= ? AND account = coalesce(?, account) LIMIT ?`;
    const due = store.all<Report>(sql, clock.now(), account ?? null, most);
    this.#flag(due);
    return due.length;
  }

  /** Nothing for a device that isn't held. Its wait may have run out since the last sweep. */
  #heldUntil(account: string, device: string): number | undefined {
    const eraseAt = this.#eraseAt(account, device);
    if (!eraseAt || eraseAt > this.relay.clock.now()) return eraseAt;
    this.#flagDue(account);
    return undefined;
  }

  #eraseAt(account: string, device: string): number | undefined {
    const sql = "SELECT erase_at FROM held_devices WHERE account = ? AND device = ?";
    return this.relay.store.get<{ erase_at: number }>(sql, account, device)?.erase_at;
  }
}
