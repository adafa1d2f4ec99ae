import type { Relay } from "../relay.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Call, Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { ShortLived } from "../server/short-lived.ts";
import { hour, iso } from "../server/times.ts";
import { readProofs, shownProofs } from "./proofs.ts";
import type { Caller } from "./tokens.ts";

interface Report {
  account: string;
  device: string;
  proof: string;
  /** Null once the device is to erase itself. */
  erase_at: number | null;
}

/** How long the owner has to cancel a newcomer's report, since the newcomer may be a thief. */
const grace = 48 * hour;
/** How long no newcomer may report after a held device has cancelled: its owner needs time to turn a thief away. */
const respite = hour;

/** Takes reports of lost devices, and tells those and the blocked ones to erase themselves. */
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
      devices.refuseNew({ settles_at: Math.min(settles_at, this.#respites.get(account) ?? now) });
      const eraseAt = lane === "fast" ? now : now + grace;
      const targets = devices.addressed(account).filter((device) => device !== id);
      const reports = targets.map((device) => ({ account, device, proof }));
      if (lane === "fast") this.#flag(reports);
      else for (const report of reports) this.#hold({ ...report, erase_at: eraseAt });
      const facts = { lane, erase_at: iso(eraseAt) };
      if (targets.length > 0) notices.write(account, "lost_reported", { ...facts, from: "device" });
      // Also those of an earlier report that haven't heard of it yet.
      const sql = `SELECT count(*) AS n FROM lost_devices AS lost JOIN devices USING (account)
        WHERE account = ? AND devices.id = lost.device AND devices.id <> ?`;
      return { devices: store.get<{ n: number }>(sql, account, id)?.n ?? 0, ...facts };
    },

    "GET /api/lost/check/{device}": (call) => {
      const { account } = this.#formerOrPresent(call);
      const device = call.part(0);
      const report = this.#current(account, device);
      const proof = this.proofFor(account, device);
      if (proof) return { flag: { targets: [device], ...shownProofs(proof) } };
      return report?.erase_at ? { pending: { erase_at: iso(report.erase_at) } } : {};
    },

    "DELETE /api/lost/report": (call) => {
      const { blocks, clock, devices, notices, pins, store, tokens } = this.relay;
      const { account, device: id } = tokens.caller(call, { cutOff: true });
      this.#flagDue(account);
      blocks.refuse(account, id);
      // One that hasn't registered yet shares the tries of all who sign in.
      const device = devices.find(account, id) ?? { account, id: "", label: "", settles_at: 0 };
      if (pins.has(account)) pins.expect(device, call.body.maybeText("pin"));
      const reports = store.all<Report>("DELETE FROM lost_devices WHERE account = ? RETURNING *", account);
      // A device that hasn't heard of its flag yet is spared too.
      for (const report of reports) if (report.erase_at === null) blocks.lift(account, report.device);
      if (reports.some((report) => report.device === id)) this.#respites.set(account, clock.now() + respite);
      if (reports.length > 0) notices.write(account, "lost_cancelled", {});
      return {};
    },

    "POST /api/lost/erased": (call) => {
      const { devices, store, tokens } = this.relay;
      const { account, device: id } = this.#formerOrPresent(call);
      if (id !== call.body.text("device")) throw new Refusal(403, "device_auth_required");
      // One that is only held can't have heard that it is to. Whoever has it would end the report that way.
      const report = this.#current(account, id);
      if (report?.erase_at) throw refusalOf(report);
      store.run("DELETE FROM lost_devices WHERE account = ? AND device = ?", account, id);
      store.run("UPDATE blocks SET proof = NULL WHERE account = ? AND device = ?", account, id);
      const device = devices.find(account, id);
      if (device) devices.remove(device, "dl_stale");
      else tokens.endDevice(account, id);
      return {};
    },
  };

  /** It was reported or turned away, and hasn't said yet that it is erased. */
  has(account: string, device: string): boolean {
    return this.#of(account, device) !== undefined || this.proofFor(account, device) !== undefined;
  }

  /** What shows a device that it is to erase itself. Nothing while it isn't. */
  proofFor(account: string, device: string): string | undefined {
    const report = this.#of(account, device);
    if (report?.erase_at === null) return report.proof;
    return this.relay.blocks.of(account, device)?.proof ?? undefined;
  }

  /** Turns away a device that was reported lost. */
  refuse(account: string, device: string): void {
    const report = this.#current(account, device);
    if (report) throw refusalOf(report);
  }

  sweep(): Pieces {
    return this.relay.store.inPieces((most) => this.#flagDue(undefined, most));
  }

  /** A new PIN signs a lost device out, and it must still hear that it is to erase itself. */
  #formerOrPresent(call: Call): Caller {
    const { tokens } = this.relay;
    return tokens.signedOut(call) ?? tokens.caller(call, { cutOff: true });
  }

  /** A second report doesn't put off the first. */
  #hold({ account, device, proof, erase_at }: Report): void {
    const { online, rotations, store } = this.relay;
    rotations.stopOf(account, device, "lost_report");
    store.run("INSERT OR IGNORE INTO lost_devices VALUES (?, ?, ?, ?)", account, device, proof, erase_at);
    online.end(account, (socket) => socket.device === device);
  }

  #flag(reports: readonly Omit<Report, "erase_at">[]): void {
    const { blocks, devices, online, pins, rotations, store, website } = this.relay;
    const readable = new Set<string>();
    for (const { account, device, proof } of reports) {
      rotations.stopOf(account, device, "lost_report");
      store.run("INSERT OR REPLACE INTO lost_devices VALUES (?, ?, ?, NULL)", account, device, proof);
      online.device(account, device)?.emit("lost:flag", { targets: [device], ...shownProofs(proof) });
      blocks.add(account, device, proof);
      pins.deviceLeaves({ account, id: device });
      // It goes on making valid digits.
      website.turnOff(account);
      // One that has left the account while it was held may have had them too.
      if (devices.find(account, device)?.has_had_words !== 0) readable.add(account);
    }
    for (const account of readable) pins.putOut(account);
  }

  #flagDue(account?: string, most = -1): number {
    const { clock, store } = this.relay;
    const sql = "SELECT * FROM lost_devices WHERE erase_at <= ? AND account = coalesce(?, account) LIMIT ?";
    const due = store.all<Report>(sql, clock.now(), account ?? null, most);
    this.#flag(due);
    return due.length;
  }

  /** Its wait may have run out since the last sweep. */
  #current(account: string, device: string): Report | undefined {
    if (!this.has(account, device)) return undefined;
    this.#flagDue(account);
    return this.#of(account, device);
  }

  #of(account: string, device: string): Report | undefined {
    const sql = "SELECT * FROM lost_devices WHERE account = ? AND device = ?";
    return this.relay.store.get<Report>(sql, account, device);
  }
}

function refusalOf({ erase_at: at }: Report): Refusal {
  return at === null
    ? new Refusal(403, "device_blocked")
    : new Refusal(403, "lost_pending", { erase_at: iso(at) });
}
