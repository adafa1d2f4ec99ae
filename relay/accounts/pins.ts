import { day } from "#core/durations.ts";
import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes, sameBytes } from "#crypto/primitives/primitives.ts";
import type { Device } from "../devices/devices.ts";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { iso } from "../server/times.ts";
import { type Asker, PinTries } from "./pin-tries.ts";
import { readProofs } from "./proofs.ts";

interface Pin {
  verifier: Uint8Array;
  /** Of the PINs before this one, the latest first, one behind the other. */
  previous_verifier: Uint8Array | null;
  share: string;
  /** A device was put out that knows the PIN in force, so the next one brings another share. */
  renews: number;
  reset_at: number | null;
  last_reset_done: number;
  recovery: Uint8Array | null;
  /** The device that has registered it. */
  recovery_by: string | null;
}

const digestLength = 32;
/** A device may have been off while the PIN was changed so often. */
const formerPins = 8;
const resetTime = 7 * day;
/** Counts from the start of a reset, so that whoever owns the account can still keep old backups closed. */
const oldBackupsTime = 30 * day;
/** Whoever is on the account could remove devices without end. */
const mostFormerShares = 100;

/**
 * Keeps each account's PIN, in a form from which nobody learns it, and hands out the share of its backup key that
 * the PIN guards.
 */
export class Pins {
  #tries: PinTries;

  constructor(private readonly relay: Relay) {
    this.#tries = new PinTries(relay);
  }

  readonly calls: Calls = {
    "PUT /api/pin": (call) => {
      const device = this.relay.tokens.device(call);
      const verifier = readVerifier(call.body, "pin");
      const pin = this.#of(device.account);
      // Before the PIN is compared, or a new device could guess it here without its tries being counted.
      this.relay.devices.refuseIfNew(device);
      if (pin && sameBytes(pin.verifier, verifier)) {
        // A change that was still to come may have gone with the move.
        this.#goesWithMove(device, call.body);
        return this.#shares(device.account);
      }
      // The change had to wait on its device, and mustn't take the place of a newer one.
      if (pin && call.body.has("old")) this.expect(device, call.body.text("old"));
      if (pin) {
        const movesOn = this.#goesWithMove(device, call.body);
        this.#replace(device.account, verifier, { renews: lacksShare(pin, call.body), movesOn });
        this.#signOutOthers(device);
        this.#endRecoveryBy(device.account, (by) => this.#isOut(device.account, by));
        this.relay.notices.write(device.account, "pin_changed", {});
        return this.#shares(device.account);
      }
      const sql = "INSERT INTO pins (account, verifier, share) VALUES (?, ?, ?)";
      this.relay.store.run(sql, device.account, verifier, newShare());
      this.#signOutNewcomers(device.account);
      this.relay.notices.write(device.account, "pin_set", {});
      return this.#shares(device.account);
    },

    "POST /api/pin/check": (call) => {
      const device = this.relay.tokens.device(call);
      this.expect(device, call.body.maybeText("pin"));
      return this.#shares(device.account);
    },

    "GET /api/pin/previous-share": (call) => {
      const { account } = this.relay.tokens.caller(call);
      // The others are for those alone who show the PIN.
      const [latest, ...others] = this.#formerShares(account, { afterReset: true });
      if (latest) return shown(latest, others);
      const opensAt = this.#oldBackupsAt(account);
      if (opensAt) throw new Refusal(425, "not_yet", { available_at: iso(opensAt) });
      throw new Refusal(404, "none");
    },

    "DELETE /api/pin/previous-share": (call) => {
      const device = this.relay.tokens.device(call);
      const { account, added_at } = device;
      if (!this.#oldBackupsAt(account)) return {};
      if (added_at >= this.#existing(account).last_reset_done) throw new Refusal(403, "device_after_reset");
      this.relay.devices.refuseIfNew(device);
      this.relay.store.run("DELETE FROM former_shares WHERE account = ? AND opens_at > 0", account);
      this.relay.notices.write(account, "old_backups_cancelled", {});
      return {};
    },

    "PUT /api/pin/recovery": (call) => {
      const device = this.relay.tokens.device(call);
      const recovery = digestOf(call.body.text("recovery"));
      this.#existing(device.account);
      this.relay.devices.refuseIfNew(device);
      this.#set(device.account, { recovery, recovery_by: device.id });
      this.relay.notices.write(device.account, "pin_recovery_set", {});
      return {};
    },

    "DELETE /api/pin/recovery": (call) => {
      const device = this.relay.tokens.device(call);
      if (!this.#of(device.account)?.recovery) return {};
      this.relay.devices.refuseIfNew(device);
      this.#set(device.account, { recovery: null });
      this.relay.notices.write(device.account, "pin_recovery_removed", { device_id: device.id });
      return {};
    },

    "DELETE /api/pin/reset": (call) => {
      const { account } = this.relay.tokens.device(call);
      this.cancelReset(account);
      return {};
    },

    "POST /api/security/not-me": (call) => {
      const { blocks, devices, notices, tokens } = this.relay;
      const device = tokens.device(call);
      const { account } = device;
      const other = devices.find(account, call.body.text("device_id"));
      const verifier = readVerifier(call.body, "new_pin");
      this.expect(device, call.body.maybeText("pin"));
      devices.refuseIfNew(device);
      if (!other || other.id === device.id) throw new Refusal(404, "no_device");

      const movesOn = this.#goesWithMove(device, call.body);
      const until = blocks.putOut("not_me", { account, id: other.id, proof: readProofs(call.body) });
      this.cancelReset(account);
      this.#endRecoveryBy(account, (by) => this.#isOut(account, by));
      this.#replace(account, verifier, { renews: true, movesOn });
      // The blocked device keeps its token: it has to hear that it is to erase itself.
      this.#signOutOthers(device, other.id);
      tokens.endDevice(account, device.id);
      notices.write(account, "device_blocked", {
        device_id: other.id,
        label: other.label,
        until: iso(until),
      });
      return {
        token: tokens.issue("account", account, device.id),
        device_token: tokens.issue("device", account, device.id),
        ...this.#shares(account),
        blocked_until: iso(until),
      };
    },
  };

  /** Tells whoever had to wait for it that their old backups open again. */
  sweep(): Pieces {
    const { clock, notices, store } = this.relay;
    const sql = "SELECT DISTINCT account FROM former_shares WHERE opens_at <= ? AND NOT told LIMIT ?";
    return store.inPieces((most) => {
      const due = store.all<{ account: string }>(sql, clock.now(), most);
      for (const { account } of due) {
        store.run(
          "UPDATE former_shares SET told = 1 WHERE account = ? AND opens_at <= ?",
          account,
          clock.now(),
        );
        notices.write(account, "old_backups_back", {});
      }
      return due.length;
    });
  }

  has(account: string): boolean {
    return this.#of(account) !== undefined;
  }

  /** What a device that is signed in may know about the PIN. */
  facts(account: string): Fields {
    const pin = this.#of(account);
    const oldBackupsAt = this.#oldBackupsAt(account);
    return {
      pin_set: pin !== undefined,
      ...(pin && { share_id: idOf(pin.share) }),
      ...resetFacts(pin),
      ...(oldBackupsAt && { old_backups_at: iso(oldBackupsAt) }),
    };
  }

  /** What somebody with the words may know before they have the PIN. */
  status(account: string): Fields {
    const pin = this.#of(account);
    return {
      ...resetFacts(pin),
      ...(pin?.reset_at === null && this.#wasReset(account) && { reset_done: true }),
    };
  }

  /** Refuses a device without the right PIN. */
  expect(device: Asker & Pick<Device, "account" | "settles_at">, given: string | undefined): void {
    const { account, id, settles_at } = device;
    const pin = this.#existing(account);
    // New devices share one count of tries with all who sign in, or each would bring fresh tries.
    const settled = settles_at <= this.relay.clock.now();
    this.#check(account, settled ? id : "", pin, given, device);
  }

  /**
   * Lets somebody in who has the words, when they have the PIN too or one of the two ways around it. Gives what opens the account's
   * backups.
   */
  signIn(account: string, body: Given): Fields {
    const pin = this.#of(account);
    if (!pin) return {};
    if (body.has("recovery")) this.#recover(account, body);
    else if (body.maybeText("reset") === "start") this.#startReset(account, pin);
    else if (body.maybeText("reset") === "complete") this.#completeReset(account, pin, body);
    else this.#check(account, "", pin, body.maybeText("pin"));
    return this.#shares(account);
  }

  /** Refuses whoever can't show what replaces a forgotten PIN. */
  expectRecovery(account: string, given: string | undefined): void {
    const { recovery } = this.#existing(account);
    if (!recovery || given === undefined) throw new Refusal(403, "no_recovery");
    // Nobody guesses the right one, so it counts also while the PIN is locked.
    if (!sameBytes(digestOf(given), recovery)) this.#tries.count(account, "", false);
  }

  /** Takes the verifier that the account's new words make of the same PIN. */
  moved(account: string, verifier: Uint8Array): void {
    this.cancelReset(account);
    this.#tries.forgetStrangers(account);
    this.#set(account, { verifier, previous_verifier: null });
  }

  /** Renews the share, since a device with the words was put out: what is backed up from now on doesn't open there. */
  putOut(account: string): void {
    const pin = this.#of(account);
    if (!pin) return;
    this.#renewShare(account, pin);
    this.#set(account, { renews: 1 });
    // The devices that are left take the new share.
    this.relay.online.emit(account, "security:notice", {});
  }

  /**
   * Takes away a passkey that a leaving device has registered in place of the PIN, if it may not know the PIN in force: it was signed out by
   * a new one, or was here before a reset.
   */
  deviceLeaves({ account, id }: Pick<Device, "account" | "id">): void {
    const { devices, tokens } = this.relay;
    const resetAt = this.#of(account)?.last_reset_done ?? 0;
    const wasBefore = (devices.find(account, id)?.added_at ?? 0) < resetAt;
    if (wasBefore || !tokens.has(account, id)) this.#endRecoveryBy(account, (by) => by === id);
  }

  cancelReset(account: string): void {
    if ((this.#of(account)?.reset_at ?? null) === null) return;
    this.#set(account, { reset_at: null });
    this.relay.notices.write(account, "pin_reset_cancelled", {});
  }

  #recover(account: string, body: Given): void {
    const verifier = readVerifier(body, "new_pin");
    this.expectRecovery(account, body.maybeText("recovery"));
    this.#replace(account, verifier);
    this.#signOutNewcomers(account);
    this.relay.notices.write(account, "pin_recovered", {});
  }

  #startReset(account: string, pin: Pin): never {
    const now = this.relay.clock.now();
    const due = iso((pin.reset_at ?? now) + resetTime);
    if (pin.reset_at === null) {
      this.#set(account, { reset_at: now });
      this.relay.notices.write(account, "pin_reset_started", { due_at: due });
    }
    throw new Refusal(202, "reset_started", { reset_due_at: due });
  }

  #completeReset(account: string, pin: Pin, body: Given): void {
    if (pin.reset_at === null) {
      if (!this.#wasReset(account)) throw new Refusal(403, "no_reset");
      // The answer was lost, or another device was quicker. Whoever has the new PIN comes in with it.
      this.#check(account, "", pin, body.maybeText("pin"));
      return;
    }
    const now = this.relay.clock.now();
    const due = pin.reset_at + resetTime;
    if (due > now) throw new Refusal(403, "reset_not_due", { reset_due_at: iso(due) });
    const verifier = readVerifier(body, "pin");
    const opensAt = pin.reset_at + oldBackupsTime;
    this.#endRecoveryBy(account, (by) => this.#isOut(account, by));
    this.#replace(account, verifier, { renews: true });
    this.#signOutNewcomers(account);
    this.relay.store.run(
      "UPDATE former_shares SET opens_at = ?, told = 0 WHERE account = ? AND opens_at <= ?",
      opensAt,
      account,
      now,
    );
    this.#set(account, { reset_at: null, last_reset_done: now });
    this.relay.notices.write(account, "pin_reset_done", { old_backups_at: iso(opensAt) });
  }

  #check(account: string, device: string, pin: Pin, given: string | undefined, by?: Asker): void {
    if (given === undefined) throw new Refusal(403, "pin_required");
    const digest = digestOf(given);
    const right = sameBytes(digest, pin.verifier);
    // A device that still uses an earlier PIN isn't counted as guessing. Both are the same where it was chosen again.
    const old = !right && former(pin).some((verifier) => sameBytes(digest, verifier));
    if (old) throw new Refusal(403, "pin_wrong", { tries_left: this.#tries.left(account, device) });
    this.#tries.count(account, device, right, by);
  }

  /** The last reset was completed, and not cancelled. */
  #wasReset(account: string): boolean {
    const resets = ["pin_reset_started", "pin_reset_cancelled", "pin_reset_done"];
    return this.relay.notices.lastOf(account, resets) === "pin_reset_done";
  }

  /** Whoever was put out or has left, and has the words, would come back past the new PIN with a passkey that they have registered. */
  #endRecoveryBy(account: string, isMeant: (device: string) => boolean): void {
    const { recovery, recovery_by } = this.#of(account) ?? {};
    if (!recovery || !recovery_by || !isMeant(recovery_by)) return;
    this.#set(account, { recovery: null });
    this.relay.notices.write(account, "pin_recovery_removed", { device_id: recovery_by });
  }

  /** Whether a device was removed or blocked. */
  #isOut(account: string, device: string): boolean {
    return this.relay.devices.addressed(account, device).length === 0;
  }

  /** Whoever waits for a move tells a new PIN also as the new words make it, and the move brings that. */
  #goesWithMove(device: Device, body: Given): boolean {
    return body.has("moved_pin") && this.relay.rotations.takePin(device, readVerifier(body, "moved_pin"));
  }

  /**
   * Puts a new PIN in force, and stops a move to new words that has the old one with it, which would bring that back. With the new PIN, the
   * share may be renewed too.
   */
  #replace(account: string, verifier: Uint8Array, { renews = false, movesOn = false } = {}): void {
    if (!movesOn) this.relay.rotations.stop(account, "pin");
    // Nobody has guessed this one yet, and the account's devices have to sign in with it.
    this.#tries.forgetStrangers(account);
    const before = this.#existing(account);
    const earlier = [before.verifier, ...former(before)].slice(0, formerPins);
    if (renews || before.renews) this.#renewShare(account, before);
    this.#set(account, { verifier, previous_verifier: Buffer.concat(earlier), renews: 0 });
  }

  /** What is backed up from now on opens with another share. */
  #renewShare(account: string, { share }: Pin): void {
    const { store } = this.relay;
    this.#set(account, { share: newShare() });
    store.run("INSERT INTO former_shares (account, share) VALUES (?, ?)", account, share);
    store.run(
      `DELETE FROM former_shares WHERE id IN
       (SELECT id FROM former_shares WHERE account = ? ORDER BY id DESC LIMIT -1 OFFSET ${mostFormerShares})`,
      account,
    );
  }

  /** What opens the account's backups: the share in force, and the former ones but for those that wait after a reset. */
  #shares(account: string): Fields {
    return shown(this.#existing(account).share, this.#formerShares(account));
  }

  /** The latest first. */
  #formerShares(account: string, { afterReset = false } = {}): string[] {
    const sql = `SELECT share FROM former_shares WHERE account = ? AND opens_at BETWEEN ? AND ? ORDER BY id DESC`;
    return this.relay.store
      .all<{ share: string }>(sql, account, Number(afterReset), this.relay.clock.now())
      .map(({ share }) => share);
  }

  /** When the next of those open that had to wait, or when the last of them did. */
  #oldBackupsAt(account: string): number | undefined {
    const sql = `SELECT coalesce(min(iif(opens_at > ?, opens_at, NULL)), max(opens_at)) AS at
                 FROM former_shares WHERE account = ?`;
    return this.relay.store.get<{ at: number | null }>(sql, this.relay.clock.now(), account)?.at || undefined;
  }

  /** Signs out whoever has signed in and isn't on the account yet: they could still join it, past the new PIN. */
  #signOutNewcomers(account: string): void {
    this.relay.tokens.endOthers(account, ...this.relay.devices.addressed(account));
  }

  #signOutOthers({ account, id }: Device, ...but: string[]): void {
    this.relay.tokens.endOthers(account, id, ...but);
    this.relay.online.end(account, (socket) => socket.device !== id);
  }

  #set(account: string, fields: Partial<Pin>): void {
    for (const [field, value] of Object.entries(fields)) {
      this.relay.store.run(`UPDATE pins SET ${field} = ? WHERE account = ?`, value, account);
    }
  }

  #existing(account: string): Pin {
    const pin = this.#of(account);
    if (!pin) throw new Refusal(409, "no_pin");
    return pin;
  }

  #of(account: string): Pin | undefined {
    return this.relay.store.get<Pin>("SELECT * FROM pins WHERE account = ?", account);
  }
}

function former({ previous_verifier: all }: Pin): Uint8Array[] {
  const count = (all?.length ?? 0) / digestLength;
  return Array.from({ length: count }, (_, at) =>
    (all as Uint8Array).subarray(at * digestLength, (at + 1) * digestLength),
  );
}

function resetFacts(pin: Pin | undefined): Fields {
  const due = pin && pin.reset_at !== null && pin.reset_at + resetTime;
  return { recovery_set: !!pin?.recovery, ...(due && { reset_due_at: iso(due) }) };
}

/** Only the digest of a verifier is kept. */
export function readVerifier(body: Given, name: "pin" | "new_pin" | "moved_pin"): Uint8Array {
  const text = body.has(name) ? body.text(name) : "";
  if (readBase64(text)?.length !== 32) throw new Refusal(422, `bad_${name}`);
  return digestOf(text);
}

/** Names a share. By this, a device finds out whether the one that it has is still in force. */
function idOf(share: string): string {
  return toBase64(digestOf(share));
}

function shown(share: string, former: string[]): Fields {
  return { share, ...(former.length > 0 && { former }) };
}

function newShare(): string {
  return toBase64(randomBytes(32));
}

/**
 * Whether a device lacks the share in force. Whoever has reset the PIN may have done so against the owner's will, and mustn't be able to
 * open what is backed up once a device that lacks the share in force has chosen another one.
 */
function lacksShare({ share }: Pin, body: Given): boolean {
  return body.has("share_id") && body.textOrEmpty("share_id") !== idOf(share);
}
