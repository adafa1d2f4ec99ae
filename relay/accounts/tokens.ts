import type { IncomingHttpHeaders } from "node:http";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Device } from "../devices/devices.ts";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import type { Call } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { shownProofs } from "./proofs.ts";

/** Whoever shows an account's token. The device is known once it has registered with it. */
export interface Caller {
  readonly account: string;
  readonly device: string | undefined;
  readonly token: Uint8Array;
}

type Kind = "account" | "device";

/** Far more than sign in before their devices register. Signing in costs nothing, and each token takes room. */
const mostWithoutDevice = 100;

/** Lets callers in. Tokens are given out once and kept as digests. */
export class Tokens {
  constructor(private readonly relay: Relay) {}

  issue(kind: Kind, account: string, device: string | null = null): string {
    const token = b64u(randomBytes(32));
    this.relay.store.run(
      "INSERT INTO tokens (digest, kind, account, device) VALUES (?, ?, ?, ?)",
      ...[digestOf(token), kind, account, device],
    );
    this.#forgetOlder(kind, account, device);
    return token;
  }

  of({ authorization }: IncomingHttpHeaders): string | undefined {
    return /^Bearer (\S+)$/i.exec(authorization ?? "")?.[1];
  }

  /** Whose account token this is. Who shows none isn't looked for, where a damaged page could refuse everybody. */
  find(token: string): Caller | undefined {
    return token ? this.#known(digestOf(token)) : undefined;
  }

  /** Looks the caller up again: meanwhile its token may have been revoked, or bound to a device. */
  again({ token }: Caller): Caller {
    const caller = this.#known(token);
    if (!caller) throw new Refusal(401, "unauthorized");
    return caller;
  }

  #known(digest: Uint8Array): Caller | undefined {
    const row = this.relay.store.get<{ account: string; device: string | null }>(
      "SELECT account, device FROM tokens WHERE digest = ? AND kind = 'account'",
      digest,
    );
    return row && { account: row.account, device: row.device ?? undefined, token: digest };
  }

  /** The account that calls. A device that was turned away gets no further, unless the call is for it. */
  caller({ headers }: Pick<Call, "headers">, { blocked = false } = {}): Caller {
    const token = this.of(headers) ?? "";
    const caller = this.find(token);
    if (!caller) {
      const sql = "SELECT proof FROM gone WHERE digest = ?";
      const gone = this.relay.store.get<{ proof: string | null }>(sql, digestOf(token));
      if (gone) throw new Refusal(401, "account_gone", gone.proof ? shownProofs(gone.proof) : {});
      const before = this.signedOut({ headers });
      if (before?.device && this.relay.removed.has(before.account, before.device))
        throw new Refusal(401, "device_removed");
      throw new Refusal(401, "unauthorized");
    }
    if (!blocked && caller.device) this.relay.blocks.refuse(caller.account, caller.device);
    return caller;
  }

  /** Whose the caller's token was before it was signed out. */
  signedOut({ headers }: Pick<Call, "headers">): { account: string; device: string | null } | undefined {
    const digest = digestOf(this.of(headers) ?? "");
    return this.relay.store.get("SELECT account, device FROM signed_out WHERE digest = ?", digest);
  }

  /** The device that calls, proven by its own token. */
  device(call: Call, how?: { blocked?: boolean }): Device {
    const caller = this.caller(call, how);
    const { account } = caller;
    const id = this.deviceOf(caller, String(call.headers["x-velmura-device"] ?? ""));
    const device = id && this.relay.devices.find(account, id);
    if (!device) throw new Refusal(403, "device_auth_required");
    if (!how?.blocked) this.relay.devices.refuseCutOff(account, device.id);
    return device;
  }

  /**
   * The device that has this device token. The caller's account token is bound to it, and is revoked with it from now
   * on.
   */
  deviceOf(caller: Caller, token: string): string | undefined {
    const device = this.relay.store.get<{ device: string }>(
      "SELECT device FROM tokens WHERE digest = ? AND kind = 'device' AND account = ?",
      digestOf(token),
      caller.account,
    )?.device;
    if (device && !caller.device) this.bind(caller, device);
    return device;
  }

  /** From here on, the caller's token is that of this device. */
  bind({ token, account }: Caller, device: string): void {
    this.relay.store.run("UPDATE tokens SET device = ? WHERE digest = ?", device, token);
    this.#forgetOlder("account", account, device);
    this.#forgetSignedOut(account, device);
  }

  has(account: string, device: string): boolean {
    const sql = "SELECT 1 FROM tokens WHERE account = ? AND device = ?";
    return this.relay.store.get(sql, account, device) !== undefined;
  }

  endDevice(account: string, device: string): void {
    const { lost, removed } = this.relay;
    if (lost.has(account, device) || removed.has(account, device))
      this.#keepSignedOut(account, "device = ?", device);
    else this.#forgetSignedOut(account, device);
    this.relay.store.run("DELETE FROM tokens WHERE account = ? AND device = ?", account, device);
  }

  /** Signs out all but these devices. */
  endOthers(account: string, ...but: string[]): void {
    const others = "coalesce(device, '') NOT IN (SELECT value FROM json_each(?))";
    // Or whoever signs in and changes the PIN again and again would fill the disk.
    this.#forgetSignedOut(account, null);
    this.#keepSignedOut(account, others, JSON.stringify(but));
    this.relay.store.run(`DELETE FROM tokens WHERE account = ? AND ${others}`, account, JSON.stringify(but));
  }

  #keepSignedOut(account: string, condition: string, value: string): void {
    this.relay.store.run(
      `INSERT INTO signed_out SELECT digest, account, device FROM tokens
       WHERE account = ? AND kind = 'account' AND ${condition}`,
      ...[account, value],
    );
  }

  #forgetSignedOut(account: string, device: string | null): void {
    this.relay.store.run("DELETE FROM signed_out WHERE account = ? AND device IS ?", account, device);
  }

  /** Keeps the newest two tokens of a device: it may not have stored the newest one yet. */
  #forgetOlder(kind: Kind, account: string, device: string | null): void {
    this.relay.store.run(
      `DELETE FROM tokens WHERE id IN
       (SELECT id FROM tokens WHERE kind = ? AND account = ? AND device IS ? ORDER BY id DESC LIMIT -1 OFFSET ?)`,
      ...[kind, account, device, device === null ? mostWithoutDevice : 2],
    );
  }
}
