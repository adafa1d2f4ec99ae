import { day, minute } from "#core/durations.ts";
import { retentionWindow } from "#records/relay-retention.ts";
import type { Sleeper } from "../devices/push.ts";
import type { Relay } from "../relay.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Fields } from "../server/requests/calls.ts";
import { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { NoRoom } from "../server/shares/disk-share.ts";
import { iso } from "../server/times.ts";

/** What a row takes beside what is in it. */
const rowBytes = 200;

interface Envelope {
  id: number;
  ciphertext: string;
  type: string;
  sender: string | null;
  at: number;
  device: string;
  to_device: number;
}

/** So many characters are read for a device at a time. */
const mostAtOnce = 1_000_000;
/** So many envelopes are deleted at a time. */
const piece = 5;
/** After so long a caller gives up. */
export const ringLasts = 45_000;
/** Who stops ringing so shortly before the end has let the time run out. */
const lastMoments = 2000;

/** A call whose offer a device hasn't fetched yet. */
export interface WaitingCall {
  readonly cid: string;
  /** Nobody has answered or declined it so far. */
  readonly missed: boolean;
  /** It would still ring if the user hadn't declined it on another device behind its lock. */
  readonly declined: boolean;
  /** The envelope for which the device is to ring. */
  offer?: number;
}

/** One queue for each device. What it accepted stays until the device says that it has it. */
export class Envelopes {
  constructor(private readonly relay: Relay) {}

  /**
   * Accepts one item, or as much of a batch as it can. It refuses only when nothing was accepted, since a refused frame
   * isn't sent again. `who` names whose rate limit is charged, also for anonymous senders, and `address` whose share of the disk.
   */
  accept(who: string, address: string, given: Given, sender?: string): void {
    const { limits, rates } = this.relay;
    const items = given.has("items") ? given.objects("items", limits.batchSize) : [given];
    rates.count(who, limits.envelopesPerMinute, items.length);
    const ringing: Sleeper[] = [];
    let taken = 0;
    let why: unknown;
    for (const item of items) {
      try {
        ringing.push(...this.#accept(address, item, [item.text("to")], sender));
        taken++;
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        why = error;
      }
    }
    if (taken === 0 && why) throw why;
    this.#ring(ringing);
  }

  /** Takes one item for many accounts. */
  acceptForGroup(who: string, address: string, item: Given): void {
    const { limits, rates } = this.relay;
    const members = item.texts("to", limits.groupSize);
    rates.count(who, limits.envelopesPerMinute, members.length);
    this.#ring(this.#accept(address, item, members));
  }

  /** Takes a stranger's first word. It wakes nobody: only its reader can tell whether it is welcome. */
  acceptKnock(address: string, account: string, ciphertext: string): void {
    this.#accept(address, new Given({ type: "knock", ciphertext }), [account]);
  }

  /**
   * What waits for a device behind the last envelope that it was sent, up to a million characters, or one envelope. With `wakes`,
   * only messages.
   */
  waiting(account: string, device: string, after: number, most: number, { wakes = false } = {}): Envelope[] {
    const envelopes = this.relay.store.each<Envelope>(
      `SELECT envelopes.id, ciphertext, type, sender, at, device, to_device
       FROM envelopes JOIN letters ON letters.id = letter
       WHERE account = ? AND device = ? AND envelopes.id > ? ${wakes ? "AND envelopes.wakes" : ""}
       ORDER BY envelopes.id LIMIT ?`,
      account,
      device,
      after,
      most,
    );
    const page: Envelope[] = [];
    let length = 0;
    for (const envelope of envelopes) {
      length += envelope.ciphertext.length;
      if (page.length > 0 && length > mostAtOnce) break;
      page.push(envelope);
    }
    return page;
  }

  /** The newest message among what waits for a device. */
  lastToWake(account: string, device: string): number | undefined {
    const sql =
      "SELECT id FROM envelopes WHERE account = ? AND device = ? AND wakes ORDER BY id DESC LIMIT 1";
    return this.relay.store.get<{ id: number }>(sql, account, device)?.id;
  }

  /** The last few calls of a day that wait for a device, the newest first, but for those that were declined on it. */
  waitingCalls(account: string, device: string): WaitingCall[] {
    const now = this.relay.clock.now();
    const offers = this.relay.store.all<{ id: number; ring: string; settled: string | null; rings: number }>(
      `SELECT id, ring, settled, rings_until > ? AS rings FROM envelopes
       WHERE account = ? AND device = ? AND rings_until > ? AND settled IS NOT ?
       ORDER BY rings_until DESC, id DESC LIMIT 8`,
      now,
      account,
      device,
      now - day,
      device,
    );
    const calls = new Map<string, WaitingCall>();
    for (const { id, ring: cid, rings, settled } of offers) {
      const isOn = rings === 1 && !this.#ringEndWaits(account, device, cid);
      // Somebody may be asked again to join a group's call that they have declined.
      const call = calls.get(cid) ?? { cid, missed: settled === null, declined: isOn && !!settled };
      if (isOn && !settled) call.offer = id;
      calls.set(cid, call);
    }
    return [...calls.values()];
  }

  /** Notes that one of the account's devices has answered or declined this call. It isn't missed, but may ring on for the others. */
  take(account: string, device: string, cid: string): void {
    if (this.#ringEndWaits(account, device, cid)) return;
    this.relay.store.run(
      `UPDATE envelopes SET settled = ''
       WHERE account = ? AND device = ? AND rings_until > ? AND ring = ? AND settled IS NULL`,
      account,
      device,
      this.relay.clock.now() + lastMoments,
      cid,
    );
  }

  /** The user has declined this call on another device, or on this one, behind its lock. */
  decline(account: string, device: string, cid: string, on: string): void {
    this.relay.store.run(
      `UPDATE envelopes SET settled = ?
       WHERE account = ? AND device = ? AND rings_until IS NOT NULL AND ring = ? AND coalesce(settled, '') = ''`,
      on,
      account,
      device,
      cid,
    );
  }

  #ringEndWaits(account: string, device: string, cid: string): boolean {
    const sql = "SELECT 1 FROM envelopes WHERE account = ? AND device = ? AND ring_end = ?";
    return this.relay.store.get(sql, account, device, cid) !== undefined;
  }

  /** Deletes an envelope that its device has. The device may say so twice. */
  acknowledge(account: string, device: string, id: string): void {
    this.relay.store.run(
      "DELETE FROM envelopes WHERE id = ? AND account = ? AND device = ?",
      Number(id) || 0,
      account,
      device,
    );
  }

  /** A new device gets what came while the account had none, or only blocked ones. */
  claim(account: string, device: string): void {
    this.relay.store.run(
      "UPDATE envelopes SET device = ? WHERE account = ? AND device IS NULL",
      device,
      account,
    );
  }

  /** Nobody reads any more what waits for this device. */
  end(account: string, device: string): void {
    this.relay.store.run(
      `INSERT INTO ended_queues (account, device, last)
       SELECT account, device, id FROM envelopes WHERE account = ? AND device = ? ORDER BY id DESC LIMIT 1`,
      account,
      device,
    );
  }

  /** What a clock that was ahead has dated would be shown below what is written from now on. */
  dateNoLater(): void {
    const now = this.relay.clock.now();
    this.relay.store.run("UPDATE letters SET at = ? WHERE at > ?", now, now);
  }

  /** A letter may have thousands of envelopes, and goes with its last one. */
  *sweep(): Pieces {
    const { clock, store } = this.relay;
    const sql = `DELETE FROM envelopes WHERE id IN
      (SELECT envelopes.id FROM letters JOIN envelopes ON letter = letters.id WHERE at <= ? LIMIT ?)`;
    yield* store.inPieces((most) => store.run(sql, clock.now() - retentionWindow, most).changes, piece);
    yield* store.inPieces((most) => this.#dropEnded(most), piece);
  }

  #dropEnded(most: number): number {
    const { store } = this.relay;
    const ended = store.get<{ id: number; account: string; device: string | null; last: number }>(
      "SELECT * FROM ended_queues LIMIT 1",
    );
    if (!ended) return 0;
    const { changes } = store.run(
      "DELETE FROM envelopes WHERE account = ? AND device IS ? AND id <= ? LIMIT ?",
      ended.account,
      ended.device,
      ended.last,
      most,
    );
    if (changes < most) store.run("DELETE FROM ended_queues WHERE id = ?", ended.id);
    return most;
  }

  /** Tells devices of calls, each a single time for all that came together. */
  #ring(sleepers: readonly Sleeper[]): void {
    const each = new Map(sleepers.map((sleeper) => [`${sleeper.account} ${sleeper.device}`, sleeper]));
    for (const sleeper of each.values()) this.relay.push.ring(sleeper);
  }

  /** Gives the devices for which a call begins or ends to ring. */
  #accept(address: string, item: Given, accounts: readonly string[], sender?: string): Sleeper[] {
    const { clock, disk, limits, push, shares, store, test } = this.relay;
    const to = [...new Set(accounts.map((account) => account.toLowerCase()))];
    const dev = item.maybeText("dev");
    const type = item.maybeText("type") ?? "seal";
    const ciphertext = item.text("ciphertext", limits.envelopeLength);
    const wakes = item.maybeText("wake") === "msg";
    const ring = callNamed(item, "ring");
    const ringEnd = callNamed(item, "ring_end");
    const at = clock.now();
    test?.received.push({ to, dev, type, ciphertext, from: sender, wake: item.maybeText("wake") });

    const copies = to.flatMap((account) => this.#copies(account, dev));
    if (copies.length === 0) throw new Refusal(404, "no_recipient");
    if (item.flag("ephemeral")) {
      if (!shares.allows("signs", address, limits.signsPerMinute, minute)) return [];
      const letter = { ciphertext, type, at: iso(at), ...(sender && { from: sender }), ...(dev && { dev }) };
      for (const { account, device } of copies) this.#socket(account, device)?.emit("message:new", letter);
      return [];
    }
    const size = ciphertext.length + rowBytes * (copies.length + 1);
    if (!disk.takes("messages", address, size)) throw new NoRoom();
    const letter = store.run(
      "INSERT INTO letters (ciphertext, type, sender, at) VALUES (?, ?, ?, ?)",
      ciphertext,
      type,
      sender ?? null,
      at,
    );
    const ringing: Sleeper[] = [];
    for (const { account, device } of copies) {
      const { lastId } = store.run(
        `INSERT INTO envelopes (letter, account, device, to_device, wakes, ring, rings_until, ring_end)
        VALUES (@letter, @account, @device, @to_device, @wakes, @ring, @rings_until, @ring_end)`,
        {
          letter: letter.lastId,
          account,
          device,
          to_device: dev ? 1 : 0,
          wakes: wakes ? 1 : 0,
          ring,
          rings_until: ring && at + ringLasts,
          ring_end: ringEnd,
        },
      );
      this.#socket(account, device)?.deliver();
      if (device === null) continue;
      if (wakes) push.wake({ account, device }, lastId);
      if (ring || ringEnd) ringing.push({ account, device });
    }
    return ringing;
  }

  /** One for each device that is meant. An account that has none yet gets it with its first one. */
  #copies(account: string, dev: string | undefined): { account: string; device: string | null }[] {
    const devices: (string | null)[] = this.relay.devices.addressed(account, dev);
    if (devices.length === 0 && !dev && this.relay.accounts.has(account)) devices.push(null);
    return devices.map((device) => ({ account, device }));
  }

  #socket(account: string, device: string | null) {
    return device === null ? undefined : this.relay.online.device(account, device);
  }
}

/** The id of the call that an item with this mark belongs to. It is passed on to devices, so nothing else counts as one. */
function callNamed(item: Given, mark: "ring" | "ring_end"): string | null {
  const cid = item.flag(mark) ? item.maybeText("cid") : undefined;
  return cid && /^[0-9a-f]{16}$/.test(cid) ? cid : null;
}

export function shown({ id, ciphertext, type, sender, at, device, to_device }: Envelope): Fields {
  return {
    id: String(id),
    ciphertext,
    type,
    at: iso(at),
    ...(sender && { from: sender }),
    ...(to_device && { dev: device }),
  };
}
