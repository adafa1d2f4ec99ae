import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes, sameBytes } from "#crypto/primitives/primitives.ts";
import type { Device } from "../devices/devices.ts";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { day, iso } from "../server/times.ts";
import { PinTries } from "./pin-tries.ts";
import { readProofs } from "./proofs.ts";

interface Pin {
  verifier: Uint8Array;
  /** Of the PINs before this one, the latest first, one behind the other. */
  previous_verifier: Uint8Array | null;
  share: string;
  previous_share: string | null;
  previous_share_from: number | null;
  previous_share_told: number;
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
      this.relay.devices.refuseNew(device);
      if (pin && sameBytes(pin.verifier, verifier)) return { share: pin.share };
      // The change had to wait on its device, and mustn't take the place of a newer one.
      if (pin && call.body.has("old")) this.expect(device, call.body.text("old"));
      if (pin) {
        const share = this.#shareAfterChange(device.account, pin, call.body);
        this.#replace(device.account, verifier);
        this.#signOutOthers(device);
        this.#endRecoveryBy(device.account, (by) => this.#isOut(device.account, by));
        this.relay.notices.write(device.account, "pin_changed", {});
        return { share };
      }
      const share = newShare();
      const sql = "INSERT INTO pins (account, verifier, share) VALUES (?, ?, ?)";
      this.relay.store.run(sql, device.account, verifier, share);
      this.relay.notices.write(device.account, "pin_set", {});
      return { share };
    },

    "POST /api/pin/check": (call) => {
      const device = this.relay.tokens.device(call);
      return { share: this.expect(device, call.body.maybeText("pin")) };
    },

    "GET /api/pin/previous-share": (call) => {
      const pin = this.#of(this.relay.tokens.caller(call).account);
      if (!pin?.previous_share || pin.previous_share_from === null) throw new Refusal(404, "none");
      if (pin.previous_share_from > this.relay.clock.now()) {
        throw new Refusal(425, "not_yet", { available_at: iso(pin.previous_share_from) });
      }
      return { share: pin.previous_share };
    },

    "DELETE /api/pin/previous-share": (call) => {
      const device = this.relay.tokens.device(call);
      const { account, added_at } = device;
      const pin = this.#of(account);
      if (!pin?.previous_share) return {};
      if (pin.last_reset_done > 0 && added_at >= pin.last_reset_done)
        throw new Refusal(403, "device_after_reset");
      this.relay.devices.refuseNew(device);
      this.#set(account, { previous_share: null, previous_share_from: null });
      this.relay.notices.write(account, "old_backups_cancelled", {});
      return {};
    },

    "PUT /api/pin/recovery": (call) => {
      const device = this.relay.tokens.device(call);
      const recovery = digestOf(call.body.text("recovery"));
      this.#existing(device.account);
      this.relay.devices.refuseNew(device);
      this.#set(device.account, { recovery, recovery_by: device.id });
      this.relay.notices.write(device.account, "pin_recovery_set", {});
      return {};
    },

    "DELETE /api/pin/recovery": (call) => {
      const device = this.relay.tokens.device(call);
      if (!this.#of(device.account)?.recovery) return {};
      this.relay.devices.refuseNew(device);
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
      const { blocks, clock, devices, notices, rotations, store, tokens, website } = this.relay;
      const device = tokens.device(call);
      const { account } = device;
      const other = devices.find(account, call.body.text("device_id"));
      const verifier = readVerifier(call.body, "new_pin");
      this.expect(device, call.body.maybeText("pin"));
      devices.refuseNew(device);
      if (!other || other.id === device.id) throw new Refusal(404, "no_device");

      rotations.stopOf(account, other.id, "not_me");
      const proof = readProofs(call.body) ?? null;
      const until = blocks.add(account, other.id, proof);
      // Or whoever takes back an earlier report of lost devices would let this one in again.
      if (proof) store.run("DELETE FROM lost_devices WHERE account = ? AND device = ?", account, other.id);
      this.cancelReset(account);
      // The intruder may have enrolled a key of which the owner's devices know nothing.
      website.turnOff(account);
      this.#endRecoveryBy(account, (by) => this.#isOut(account, by));
      // This is the owner, who made the earlier backups, so their share is released at once.
      const { share } = this.#renewShare(account, this.#existing(account), clock.now());
      this.#replace(account, verifier);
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
        share,
        blocked_until: iso(until),
      };
    },
  };

  /** Tells whoever had to wait for it that their old backups open again. */
  sweep(): Pieces {
    const { clock, notices, store } = this.relay;
    const sql = "SELECT account FROM pins WHERE previous_share_from <= ? AND previous_share_told = 0 LIMIT ?";
    return store.inPieces((most) => {
      const due = store.all<{ account: string }>(sql, clock.now(), most);
      for (const { account } of due) {
        this.#set(account, { previous_share_told: 1 });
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
    return {
      pin_set: pin !== undefined,
      ...(pin && { share_id: idOf(pin.share) }),
      ...resetFacts(pin),
      ...(pin?.previous_share_from && { old_backups_at: iso(pin.previous_share_from) }),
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

  /** Refuses a device without the right PIN; gives the share that it guards. */
  expect(
    { account, id, settles_at }: Pick<Device, "account" | "id" | "settles_at">,
    given: string | undefined,
  ): string {
    const pin = this.#existing(account);
    // New devices share one count of tries with all who sign in, or each would bring fresh tries.
    const settled = settles_at <= this.relay.clock.now();
    this.#check(account, settled ? id : "", pin, given);
    return pin.share;
  }

  /** Lets somebody in who has the words, when they have the PIN too or one of the two ways around it. */
  signIn(account: string, body: Given): string | undefined {
    const pin = this.#of(account);
    if (!pin) return undefined;
    if (body.has("recovery")) return this.#recover(account, pin, body);
    if (body.maybeText("reset") === "start") return this.#startReset(account, pin);
    if (body.maybeText("reset") === "complete") return this.#completeReset(account, pin, body);
    this.#check(account, "", pin, body.maybeText("pin"));
    return pin.share;
  }

  /** Refuses whoever can't show what replaces a forgotten PIN. */
  expectRecovery(account: string, given: string | undefined): void {
    const { recovery } = this.#existing(account);
    if (!recovery || given === undefined) throw new Refusal(403, "no_recovery");
    // Nobody guesses the right one, so it counts also while the PIN is locked.
    if (!sameBytes(digestOf(given), recovery)) this.#tries.count(account, "", false);
  }

  /** The same digits, as the account's new words make them. */
  moved(account: string, verifier: Uint8Array): void {
    this.cancelReset(account);
    this.#tries.forgetStrangers(account);
    this.#set(account, { verifier, previous_verifier: null });
  }

  /** One that has no token was signed out by a new PIN before it was put out. */
  deviceLeaves({ account, id }: Device): void {
    if (!this.relay.tokens.has(account, id)) this.#endRecoveryBy(account, (by) => by === id);
  }

  cancelReset(account: string): void {
    if ((this.#of(account)?.reset_at ?? null) === null) return;
    this.#set(account, { reset_at: null });
    this.relay.notices.write(account, "pin_reset_cancelled", {});
  }

  #recover(account: string, pin: Pin, body: Given): string {
    const verifier = readVerifier(body, "new_pin");
    this.expectRecovery(account, body.maybeText("recovery"));
    this.#replace(account, verifier);
    this.relay.notices.write(account, "pin_recovered", {});
    return pin.share;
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

  #completeReset(account: string, pin: Pin, body: Given): string {
    if (pin.reset_at === null) {
      if (!this.#wasReset(account)) throw new Refusal(403, "no_reset");
      // The answer was lost, or another device was quicker. Whoever has the new PIN comes in with it.
      this.#check(account, "", pin, body.maybeText("pin"));
      return pin.share;
    }
    const now = this.relay.clock.now();
    const due = pin.reset_at + resetTime;
    if (due > now) throw new Refusal(403, "reset_not_due", { reset_due_at: iso(due) });
    const verifier = readVerifier(body, "pin");
    const { share, release } = this.#renewShare(account, pin, pin.reset_at + oldBackupsTime);
    this.#replace(account, verifier);
    this.#set(account, { reset_at: null, last_reset_done: now });
    this.relay.notices.write(account, "pin_reset_done", { old_backups_at: iso(release) });
    return share;
  }

  #check(account: string, device: string, pin: Pin, given: string | undefined): void {
    if (given === undefined) throw new Refusal(403, "pin_required");
    const digest = digestOf(given);
    const right = sameBytes(digest, pin.verifier);
    // A device that still uses an earlier PIN isn't counted as guessing. Both are the same where it was chosen again.
    const old = !right && former(pin).some((verifier) => sameBytes(digest, verifier));
    if (old) throw new Refusal(403, "pin_wrong", { tries_left: this.#tries.left(account, device) });
    this.#tries.count(account, device, right);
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

  /** One that is blocked stays listed. */
  #isOut(account: string, device: string): boolean {
    return this.relay.devices.addressed(account, device).length === 0;
  }

  /** A move that waits has the old one with it, and would bring that back. */
  #replace(account: string, verifier: Uint8Array): void {
    this.relay.rotations.stop(account, "pin");
    // Nobody has guessed this one yet, and the account's devices have to sign in with it.
    this.#tries.forgetStrangers(account);
    const before = this.#existing(account);
    const earlier = [before.verifier, ...former(before)].slice(0, formerPins);
    this.#set(account, { verifier, previous_verifier: Buffer.concat(earlier) });
  }

  /**
   * Backups from now on open with a new share; those from before with the one that is released at the given time. One
   * that still waits for its own time isn't pushed out: it opens what there was before somebody reset the PIN.
   */
  #renewShare(account: string, pin: Pin, release: number): { share: string; release: number } {
    const now = this.relay.clock.now();
    const share = newShare();
    const waiting = pin.previous_share_from ?? 0;
    if (waiting > now) {
      this.#set(account, { share });
      return { share, release: waiting };
    }
    this.#set(account, {
      share,
      previous_share: pin.share,
      previous_share_from: release,
      previous_share_told: Number(release <= now),
    });
    return { share, release };
  }

  /**
   * A device that lacks the share in force chooses the PIN: whoever has reset it may have done so against the owner's will, and
   * mustn't be able to open what is backed up from now on.
   */
  #shareAfterChange(account: string, pin: Pin, body: Given): string {
    if (!body.has("share_id") || body.textOrEmpty("share_id") === idOf(pin.share)) return pin.share;
    return this.#renewShare(account, pin, this.relay.clock.now()).share;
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
export function readVerifier(body: Given, name: "pin" | "new_pin"): Uint8Array {
  const text = body.has(name) ? body.text(name) : "";
  if (readBase64(text)?.length !== 32) throw new Refusal(422, name === "pin" ? "bad_pin" : "bad_new_pin");
  return digestOf(text);
}

/** By which a device finds out whether the share that it has is still in force. */
function idOf(share: string): string {
  return toBase64(digestOf(share));
}

function newShare(): string {
  return toBase64(randomBytes(32));
}
