/*
 * Keeps one row for each `rid`, with an offer and a blob that are left separately. Uploads go
 * through `#leave` and reads through `#find`, and both look the row up with `#of`, which stops
 * seeing it once its hour is over. `sweep` deletes such rows later.
 */
import { hour } from "#core/durations.ts";
import type { Relay } from "../relay.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";

/**
 * Either half can come first, and the other is null until it is left.
 */
interface PendingLinking {
  offer: string | null;
  blob: string | null;
}

const lifetime = hour;

/** Keeps what two devices leave for each other while one links the other. Only they can open it. */
export class Linking {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "POST /api/provision/{rid}/offer": (call) => {
      this.relay.disk.takeBody(call, "messages");
      this.#leave(call.part(0), "offer", call.body.text("offer", 10_000));
      return {};
    },

    "GET /api/provision/{rid}/offer": (call) => ({ offer: this.#find(call.part(0), "offer") }),

    "POST /api/provision": (call) => {
      const { disk, limits, rates, tokens } = this.relay;
      const { account } = tokens.caller(call);
      rates.count(`link ${account}`, limits.linksPerMinute);
      disk.takeBody(call, "messages");
      this.#leave(call.body.text("rid"), "blob", call.body.text("blob", 100_000));
      return {};
    },

    "GET /api/provision/{rid}": (call) => ({ blob: this.#find(call.part(0), "blob") }),
  };

  sweep(): Pieces {
    const { clock, store } = this.relay;
    // A row whose `until` is exactly now goes, and `#of` has stopped reading it at that same
    // moment.
    const sql = "DELETE FROM links WHERE until <= ? LIMIT ?";
    return store.inPieces((most) => store.run(sql, clock.now(), most).changes);
  }

  /** The first upload takes the place. Repeating the same one is allowed. */
  #leave(rid: string, what: "offer" | "blob", text: string): void {
    const { clock, store } = this.relay;
    const left = this.#of(rid)?.[what];
    if (left && left !== text) throw new Refusal(409, "taken");
    const until = clock.now() + lifetime;
    // A column name can't be bound as a parameter, so `what` is written into the SQL, and its type
    // allows just two words. An upload renews the whole row: an offer left at 12:00 lasts until
    // 13:40 if the blob comes at 12:40.
    store.run(
      `INSERT INTO links (rid, ${what}, until) VALUES (?, ?, ?)
       ON CONFLICT DO UPDATE SET ${what} = excluded.${what}, until = excluded.until`,
      rid,
      text,
      until,
    );
  }

  #find(rid: string, what: "offer" | "blob"): string {
    const left = this.#of(rid)?.[what];
    // A missing row, an expired one and a half not yet left all get this answer.
    if (!left) throw new Refusal(404, "empty");
    return left;
  }

  #of(rid: string): PendingLinking | undefined {
    const { clock, store } = this.relay;
    return store.get<PendingLinking>(
      "SELECT offer, blob FROM links WHERE rid = ? AND until > ?",
      rid,
      clock.now(),
    );
  }
}
