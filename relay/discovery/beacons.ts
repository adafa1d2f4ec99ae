/*
 * Stores a token and a box for up to two slots of an account, hands the rows out in pages, and
 * leads a hello back to the account that published the matching row. A token may belong to several
 * accounts, so a hello also carries the hash of the box it was made for. Publishing replaces the
 * row of a slot, after which a hello made for a different, older box finds nobody.
 */
import { day, minute } from "#core/durations.ts";
import { knockPrefix } from "#crypto/discovery/knock.ts";
import { boxHash, boxLength } from "#crypto/discovery/number-box.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import type { Relay } from "../relay.ts";
import type { Calls } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";

const pageSize = 5000;
const mostOnOneNumber = 5;
/** Whoever has lost their words can't turn the number off on that account, so it doesn't count for ever. */
const disuse = 180 * day;
const longestKnock = 4096;
/** From one line. */
const knocksPerMinute = 10;

/** What makes accounts findable by phone numbers. Everybody gets the whole list, which names no account. */
export class Beacons {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "GET /api/discovery/beacons": (call) => {
      const { store, tokens } = this.relay;
      const { account } = tokens.caller(call);
      // Pages go by id and not by offset, so rows deleted between two requests don't shift the
      // next page. A `since` that is absent or no number starts from 0.
      const beacons = store.all<{ id: number; t: string; b: string }>(
        "SELECT id, token AS t, box AS b FROM beacons WHERE id > ? ORDER BY id LIMIT ?",
        Number(call.query.get("since")) || 0,
        pageSize,
      );
      const mine = store.get("SELECT 1 FROM beacons WHERE account = ?", account) !== undefined;
      // `next` is the id of the last row given, to be sent back as `since`. It is null only when
      // the page is empty, so a page that is merely short still has a number.
      return { beacons, next: beacons.at(-1)?.id ?? null, mine };
    },

    "PUT /api/discovery/beacon": (call) => {
      const { clock, store, tokens } = this.relay;
      const { account } = tokens.caller(call);
      // Decoding and encoding again leaves one spelling for equal bytes. The queries compare
      // tokens as text, and would otherwise miss the same token written differently.
      const [token, box] = [bytesOf(call.body, "token", 32), bytesOf(call.body, "box", boxLength)].map(
        b64u,
      ) as [string, string];
      const slot = slotOf(call.body.maybeWhole("slot") ?? 0);
      // An account was last used when any of its devices was last seen, or when it was made if it
      // has no devices. The row about to be replaced is left out, so publishing the same number
      // again in the same slot isn't refused.
      const others = store.all<{ account: string; unused: number }>(
        `SELECT account, coalesce((SELECT max(seen_at) FROM devices WHERE account = a.id), a.made_at) < ? AS unused
          FROM beacons JOIN accounts a ON a.id = account WHERE token = ? AND NOT (account = ? AND slot = ?)`,
        clock.now() - disuse,
        token,
        account,
        slot,
      );
      // What is left of the caller's own account here is its other slot. This comes before the
      // count, so the caller hears of that even when the number is full.
      if (others.some((one) => one.account === account)) throw new Refusal(409, "same_number");
      // Only accounts in use count: with four of them and three unused ones a newcomer gets in,
      // with five in use none does.
      if (others.filter(({ unused }) => !unused).length >= mostOnOneNumber)
        throw new Refusal(409, "number_claimed");
      // Deleted only after both refusals, so a refused request leaves the old beacon as it was.
      store.run("DELETE FROM beacons WHERE account = ? AND slot = ?", account, slot);
      store.run(
        "INSERT INTO beacons (account, slot, token, box) VALUES (?, ?, ?, ?)",
        account,
        slot,
        token,
        box,
      );
      return {};
    },

    "DELETE /api/discovery/beacon": (call) => {
      const { account } = this.relay.tokens.caller(call);
      const slot = call.query.get("slot");
      // Without a slot in the query both are emptied.
      for (const one of slot === null ? [0, 1] : [slotOf(Number(slot))])
        this.relay.store.run("DELETE FROM beacons WHERE account = ? AND slot = ?", account, one);
      return {};
    },
  };

  /** Queues a hello, from nobody, for the account behind a beacon. */
  knock(address: string, given: Given): void {
    const { envelopes, shares, store } = this.relay;
    const hash = given.text("bh");
    const knock = given.text("ct", longestKnock);
    if (!knock.startsWith(knockPrefix)) throw new Refusal(400, "bad_knock");
    const beacon = store
      .all<{ id: number; account: string; box: string }>(
        "SELECT id, account, box FROM beacons WHERE token = ?",
        given.text("t"),
      )
      .find(({ box }) => b64u(boxHash(Buffer.from(box, "base64url"))) === hash);
    // Also the answer when the token is known but none of its boxes has the given hash.
    if (!beacon) throw new Refusal(404, "no_recipient");
    // Counted by beacon and address, and only once a beacon was found. It has to come before the
    // hello is queued, since a refusal here is what keeps it out.
    shares.expect(`knocks ${beacon.id}`, address, knocksPerMinute, minute);
    envelopes.acceptKnock(address, beacon.account, knock);
  }
}

function bytesOf(given: Given, name: string, length: number): Uint8Array {
  // Buffer skips characters it can't decode instead of throwing, so the length is what tells a
  // malformed value: 32 bytes need 43 characters without padding.
  const bytes = Buffer.from(given.text(name), "base64url");
  if (bytes.length !== length) throw new Refusal(400, `bad_${name}`);
  return bytes;
}

function slotOf(slot: number): number {
  // Text that is no number arrives as NaN, which equals neither slot and is refused as well.
  if (slot !== 0 && slot !== 1) throw new Refusal(400, "bad_slot");
  return slot;
}
