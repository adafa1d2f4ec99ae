import type { IncomingHttpHeaders } from "node:http";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Device } from "../devices/devices.ts";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import type { Call } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { shownProofs } from "./proofs.ts";

/** Whoever shows an account's token: one device of it, or one that signs in before it registers. */
export interface Caller {
  readonly account: string;
  readonly device: string;
  readonly token: Uint8Array;
}

type Kind = "account" | "device";

/** Far more than sign in before they register. Whoever has the words can make up devices, and each token takes room. */
const mostOfStrangers = 100;

/** Lets callers in. Tokens are given out once and kept as digests. Each belongs to one device, and ends with it. */
export class Tokens {
  constructor(private readonly relay: Relay) {}

  issue(kind: Kind, account: string, device: string): string {
    const token = b64u(randomBytes(32));
    this.relay.store.run(
      "INSERT INTO tokens (digest, kind, account, device) VALUES (?, ?, ?, ?)",
      digestOf(token),
      kind,
      account,
      device,
    );
    this.#forgetOlder(account, device);
    return token;
  }

  of({ authorization }: IncomingHttpHeaders): string | undefined {
    return /^Bearer (\S+)$/i.exec(authorization ?? "")?.[1];
  }

  /** Whose account token this is. Nobody is looked for without a token, since a damaged page of the store could then refuse everybody. */
  find(token: string): Caller | undefined {
    return token ? this.#known(digestOf(token)) : undefined;
  }

  /** Refuses somebody whose token was revoked after they connected with it. */
  refuseEnded({ token }: Caller): void {
    if (!this.#known(token)) throw new Refusal(401, "unauthorized");
  }

  #known(digest: Uint8Array, signedOut = 0): Caller | undefined {
    return this.relay.store.get<Caller>(
      "SELECT account, device, digest AS token FROM tokens WHERE digest = ? AND kind = 'account' AND signed_out = ?",
      digest,
      signedOut,
    );
  }

  /** The device that calls. One that was turned away or reported lost gets no further, unless the call is for it. */
  caller({ headers }: Pick<Call, "headers">, { cutOff = false } = {}): Caller {
    const token = this.of(headers) ?? "";
    const caller = this.find(token);
    if (!caller) {
      const gone = this.relay.store.get<{ proof: string | null }>(
        "SELECT proof FROM gone_tokens JOIN gone_accounts ON id = account WHERE digest = ?",
        digestOf(token),
      );
      if (gone) throw new Refusal(401, "account_gone", gone.proof ? shownProofs(gone.proof) : {});
      const before = this.signedOut({ headers });
      const isRemoved = before && this.relay.removed.has(before.account, before.device);
      throw new Refusal(401, isRemoved ? "device_removed" : "unauthorized");
    }
    if (!cutOff) this.relay.lost.refuse(caller.account, caller.device);
    return caller;
  }

  /** Whose the caller's token was before it was signed out. */
  signedOut({ headers }: Pick<Call, "headers">): Caller | undefined {
    return this.#known(digestOf(this.of(headers) ?? ""), 1);
  }

  /** The device that calls, which is on the account and has shown its own token too. */
  device(call: Call, how?: { cutOff?: boolean }): Device {
    const { account, device } = this.caller(call, how);
    const found = this.relay.devices.find(account, device);
    const own = this.relay.store.get(
      "SELECT 1 FROM tokens WHERE digest = ? AND kind = 'device' AND account = ? AND device = ?",
      digestOf(String(call.headers["x-velmura-device"] ?? "")),
      account,
      device,
    );
    if (!found || !own) throw new Refusal(403, "device_auth_required");
    return found;
  }

  /** Whether the device is signed in. */
  has(account: string, device: string): boolean {
    const sql = "SELECT 1 FROM tokens WHERE account = ? AND device = ? AND NOT signed_out";
    return this.relay.store.get(sql, account, device) !== undefined;
  }

  endDevice(account: string, device: string): void {
    const { lost, removed } = this.relay;
    if (lost.has(account, device) || removed.has(account, device))
      this.#signOut(account, "device = ?", device);
    else this.relay.store.run("DELETE FROM tokens WHERE account = ? AND device = ?", account, device);
  }

  /** Signs out all but these devices. */
  endOthers(account: string, ...but: string[]): void {
    this.#signOut(account, "device NOT IN (SELECT value FROM json_each(?))", JSON.stringify(but));
  }

  /** The device has shown that it has a newer token. */
  forgetSignedOut(account: string, device: string): void {
    this.relay.store.run(
      "DELETE FROM tokens WHERE account = ? AND device = ? AND signed_out",
      account,
      device,
    );
  }

  /** What is left of the tokens serves for nothing but to hear what has become of the device. */
  #signOut(account: string, which: string, value: string): void {
    const { store } = this.relay;
    store.run(`DELETE FROM tokens WHERE account = ? AND kind = 'device' AND ${which}`, account, value);
    store.run(`UPDATE tokens SET signed_out = 1 WHERE account = ? AND ${which}`, account, value);
  }

  /**
   * Keeps the newest two of each kind: the device may not have stored the newest one yet. Of devices that have never been on the account,
   * only the last are kept.
   */
  #forgetOlder(account: string, device: string): void {
    const { store } = this.relay;
    store.run(
      `DELETE FROM tokens WHERE id IN (SELECT id FROM
       (SELECT id, row_number() OVER (PARTITION BY kind, signed_out ORDER BY id DESC) AS nth
        FROM tokens WHERE account = ? AND device = ?) WHERE nth > 2)`,
      account,
      device,
    );
    store.run(
      `DELETE FROM tokens WHERE id IN (SELECT id FROM tokens AS token WHERE account = ? AND device NOT IN
       (SELECT id FROM devices WHERE account = token.account
        UNION SELECT device FROM removed_devices WHERE account = token.account
        UNION SELECT device FROM held_devices WHERE account = token.account
        UNION SELECT device FROM blocks WHERE account = token.account AND proof IS NOT NULL)
       ORDER BY id DESC LIMIT -1 OFFSET ?)`,
      account,
      mostOfStrangers,
    );
  }
}
