import { day } from "#core/durations.ts";
import type { Relay } from "../relay.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";
import { iso } from "../server/times.ts";

interface Notice {
  id: number;
  kind: string;
  at: number;
  detail: string;
}

/** Whoever comes back after more than a year is still to learn who has joined the account meanwhile. */
const kept = 2 * 365 * day;
/** Somebody may make any number of them on an account that they are in, and all would be more than the relay's memory. */
const mostAtOnce = 1000;

/** Security events of an account, kept so that its owner notices what somebody else did. */
export class Notices {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "GET /api/security/notices": (call) => {
      const { pins, store, tokens } = this.relay;
      // A device asks for them before it has registered.
      const { account } = tokens.caller(call);
      const rows = store.all<Notice>(
        `SELECT id, kind, at, detail FROM notices WHERE account = ? AND id > ? ORDER BY id DESC LIMIT ${mostAtOnce}`,
        account,
        Number(call.query.get("after")) || 0,
      );
      return {
        notices: rows
          .reverse()
          .map(({ at, detail, ...row }) => ({ ...row, at: iso(at), detail: JSON.parse(detail) })),
        ...pins.facts(account),
      };
    },
  };

  write(account: string, kind: string, detail: Fields): void {
    const { clock, online, push, store } = this.relay;
    const { lastId } = store.run(
      "INSERT INTO notices (account, kind, at, detail) VALUES (?, ?, ?, ?)",
      account,
      kind,
      clock.now(),
      JSON.stringify(detail),
    );
    online.emit(account, "security:notice", {});
    push.warn(account, lastId);
  }

  /** The last one of a day that a device can't have heard of, since it wasn't joined. */
  missedBy(account: string, device: string): number | undefined {
    const { clock, store } = this.relay;
    const sql = `SELECT id FROM notices WHERE account = ? AND at > ?
                 AND at > (SELECT seen_at FROM devices WHERE account = notices.account AND id = ?) ORDER BY id DESC LIMIT 1`;
    return store.get<{ id: number }>(sql, account, clock.now() - day, device)?.id;
  }

  /** Which of these has happened last, as far as it is kept. */
  lastOf(account: string, kinds: readonly string[]): string | undefined {
    const sql = `SELECT kind FROM notices WHERE account = ? AND kind IN (SELECT value FROM json_each(?))
                 ORDER BY id DESC LIMIT 1`;
    return this.relay.store.get<{ kind: string }>(sql, account, JSON.stringify(kinds))?.kind;
  }

  sweep(): Pieces {
    const { clock, store } = this.relay;
    const sql = "DELETE FROM notices WHERE at < ? LIMIT ?";
    return store.inPieces((most) => store.run(sql, clock.now() - kept, most).changes);
  }
}
