import { day, hour } from "#core/durations.ts";
import { deviceTrust, type SignedText } from "#crypto/devices/device-trust.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";
import type { Caller } from "../accounts/tokens.ts";
import type { Relay } from "../relay.ts";
import { Answer, type Call, type Calls, type Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { iso } from "../server/times.ts";
import { type CheckedDeviceRecord, readRecord, sameDevice } from "./device-records.ts";

/** One device of an account, as it is kept. */
export interface Device {
  account: string;
  id: string;
  pub: string;
  signature: string;
  label: string;
  is_primary: number;
  role: "holder" | "linked";
  /** It has come with the words, or got them since. It may say that it gave them up, and keep them. */
  has_had_words: number;
  spk: string | null;
  spk_sig: string | null;
  cert: string | null;
  added_at: number;
  settles_at: number;
  seen_at: number;
}

/** How long a newcomer waits until it may decide about the account. */
const settlingTime = 72 * hour;
/** A device that wasn't used for so long counts as abandoned. */
const disuse = 30 * day;
/** Clocks of people's devices are often wrong, rarely by more. */
const proofTolerance = day;

/** The devices of each account: who joins, who leaves, and what the others are shown of them. */
export class Devices {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "POST /api/devices": (call) => this.#register(call),

    "GET /api/devices": (call) => {
      const { approvals, deviceLists, features, limits, tokens } = this.relay;
      const { account } = tokens.caller(call);
      return {
        devices: this.#rows(account).map((device) => this.#shownToOwner(device)),
        limit: limits.devices,
        device_list: deviceLists.of(account) ?? null,
        left: this.#left(account),
        ...approvals.of(account),
        link_v3: features.has("link_v3"),
        device_lists: features.has("device_lists"),
        session_v2: features.has("session_v2"),
        shed_words: features.has("shed_words"),
        rotation: features.has("rotation"),
      };
    },

    "DELETE /api/devices/{id}": (call) => {
      const { blocks, lost, tokens } = this.relay;
      const device = tokens.device(call, { cutOff: true });
      const leaves = call.part(0) === device.id;
      if (!leaves) {
        lost.refuse(device.account, device.id);
        this.refuseIfNew(device);
      }
      const gone = this.find(device.account, call.part(0));
      if (gone && leaves) this.remove(gone, "dl_stale");
      else if (gone) blocks.putOut("removed", gone);
      return {};
    },

    "POST /api/devices/link": (call) => {
      const { blocks, clock, features, keys, tokens } = this.relay;
      const device = tokens.device(call);
      if (!features.has("link_v3")) throw new Refusal(403, "link_v3_off");
      const record = readRecord(call.body, device.account, keys.of(device.account), clock.now());
      if (!record.cert) throw new Refusal(422, "cert_required");
      blocks.refuse(record.account, record.id);
      const known = this.find(record.account, record.id);
      // The device was removed while another one renewed its certificate, and would be let in again.
      if (!known && call.body.flag("renews")) throw new Refusal(404, "no_device");
      const renewed = known?.cert && sameDevice(JSON.parse(known.cert), record.cert);
      // A newcomer may give no other device new keys, and lets nobody in while an older device could.
      const mayHarm = known ? !renewed : this.#hasSettledHolder(record.account);
      if (mayHarm) this.refuseIfNew(device);
      this.#put({ ...record, isPrimary: known?.is_primary === 1 }, known, { isLetIn: true });
      return {};
    },
  };

  find(account: string, id: string): Device | undefined {
    return this.relay.store.get<Device>("SELECT * FROM devices WHERE account = ? AND id = ?", account, id);
  }

  /** Who gets what is sent to the account, or to one device of it. */
  addressed(account: string, device?: string): string[] {
    return this.relay.store
      .all<{ id: string }>(
        `SELECT id FROM devices WHERE account = ? AND id = coalesce(?, id)
         AND NOT EXISTS (SELECT 1 FROM blocks WHERE account = devices.account AND device = id)`,
        account,
        device ?? null,
      )
      .map(({ id }) => id);
  }

  shownToOthers(account: string): Fields[] {
    return this.#rows(account)
      .filter(({ id, spk }) => spk && !this.relay.blocks.of(account, id))
      .map(({ id, spk, spk_sig, cert }) => ({ device_id: id, spk, spk_sig, cert: cert && JSON.parse(cert) }));
  }

  /** The text of each device's certificate, by its id. One that was signed with keys that the account has left counts for nobody. */
  certificates(account: string): [id: string, cert: string][] {
    const { pqSigningKey: pq, signingKey: ed } = this.relay.keys.of(account);
    const counts = (cert: SignedText) => deviceTrust.signed(cert, deviceTrust.ctxCert, { ed, pq });
    return this.shownToOthers(account).flatMap(({ device_id, cert }) =>
      cert && counts(cert as SignedText) ? [[String(device_id), String((cert as Fields).msg)]] : [],
    );
  }

  /** Refuses a device that has only just joined: somebody who found the words must not be able to remove the others. */
  refuseIfNew({ settles_at }: Pick<Device, "settles_at">): void {
    const left = settles_at - this.relay.clock.now();
    if (left > 0) throw new Refusal(403, "device_too_new", { settles_in: Math.ceil(left / 1000) });
  }

  /** Refuses the connection of a device that has no place on the account, or that says it is another one. */
  refuseStranger({ account, device }: Caller, id: string): void {
    const { approvals, lost, removed } = this.relay;
    lost.refuse(account, device);
    removed.refuse(account, device);
    const request = approvals.pending(account, device);
    if (request) throw new Refusal(403, "awaiting_approval", { request });
    // A device that gave up its place is refused too, or it would wait for envelopes that never come.
    if (id !== device || !this.find(account, device)) throw new Refusal(403, "device_auth_required");
  }

  seen(account: string, id: string): void {
    const { clock, store } = this.relay;
    store.run("UPDATE devices SET seen_at = ? WHERE account = ? AND id = ?", clock.now(), account, id);
  }

  /** Each device speaks for itself, since they don't all know whom the user has blocked. */
  setHiding(account: string, id: string, on: boolean): void {
    const { store } = this.relay;
    if (!on) store.run("DELETE FROM hiding_devices WHERE account = ? AND device = ?", account, id);
    else
      store.run(
        "INSERT OR IGNORE INTO hiding_devices SELECT account, id FROM devices WHERE account = ? AND id = ?",
        account,
        id,
      );
  }

  anyHides(account: string): boolean {
    return this.relay.store.get("SELECT 1 FROM hiding_devices WHERE account = ?", account) !== undefined;
  }

  /** The account has signed that all others are gone. */
  forgetDeparted(account: string, named: readonly string[]): void {
    this.relay.store.run(
      "DELETE FROM left_devices WHERE account = ? AND device NOT IN (SELECT value FROM json_each(?))",
      account,
      JSON.stringify(named),
    );
  }

  #register(call: Call): Fields | Answer {
    const { approvals, blocks, clock, keys, removed, tokens } = this.relay;
    // Programs register with each start, and one that is only held would take a refusal for a fault.
    const { account, device } = tokens.caller(call, { cutOff: true });
    blocks.refuse(account, device);
    const record = readRecord(call.body, account, keys.of(account), clock.now());
    const at = call.body.whole("device_ts");
    const statement = `velmura.device-auth.v1|${account}|${record.id}|${at}`;
    const late = Math.abs(at * 1000 - clock.now()) > proofTolerance;
    const proof = call.body.key("device_proof", 64);
    // Otherwise a reported device would come back under a new id, without the PIN.
    if (record.id !== device || late || !signedBy(record.pub, proof, statement))
      throw new Refusal(403, "device_auth_required");
    // The PIN was asked for with the sign-in, since the removal has ended the device's tokens.
    if (call.body.flag("again")) removed.forget(account, record.id);
    else removed.refuse(account, record.id);
    const known = this.find(account, record.id);
    if (known?.role === "linked" && !record.cert) throw new Refusal(422, "cert_required");
    if (known?.role === "holder" && record.role === "linked" && !this.#otherHolder(known)) {
      throw new Refusal(422, "cert_last_holder");
    }
    const request = known ? undefined : approvals.awaited(record);
    if (request) return new Answer(202, { pending: true, request });

    const replaced = this.#put(record, known);
    tokens.forgetSignedOut(account, record.id);
    const token = tokens.issue("device", account, record.id);
    return { device_token: token, ...(replaced.length > 0 && { replaced }) };
  }

  /** Keeps the record, and gives the devices that had to make room for it. */
  #put(record: CheckedDeviceRecord, known: Device | undefined, { isLetIn = false } = {}): string[] {
    const { clock, envelopes, keys, notices, removed, store } = this.relay;
    const { account, id } = record;
    const now = clock.now();
    const replaced = known ? [] : this.#makeRoom(account);
    const first = !known && this.#rows(account).length === 0;
    // Without them, nobody gets here before another device has let them in.
    const hasHadWords = record.role === "holder" || (known ? known.has_had_words === 1 : !isLetIn);
    const cert = record.cert ? JSON.stringify(record.cert) : (known?.cert ?? null);
    store.run(
      `INSERT INTO devices (account, id, pub, signature, label, is_primary, role, has_had_words, spk, spk_sig, cert,
        added_at, settles_at, seen_at)
        VALUES (@account, @id, @pub, @signature, @label, @is_primary, @role, @has_had_words, @spk, @spk_sig, @cert,
        @added_at, @settles_at, @seen_at)
       ON CONFLICT DO UPDATE SET signature = excluded.signature, label = excluded.label,
       is_primary = excluded.is_primary, role = excluded.role, has_had_words = excluded.has_had_words,
       spk = excluded.spk, spk_sig = excluded.spk_sig, cert = excluded.cert`,
      {
        account,
        id,
        pub: record.pub,
        signature: record.signature,
        label: record.label,
        is_primary: Number(record.isPrimary),
        role: record.role,
        has_had_words: Number(hasHadWords),
        spk: record.spk ?? null,
        spk_sig: record.spkSig ?? null,
        cert,
        added_at: now,
        settles_at: first ? now : now + settlingTime,
        seen_at: now,
      },
    );
    const shown = [record.spk, record.spkSig, cert].join();
    if (shown !== [known?.spk, known?.spk_sig, known?.cert].join()) keys.changed(account);
    if (!known) {
      store.run("DELETE FROM left_devices WHERE account = ? AND device = ?", account, id);
      envelopes.claim(account, id);
      removed.forget(account, id);
      store.run("DELETE FROM requests WHERE account = ? AND device = ?", account, id);
      const kind = replaced.length > 0 ? "device_replaced" : "device_added";
      notices.write(account, kind, { device_id: id, label: record.label });
    }
    return replaced;
  }

  /**
   * When the account is full, the device that was used longest ago gives up its place. While a newcomer settles,
   * those in use keep theirs: whoever found the words could push out everybody who might stop them.
   */
  #makeRoom(account: string): string[] {
    const { clock, limits, online, removed } = this.relay;
    const now = clock.now();
    const rows = this.#rows(account).sort((a, b) => a.seen_at - b.seen_at);
    const tooMany = rows.length + 1 - limits.devices;
    if (tooMany <= 0) return [];
    const settling = rows.some(({ settles_at }) => settles_at > now);
    const leaving = rows
      .filter(({ id }) => !online.device(account, id))
      .filter(({ settles_at, seen_at }) => !settling || settles_at > now || seen_at < now - disuse)
      .slice(0, tooMany);
    if (leaving.length < tooMany) throw new Refusal(409, "device_cap");
    for (const device of leaving) {
      this.#forget(device);
      // A linked device can't sign the certificate with which it would count again, so its user has to link it.
      if (device.role === "linked") removed.add(account, device.id);
    }
    return leaving.map(({ id }) => id);
  }

  /** Signs a device out for good. */
  remove(device: Device, kind?: string): void {
    const { notices, online, pins, removed, tokens } = this.relay;
    const { account, id, label } = device;
    pins.deviceLeaves(device);
    if (kind === "device_removed") {
      removed.add(account, id);
      online.device(account, id)?.turnAway(kind);
    }
    this.#forget(device);
    tokens.endDevice(account, id);
    if (kind) notices.write(account, kind, { device_id: id, label });
  }

  /** Takes a device off the account. It keeps its token, and can register again with that. */
  #forget({ account, id }: Device): void {
    const { blocks, clock, keys, lost, online, rotations, store } = this.relay;
    rotations.stopOf(account, id, "removed");
    store.run("DELETE FROM devices WHERE account = ? AND id = ?", account, id);
    // A device that was only held until its report counts is blocked as well.
    const isBlocked = blocks.of(account, id) !== undefined || lost.has(account, id);
    store.run(
      "INSERT OR REPLACE INTO left_devices (account, device, at, blocked) VALUES (?, ?, ?, ?)",
      account,
      id,
      clock.now(),
      Number(isBlocked),
    );
    keys.changed(account);
    online.end(account, (socket) => socket.device === id);
  }

  /**
   * Whether a device with the words is there that needn't wait. Without one, a computer that is exchanged within days could hand the account
   * on to none. A reported one counts until it has erased itself: the report may be false.
   */
  #hasSettledHolder(account: string): boolean {
    const now = this.relay.clock.now();
    return this.#rows(account).some(({ role, settles_at }) => role === "holder" && settles_at <= now);
  }

  #otherHolder({ account, id }: Device): boolean {
    return this.#rows(account).some(
      (other) => other.id !== id && other.role === "holder" && !this.relay.blocks.of(account, other.id),
    );
  }

  #shownToOwner(device: Device): Fields {
    const { blocks, clock, online } = this.relay;
    const { account, id } = device;
    const here = online.device(account, id) !== undefined;
    return {
      device_id: id,
      device_pub: device.pub,
      signature: device.signature,
      is_primary: device.is_primary === 1,
      role: device.role,
      label: device.label,
      spk: device.spk,
      spk_sig: device.spk_sig,
      cert: device.cert && JSON.parse(device.cert),
      ...(blocks.of(account, id) && { blocked: true }),
      added_at: iso(device.added_at),
      last_seen_at: iso(here ? clock.now() : device.seen_at),
    };
  }

  /** The list is signed by the account's devices, and the next that could may be off for weeks. */
  #left(account: string): Fields[] {
    return this.relay.store
      .all<{ device: string; at: number; blocked: number }>(
        "SELECT device, at, blocked FROM left_devices WHERE account = ?",
        account,
      )
      .map(({ at, blocked, device }) => ({ device_id: device, at: iso(at), blocked: blocked === 1 }));
  }

  #rows(account: string): Device[] {
    return this.relay.store.all<Device>(
      "SELECT * FROM devices WHERE account = ? ORDER BY added_at, id",
      account,
    );
  }
}
