/*
 * Stores one sealed blob for each key in the path, and lets only the holder of its tag replace or
 * delete it. Reading needs the key alone, since the blob is of use only to the passkey that opens
 * it.
 */
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import type { Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";

/** Keeps recovery words that were sealed to a passkey, each for the one passkey that can open them. */
export class Recoveries {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "PUT /api/recovery/{key}": (call) => {
      const tag = digestOf(call.body.text("tag"));
      this.relay.disk.takeBody(call);
      // The first write settles the tag. A later one with another tag matches the conflict but not
      // its WHERE, so no row changes and the call is refused.
      const { changes } = this.relay.store.run(
        `INSERT INTO recoveries (key, tag, blob)
        VALUES (?, ?, ?)
         ON CONFLICT DO UPDATE SET blob = excluded.blob WHERE tag = excluded.tag`,
        call.part(0),
        tag,
        call.body.text("blob", 20_000),
      );
      if (changes === 0) throw new Refusal(403, "other_tag");
      return {};
    },

    "GET /api/recovery/{key}": (call) => {
      const sql = "SELECT blob FROM recoveries WHERE key = ?";
      const row = this.relay.store.get<{ blob: string }>(sql, call.part(0));
      if (!row) throw new Refusal(404, "empty");
      return row;
    },

    "DELETE /api/recovery/{key}": (call) => {
      const sql = "DELETE FROM recoveries WHERE key = ? AND tag = ?";
      const { changes } = this.relay.store.run(sql, call.part(0), digestOf(call.body.text("tag")));
      // A wrong tag and an unknown key get the same answer.
      if (changes === 0) throw new Refusal(404, "empty");
      return {};
    },
  };
}
