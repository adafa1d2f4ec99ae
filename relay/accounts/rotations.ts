import { randomUUID } from "node:crypto";
import { day, minute } from "#core/durations.ts";
import { type RotationFields, rotationStatement, type SignedRotation } from "#crypto/identity/rotation.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { pqSignatureBytes, pqSigningKeyBytes } from "#crypto/primitives/post-quantum.ts";
import { pqSignedBy } from "#crypto/primitives/signed-by.ts";
import type { Device } from "../devices/devices.ts";
import type { Relay } from "../relay.ts";
import { Answer, type Call, type Calls, type Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { iso } from "../server/times.ts";
import type { Prekeys } from "./keys.ts";
import { readVerifier } from "./pins.ts";

/** A move that waits, with all that takes effect when it is complete. */
interface Pending {
  account: string;
  id: string;
  device: string;
  commit_at: number;
  lane: string;
  statement: string;
  prekeys: string;
  pin: Uint8Array;
  lost_verifier: string;
}

/** After two devices have asked at once, nobody may for so long. */
const lockTime = 7 * day;
const clockTolerance = 10 * minute;
const longestStatement = 4000;

/**
 * Moves accounts to new recovery words. Each move waits, since whoever asks may have stolen the old ones: until then any
 * other device stops it.
 */
export class Rotations {
  #timer: { stop(): void } | undefined;

  constructor(private readonly relay: Relay) {
    this.#wait();
  }

  readonly calls: Calls = {
    "GET /api/rotation": (call) => {
      const { account } = this.relay.tokens.caller(call);
      const pending = this.#of(account);
      const lockedUntil = this.#lockedUntil(account);
      return {
        seq: this.#seq(account),
        ...(pending && { pending: shown(pending) }),
        ...(lockedUntil && { locked_until: iso(lockedUntil) }),
      };
    },

    "POST /api/rotation": (call) => this.#request(call),

    "POST /api/rotation/veto": (call) => {
      const device = this.relay.tokens.device(call);
      const pending = this.#of(device.account);
      if (!pending) throw new Refusal(404, "no_pending");
      const why = pending.device === device.id ? "cancelled" : "vetoed";
      if (why === "vetoed") this.relay.pins.expect(device, call.body.maybeText("pin"));
      this.stop(device.account, why);
      return { why };
    },

    "GET /api/keys/{account}/rotations": (call) => ({
      rotations: this.relay.store
        .all<{ seq: number; statement: string; committed_at: number }>(
          "SELECT seq, statement, committed_at FROM rotations WHERE account = ? ORDER BY seq",
          call.part(0).toLowerCase(),
        )
        .map(({ committed_at, seq, statement }) => ({
          ...JSON.parse(statement),
          seq,
          committed_at: iso(committed_at),
        })),
    }),
  };

  /** Refuses keys that an account has left. Whoever has only those must not get an account of their own with them. */
  refuseLeft(identityKey: string): void {
    if (this.#isLeft(identityKey)) throw new Refusal(410, "identity_rotated");
  }

  /** The identity keys that an account has left. What it sent before is bound to them. */
  leftBy(account: string): string[] {
    const sql = "SELECT identity_key AS key FROM left_keys WHERE account = ?";
    return this.relay.store.all<{ key: string }>(sql, account).map(({ key }) => key);
  }

  /** When an account is about to have this key. Its owner may try the new words too early. */
  awaits(identityKey: string): number | undefined {
    const sql = "SELECT commit_at AS at FROM pending_rotations WHERE identity_key = ?";
    return this.relay.store.get<{ at: number }>(sql, identityKey)?.at;
  }

  /** Ends a move that waits, if there is one. */
  stop(account: string, why: string): void {
    const { changes } = this.relay.store.run("DELETE FROM pending_rotations WHERE account = ?", account);
    if (changes > 0) this.relay.notices.write(account, "rotation_voided", { why });
  }

  /** Ends a waiting move that this device has asked for: with the device, the new words would be gone. */
  stopOf(account: string, device: string, why: string): void {
    if (this.#of(account)?.device === device) this.stop(account, why);
  }

  /** The device that waits for a move can say which PIN that is to bring. Gives whether it is the one. */
  takePin({ account, id }: Device, pin: Uint8Array): boolean {
    const sql = "UPDATE pending_rotations SET pin = ? WHERE account = ? AND device = ?";
    return this.relay.store.run(sql, pin, account, id).changes > 0;
  }

  #request(call: Call): Answer {
    const { clock, features, notices, pins, store } = this.relay;
    if (!features.has("rotation")) throw new Refusal(403, "rotation_off");
    const device = this.#asker(call);
    const { account } = device;
    const now = clock.now();
    if (!pins.has(account)) throw new Refusal(409, "no_pin");
    const pin = readVerifier(call.body, "new_pin");
    pins.expect(device, call.body.maybeText("pin"));
    const lockedUntil = this.#lockedUntil(account);
    if (lockedUntil) throw new Refusal(409, "rotation_locked", { until: iso(lockedUntil) });

    const signed = readStatement(call.body.object("rs"));
    const fields = this.#check(account, signed, now);
    this.#checkLane(device, fields, signed, call.body);
    const prekeys = this.relay.keys.readPrekeys(call.body, {
      identityKey: fields.newIdentityKey,
      signingKey: fields.newSigningKey,
      pqSigningKey: signed.new_pq_sk,
    });
    const lostVerifier = call.body.text("lost_verifier");
    this.#makeWay(device, now);
    // Whoever asks has the PIN. A thief who has only the old words would otherwise have a new one first, and stop this.
    pins.cancelReset(account);

    const pending = {
      account,
      id: randomUUID(),
      device: device.id,
      lane: fields.lane,
      // Contacts see to it that the whole wait has passed since the statement's own time.
      commit_at: Math.max(now, fields.at * 1000) + rotationStatement.lanes[fields.lane] * 1000,
    };
    store.run(
      `INSERT INTO pending_rotations (account, id, device, commit_at, lane, statement, prekeys, pin, lost_verifier, identity_key)
        VALUES (@account, @id, @device, @commit_at, @lane, @statement, @prekeys, @pin, @lost_verifier, @identity_key)`,
      {
        account,
        id: pending.id,
        device: pending.device,
        commit_at: pending.commit_at,
        lane: pending.lane,
        statement: JSON.stringify(signed),
        prekeys: JSON.stringify(prekeys),
        pin,
        lost_verifier: lostVerifier,
        identity_key: fields.newIdentityKey,
      },
    );
    notices.write(account, "rotation_requested", { device: device.id, commit_at: iso(pending.commit_at) });
    this.#wait();
    return new Answer(202, shown(pending));
  }

  /** A device that was reported lost counts as blocked here. */
  #asker(call: Call): Device {
    try {
      return this.relay.tokens.device(call);
    } catch (error) {
      if (error instanceof Refusal && error.code === "lost_pending") throw new Refusal(403, "device_blocked");
      throw error;
    }
  }

  #check(account: string, signed: SignedRotation, now: number): RotationFields {
    const { keys, store } = this.relay;
    const fields = rotationStatement.parse(signed.msg);
    if (!fields) throw new Refusal(422, "bad_statement");
    const last = store.get<{ statement: string }>(
      "SELECT statement FROM rotations WHERE account = ? ORDER BY seq DESC LIMIT 1",
      account,
    );
    const prev = rotationStatement.prevOf(last && JSON.parse(last.statement).msg);
    if (fields.seq !== this.#seq(account) + 1 || fields.prev !== prev) throw new Refusal(409, "seq_mismatch");
    const current = keys.of(account);
    const isTheirs =
      fields.account === account &&
      fields.oldIdentityKey === current.identityKey &&
      fields.oldSigningKey === current.signingKey &&
      fields.oldPqHash === rotationStatement.pqHash(current.pqSigningKey);
    if (!isTheirs) throw new Refusal(409, "key_mismatch");
    if (Math.abs(fields.at * 1000 - now) > clockTolerance) throw new Refusal(409, "stale_statement");
    if (!rotationStatement.verify(signed, { pq: true }) || !signedByOldPq(signed, current.pqSigningKey))
      throw new Refusal(422, "bad_signature");
    const isTaken =
      keys.taken({ identityKey: fields.newIdentityKey, signingKey: fields.newSigningKey }) ||
      this.#isLeft(fields.newIdentityKey);
    if (isTaken) throw new Refusal(409, "key_taken");
    return fields;
  }

  /** Refuses a move that would wait for less time than it may. Only who can show more than the words needn't wait for the longest time. */
  #checkLane(device: Device, fields: RotationFields, signed: SignedRotation, body: Given): void {
    const isCosigned =
      fields.deviceId === device.id && rotationStatement.verify(signed, { devicePub: device.pub });
    const claimsOther = fields.deviceId !== "-" && !isCosigned;
    const isTooNew = device.settles_at > this.relay.clock.now();
    if (claimsOther || (fields.lane === "fast" && (!isCosigned || isTooNew)))
      throw new Refusal(403, "not_cosigner");
    if (fields.lane === "passkey") this.relay.pins.expectRecovery(device.account, body.maybeText("recovery"));
  }

  /** The device that joined first has its way. Two that can't be told apart both have to stand back. */
  #makeWay({ account, added_at, id }: Device, now: number): void {
    const { devices, notices, store } = this.relay;
    const other = this.#of(account);
    const asked = other && devices.find(account, other.device);
    if (!asked) return;
    if (asked.id === id || added_at < asked.added_at) {
      this.stop(account, "outranked");
      return;
    }
    const until = now + lockTime;
    store.run("DELETE FROM pending_rotations WHERE account = ?", account);
    store.run("INSERT OR REPLACE INTO rotation_locks (account, until) VALUES (?, ?)", account, until);
    notices.write(account, "rotation_contested", { until: iso(until) });
    throw new Refusal(409, "rotation_contested", { until: iso(until) });
  }

  /** Completes each move that has waited long enough, also those whose time came while the relay was away. */
  #commitDue(): void {
    const due = "SELECT * FROM pending_rotations WHERE commit_at <= ?";
    for (const pending of this.relay.store.all<Pending>(due, this.relay.clock.now())) this.#commit(pending);
  }

  #commit({ account, device, lost_verifier, pin, prekeys, statement }: Pending): void {
    const { clock, keys, notices, online, pins, store, tokens, website } = this.relay;
    const signed: SignedRotation = JSON.parse(statement);
    const fields = rotationStatement.parse(signed.msg) as RotationFields;
    const { newIdentityKey: identityKey, newSigningKey: signingKey } = fields;
    // Another account has moved to the same words meanwhile. To fail here would undo all other moves that are due.
    if (keys.taken({ identityKey, signingKey })) {
      this.stop(account, "key_taken");
      return;
    }
    store.run("DELETE FROM pending_rotations WHERE account = ?", account);
    store.run(
      "INSERT INTO rotations (account, seq, statement, committed_at) VALUES (?, ?, ?, ?)",
      account,
      fields.seq,
      statement,
      clock.now(),
    );
    store.run(
      "INSERT OR IGNORE INTO left_keys (identity_key, account) VALUES (?, ?)",
      fields.oldIdentityKey,
      account,
    );
    const all = {
      identityKey,
      signingKey,
      pqSigningKey: signed.new_pq_sk,
      ...(JSON.parse(prekeys) as Prekeys),
    };
    keys.replace(account, all);
    pins.moved(account, pin);
    // Whoever knew the old words may have enrolled a key of which the owner's devices know nothing.
    website.turnOff(account);
    store.run("UPDATE accounts SET lost_verifier = ? WHERE id = ?", lost_verifier, account);
    // The account's other devices have no words any more, and sign in with their own keys until they get the new ones. So does
    // the device that asked, if it has lost the new words.
    const sql = "UPDATE devices SET role = 'linked' WHERE account = ? AND (id != ? OR cert IS NOT NULL)";
    store.run(sql, account, device);
    tokens.endOthers(account);
    notices.write(account, "rotation_done", { seq: fields.seq });
    online.end(account);
  }

  #wait(earliest = 0): void {
    const { clock, store } = this.relay;
    const sql = "SELECT min(commit_at) AS at FROM pending_rotations";
    const { at } = store.get<{ at: number | null }>(sql) ?? { at: null };
    this.#timer?.stop();
    this.#timer =
      at === null
        ? undefined
        : clock.at(Math.max(at, earliest), async () => {
            // In case it fails, such as on a full disk.
            this.#wait(clock.now() + minute);
            await this.relay.carryOut(() => this.#commitDue());
            this.#wait();
          });
  }

  end(): void {
    this.#timer?.stop();
  }

  #of(account: string): Pending | undefined {
    return this.relay.store.get<Pending>("SELECT * FROM pending_rotations WHERE account = ?", account);
  }

  #seq(account: string): number {
    const sql = "SELECT max(seq) AS seq FROM rotations WHERE account = ?";
    return this.relay.store.get<{ seq: number | null }>(sql, account)?.seq ?? 0;
  }

  #lockedUntil(account: string): number | undefined {
    const sql = "SELECT until FROM rotation_locks WHERE account = ? AND until > ?";
    return this.relay.store.get<{ until: number }>(sql, account, this.relay.clock.now())?.until;
  }

  #isLeft(identityKey: string): boolean {
    const sql = "SELECT 1 FROM left_keys WHERE identity_key = ?";
    return this.relay.store.get(sql, identityKey) !== undefined;
  }
}

function shown({
  commit_at,
  device,
  id,
  lane,
}: Pick<Pending, "commit_at" | "device" | "id" | "lane">): Fields {
  return { id, device, commit_at: iso(commit_at), lane };
}

function readStatement(given: Given): SignedRotation {
  const maybe = (name: keyof SignedRotation, bytes: number) => {
    const key = given.maybeKey(name, bytes);
    return key === undefined ? {} : { [name]: key };
  };
  return {
    msg: given.text("msg", longestStatement),
    sig_old_ed: given.key("sig_old_ed", 64),
    sig_new_ed: given.key("sig_new_ed", 64),
    ...maybe("new_pq_sk", pqSigningKeyBytes),
    ...maybe("sig_new_pq", pqSignatureBytes),
    ...maybe("sig_old_pq", pqSignatureBytes),
    ...maybe("sig_dev", 64),
  };
}

/** An account that signs with two kinds of keys has to sign this with both. */
function signedByOldPq({ msg, sig_old_pq }: SignedRotation, pqSigningKey: string | undefined): boolean {
  if (!pqSigningKey) return true;
  return pqSignedBy(pqSigningKey, sig_old_pq, utf8(msg), rotationStatement.pqContext);
}
