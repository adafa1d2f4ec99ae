import { randomUUID } from "node:crypto";
import { hour } from "#core/durations.ts";
import type { Relay } from "../relay.ts";
import type { Call, Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { iso } from "../server/times.ts";
import type { CheckedDeviceRecord } from "./device-records.ts";

interface ApprovalRow {
  id: string;
  account: string;
  device: string;
  label: string;
  at: number;
  until: number;
  approved: number;
}

/** The longest that a request waits, so that losing the only other device locks nobody out for good. */
const longestWait = 72 * hour;
/** Whoever has found the words may ask for any number of devices. */
const mostShown = 100;

/** Lets an account's devices decide who joins them, for accounts that want it. */
export class Approvals {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "PUT /api/devices/approval": (call) => {
      const { devices, notices, pins, store, tokens } = this.relay;
      const device = tokens.device(call);
      const { account } = device;
      const on = call.body.flag("on");
      if (on === this.#wanted(account)) return { approval: on };
      devices.refuseIfNew(device);
      if (!on && pins.has(account)) pins.expect(device, call.body.maybeText("pin"));
      store.run("UPDATE accounts SET approval = ? WHERE id = ?", Number(on), account);
      if (!on) store.run("DELETE FROM requests WHERE account = ?", account);
      notices.write(account, on ? "device_approval_on" : "device_approval_off", {});
      return { approval: on };
    },

    "POST /api/devices/requests/{id}/approve": (call) => {
      this.relay.store.run("UPDATE requests SET approved = 1 WHERE id = ?", this.#asked(call).id);
      return {};
    },

    "POST /api/devices/requests/{id}/deny": (call) => {
      const { blocks, notices, store } = this.relay;
      const { id, account, device, label } = this.#asked(call);
      store.run("DELETE FROM requests WHERE id = ?", id);
      const until = blocks.putOut("denied", { account, id: device });
      notices.write(account, "device_request_denied", { device_id: device, label, until: iso(until) });
      return {};
    },
  };

  /** What the owner is shown of it. */
  of(account: string): { approval: boolean; requests: Fields[] } {
    const rows = this.relay.store.all<ApprovalRow>(
      `SELECT * FROM requests WHERE account = ? AND approved = 0 AND until > ? ORDER BY at LIMIT ${mostShown}`,
      account,
      this.relay.clock.now(),
    );
    return { approval: this.#wanted(account), requests: rows.map(shown) };
  }

  /** What a device that would like to join still waits for; nothing when it may. */
  awaited({ account, id, label }: CheckedDeviceRecord): Fields | undefined {
    const { clock, notices, store } = this.relay;
    if (!this.needed(account)) return undefined;
    const pending = this.pending(account, id);
    if (pending) return pending;
    // It was approved, or nobody has answered in time. The request stays until the device has its place: there may be none just now.
    if (store.get("SELECT 1 FROM requests WHERE account = ? AND device = ?", account, id)) return undefined;

    const now = clock.now();
    const until = now + longestWait;
    const request = { id: randomUUID(), account, device: id, label, at: now, until, approved: 0 };
    store.run(
      `INSERT INTO requests (id, account, device, label, at, until, approved)
        VALUES (?, ?, ?, ?, ?, ?, 0)`,
      request.id,
      account,
      id,
      label,
      now,
      until,
    );
    notices.write(account, "device_requested", {
      request: request.id,
      device_id: id,
      label,
      until: iso(until),
    });
    return shown(request);
  }

  /** Whether there is somebody who wants to be asked. */
  needed(account: string): boolean {
    return this.#wanted(account) && this.relay.devices.addressed(account).length > 0;
  }

  /** A request that nobody has answered yet and that hasn't run out. */
  pending(account: string, device: string): Fields | undefined {
    const row = this.relay.store.get<ApprovalRow>(
      "SELECT * FROM requests WHERE account = ? AND device = ? AND approved = 0 AND until > ?",
      account,
      device,
      this.relay.clock.now(),
    );
    return row && shown(row);
  }

  #wanted(account: string): boolean {
    const sql = "SELECT approval FROM accounts WHERE id = ?";
    return this.relay.store.get<{ approval: number }>(sql, account)?.approval === 1;
  }

  #asked(call: Call): ApprovalRow {
    const { devices, store, tokens } = this.relay;
    const device = tokens.device(call);
    const request = store.get<ApprovalRow>(
      "SELECT * FROM requests WHERE id = ? AND account = ? AND approved = 0 AND until > ?",
      call.part(0),
      device.account,
      this.relay.clock.now(),
    );
    if (!request) throw new Refusal(404, "no_request");
    devices.refuseIfNew(device);
    return request;
  }
}

function shown({ id, label, device, at, until }: ApprovalRow): Fields {
  return { request: id, label, device_id: device, at: iso(at), until: iso(until) };
}
