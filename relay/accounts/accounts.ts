/*
 * Keeps the accounts of a relay: it registers and deletes them, answers for their data region and
 * tells the rest of the relay whether, since when and how many there are. Calls come in through a
 * table of routes, whose handlers check the caller and leave keys, tokens, PINs and limits to the
 * relay's other parts. A refusal is thrown, so nothing after it in a handler runs. That makes the
 * order of the checks part of what callers see. Deleting leaves a trace behind, by which the
 * account's other devices learn of it.
 */
import { randomUUID } from "node:crypto";
import { hour } from "#core/durations.ts";
import { deviceIdOf } from "../devices/device-records.ts";
import type { Relay } from "../relay.ts";
import { Answer, type Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { iso } from "../server/times.ts";
import { readProofs } from "./proofs.ts";

/** Registers and deletes accounts. */
export class Accounts {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "POST /api/register": (call) => {
      const { address, body } = call;
      const { clock, disk, keys, limits, rotations, shares, store, tokens, work } = this.relay;
      // All checks come before the first row is written, so a refused registration leaves no
      // account behind.
      work.expect(body.maybeObject("pow"));
      const bundle = keys.readBundle(body);
      const device = deviceIdOf(body.key("device_pub", 32));
      rotations.refuseLeft(bundle.identityKey);
      if (keys.taken(bundle) || rotations.awaits(bundle.identityKey) !== undefined) {
        throw new Refusal(422, "taken", { errors: { identity_key: ["has already been taken"] } });
      }
      // This comes after the check for a taken identity, so somebody who already has an account
      // hears that and not that the relay is full.
      this.#refuseWhenFull();
      // An address's hourly share is asked for last of these, so attempts that were refused above
      // don't draw on it.
      shares.expect("accounts", address, limits.accountsPerHour, hour);
      disk.takeBody(call);
      const account = randomUUID();
      store.run("INSERT INTO accounts (id, made_at) VALUES (?, ?)", account, clock.now());
      keys.add(account, bundle);
      // The token is tied to the device key as well as the account, so the first device is known
      // from the start.
      return new Answer(201, { account_id: account, token: tokens.issue("account", account, device) });
    },

    "GET /api/me": (call) => {
      const { account } = this.relay.tokens.caller(call, { cutOff: true });
      return { account_id: account, made_at: iso(this.madeAt(account)) };
    },

    "DELETE /api/account": (call) => {
      const { devices, orgs, pins, tokens } = this.relay;
      const device = tokens.device(call);
      // With a PIN on the account, the PIN decides. Without one, a device that is too new may not
      // delete it.
      if (pins.has(device.account)) pins.expect(device, call.body.maybeText("pin"));
      else devices.refuseIfNew(device);
      // The organisations are left while the account still exists, as removing it comes next.
      orgs.leaveWith(call, device.account);
      this.remove(device.account, readProofs(call.body));
      return new Answer(204);
    },

    "GET /api/account/data_region": (call) => {
      const region = this.regionOf(this.relay.tokens.caller(call).account);
      if (!region) throw new Refusal(404, "no_region");
      return { region };
    },

    "PUT /api/account/data_region": (call) => {
      const { account } = this.relay.tokens.caller(call);
      const region = call.body.text("region");
      if (region !== "eu" && region !== "in") throw new Refusal(400, "bad_region");
      const inForce = this.regionOf(account);
      // A region can be set but not exchanged. One that the relay's rule names counts too: if that
      // is "eu", asking for "in" gives 409 with "eu", while asking for "eu" writes it to the
      // account.
      if (inForce && inForce !== region) return new Answer(409, { region: inForce });
      this.relay.store.run("UPDATE accounts SET region = ? WHERE id = ?", region, account);
      return { region };
    },

    "GET /api/frontends": () => ({ frontends: [] }),
    "GET /api/health": () => ({ in_verify: this.relay.numberCheck.health }),
  };

  has(account: string): boolean {
    return this.relay.store.get("SELECT 1 FROM accounts WHERE id = ?", account) !== undefined;
  }

  get count(): number {
    // The name is quoted because ALL is a keyword in SQL.
    return this.relay.store.get<{ all: number }>('SELECT count(*) AS "all" FROM accounts')?.all ?? 0;
  }

  /** When the oldest account that is there was made. */
  get since(): number | undefined {
    // Without accounts, min still gives one row, which holds null. That becomes undefined here.
    return (
      this.relay.store.get<{ at: number | null }>("SELECT min(made_at) AS at FROM accounts")?.at ?? undefined
    );
  }

  madeAt(account: string): number {
    const sql = "SELECT made_at AS at FROM accounts WHERE id = ?";
    // An account that isn't there gives 0, the start of 1970, and no error.
    return this.relay.store.get<{ at: number }>(sql, account)?.at ?? 0;
  }

  /**
   * The account's other devices learn of it when their tokens are refused, also those that were signed out. They erase
   * their data only for a proof that one of them has made.
   */
  remove(account: string, proof?: string): void {
    const { online, store } = this.relay;
    // The traces are written before the account is deleted, because the tokens are copied by
    // account and have to be there still. Connections are ended last, so a device that comes back
    // at once already meets the refusal.
    store.run("INSERT INTO gone_accounts (id, proof) VALUES (?, ?)", account, proof ?? null);
    store.run(
      "INSERT INTO gone_tokens SELECT digest, account FROM tokens WHERE account = ? AND kind = 'account'",
      account,
    );
    store.run("DELETE FROM accounts WHERE id = ?", account);
    online.end(account);
  }

  /** The data region of an account. Whoever runs the relay may have named one for all who have none. */
  regionOf(account: string): string | undefined {
    const { numberCheck, store } = this.relay;
    const sql = "SELECT region FROM accounts WHERE id = ?";
    // The account's own region goes first. The relay's rule steps in when the column is null, and
    // also when there is no such account.
    return store.get<{ region: string | null }>(sql, account)?.region ?? numberCheck.rule?.region;
  }

  /** Refuses new accounts once there are as many as whoever runs the relay lets in. */
  #refuseWhenFull(): void {
    const { limits, reminders } = this.relay;
    const cap = limits.accounts;
    // With a cap of 2, the second account still gets in, since 1 is below 2, and the third
    // doesn't.
    if (this.count < cap) return;
    reminders.remind("closed", `Somebody wanted to join, and --accounts ${cap} takes nobody new.`);
    throw new Refusal(403, "beta_full", { cap });
  }
}
