/*
 * Lets a signed-in device place, replace or remove its account's website key, and list or end the
 * sessions opened with it. Placing a key takes two calls: the PIN buys a ticket, and the ticket is
 * spent with the key. Tickets are held by this object, while keys, locks and sessions are rows of
 * the store, found by account.
 */
import { randomUUID } from "node:crypto";
import { hour, minute } from "#core/durations.ts";
import type { Relay } from "../relay.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { ShortLived } from "../server/short-lived.ts";
import { iso } from "../server/times.ts";

const keyLength = 20;
const ticketLife = 10 * minute;
const ticketsPerMinute = 5;
const lockTime = hour;

/** Keeps the key by which an account's people sign in on the website, and their sessions there. */
export class Website {
  /** The device that each was given to. */
  readonly #tickets: ShortLived<string>;

  constructor(private readonly relay: Relay) {
    this.#tickets = new ShortLived(relay.clock, ticketLife);
  }

  readonly calls: Calls = {
    "POST /api/code/enrol-ticket": (call) => {
      const { pins, rates, tokens } = this.relay;
      const device = tokens.device(call);
      // Counted before the PIN is looked at, so wrong guesses use up the account's five a minute
      // as well.
      rates.count(`enrol ${device.account}`, ticketsPerMinute);
      pins.expect(device, call.body.maybeText("pin"));
      const ticket = randomUUID();
      this.#tickets.set(ticket, `${device.account} ${device.id}`);
      return { ticket };
    },

    "PUT /api/board/code/web-key": (call) => {
      const { store, tokens } = this.relay;
      const { account, id } = tokens.device(call);
      const key = call.body.key("key", keyLength);
      // Taking the ticket spends it, even when another device shows it. The key is read first, so
      // a body refused for its key leaves the ticket unspent.
      if (this.#tickets.take(call.body.text("ticket")) !== `${account} ${id}`) {
        throw new Refusal(403, "bad_ticket");
      }
      // A new key replaces only the old key. A lock that is running stays, since locked_until is
      // set to 0 just for an account that had no row.
      const sql = `INSERT INTO web_keys (account, key, locked_until)
        VALUES (?, ?, 0) ON CONFLICT DO UPDATE SET key = excluded.key`;
      store.run(sql, account, key);
      this.announce(account, "web_on");
      return {};
    },

    "DELETE /api/board/code/web-key": (call) => {
      this.turnOff(this.relay.tokens.device(call).account);
      return {};
    },

    "GET /api/board/web/sessions": (call) => {
      const { store, tokens } = this.relay;
      const rows = store.all<{ id: string; created_at: number; last_used: number }>(
        "SELECT * FROM web_sessions WHERE account = ? ORDER BY created_at",
        tokens.device(call).account,
      );
      return {
        sessions: rows.map(({ id, created_at, last_used }) => ({
          id,
          created_at: iso(created_at),
          last_used: iso(last_used),
        })),
      };
    },

    "DELETE /api/board/web/sessions": (call) => this.#endSessions(this.relay.tokens.device(call).account),

    "DELETE /api/board/web/sessions/{id}": (call) =>
      this.#endSessions(this.relay.tokens.device(call).account, call.part(0)),

    "POST /api/board/web/not-me": (call) => {
      const { account } = this.relay.tokens.device(call);
      // The lock is for new sign-ins. Sessions that are already open have to be ended as well.
      this.lock(account);
      return this.#endSessions(account);
    },
  };

  /**
   * Gives the lock's end along with the key and doesn't compare it with the clock. That is left to
   * whoever asks.
   */
  keyOf(account: string): { key: string; locked_until: number } | undefined {
    return this.relay.store.get("SELECT key, locked_until FROM web_keys WHERE account = ?", account);
  }

  /** The sessions go with the key. */
  turnOff(account: string): void {
    this.relay.store.run("DELETE FROM web_keys WHERE account = ?", account);
  }

  /** Lets nobody sign in for a while, and gives the time at which that ends. */
  lock(account: string): number {
    const { clock, store } = this.relay;
    // An account without a key has no row to lock, yet still gets a time back.
    const until = clock.now() + lockTime;
    store.run("UPDATE web_keys SET locked_until = ? WHERE account = ?", until, account);
    return until;
  }

  /**
   * Looks at neither key nor lock, so the caller must have checked both.
   */
  openSession(account: string): void {
    const { clock, store } = this.relay;
    const now = clock.now();
    store.run(
      "INSERT INTO web_sessions (id, account, created_at, last_used) VALUES (?, ?, ?, ?)",
      randomUUID(),
      account,
      now,
      now,
    );
  }

  /** Tells the account's devices. They show each ticket once, so every event has one of its own. */
  announce(account: string, purpose: string, facts: Fields = {}): void {
    // This ticket isn't kept among the enrol tickets and can't be spent on a key. Facts come last,
    // so one named purpose or ticket would replace the value before it.
    this.relay.online.emit(account, "verify:code", { purpose, ticket: randomUUID(), ...facts });
  }

  #endSessions(account: string, id?: string): Fields {
    // Without an id, coalesce compares each id with itself, and the account's sessions all go. The
    // account is part of the condition, so another account's id deletes nothing.
    const sql = "DELETE FROM web_sessions WHERE account = ? AND id = coalesce(?, id)";
    this.relay.store.run(sql, account, id ?? null);
    return {};
  }
}
