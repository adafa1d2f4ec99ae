/*
 * Keeps who follows what, and with it `reach`, the stored number of followers. A follow is a row
 * known by its `vote`, with a profile's id beside it if that profile has signed. Adding or
 * deleting rows has to change `reach` by the same number, since the answers use it as the total
 * without counting again. The lists name profiles page by page and give the rest as a number.
 */
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { Call, Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import type { EchoRow } from "./shelf.ts";
import type { Zidure } from "./zidure.ts";

const pageSize = 100;

/** Who follows whom. Only followers that have a profile, and say so, are named. */
export class Follows {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/follow": (call) => {
      const { marks, store, tokens } = this.zidure;
      const echo = this.zidure.echo(call.part(0));
      const token = tokens.expectAttune(call.headers, echo.id);
      const vote = call.body.text("vote");
      // Comes before the first write to `follows`, so a refused signature leaves rows and `reach`
      // as they were.
      const voice = this.#signer(call, echo.id);
      const known = store.get("SELECT 1 FROM follows WHERE echo = ? AND vote = ?", echo.id, vote);
      if (!known && !marks.once(token, `follow ${echo.id}`, vote)) return {};
      // Somebody with a profile is one follower, also with new words and so another mark.
      if (voice)
        this.#forget("DELETE FROM follows WHERE echo = ? AND voice = ? AND vote <> ?", echo.id, voice, vote);
      // With a reach of 10, a profile that follows again under another vote first loses its old
      // row, which makes 9, and is then counted anew, which makes 10.
      if (!known) store.run("UPDATE echoes SET reach = reach + 1 WHERE id = ?", echo.id);
      // Following again without a profile keeps the one that the row already names.
      store.run(
        `INSERT INTO follows (echo, vote, voice) VALUES (?, ?, ?)
          ON CONFLICT (echo, vote) DO UPDATE SET voice = coalesce(excluded.voice, voice)`,
        echo.id,
        vote,
        voice ?? null,
      );
      return {};
    },

    "DELETE /api/echo/{echo}/follow": (call) => {
      const echo = this.zidure.echo(call.part(0));
      this.zidure.tokens.expectAttune(call.headers, echo.id);
      this.#forget("DELETE FROM follows WHERE echo = ? AND vote = ?", echo.id, call.body.text("vote"));
      return {};
    },

    "GET /api/echo/{echo}/follows": (call) => {
      const { id, lists_hidden, reach } = this.zidure.echo(call.part(0));
      // These numbers are given even where the lists are hidden.
      return { followers: reach, following: this.#count(id), public: !lists_hidden };
    },

    "GET /api/echo/{echo}/followers": (call) => {
      const echo = this.#listed(call);
      return this.#page(call, "f.voice", "f.echo", echo.id, echo.reach);
    },

    "GET /api/echo/{echo}/following": (call) => {
      const { id } = this.#listed(call);
      return this.#page(call, "f.echo", "f.voice", id, this.#count(id));
    },

    "POST /api/echo/{echo}/graph": ({ body, parts: [id = ""] }) => {
      const { conductor } = this.zidure.voice(id);
      const isPublic = body.flag("public");
      // The statement holds the wanted setting, so one signed for showing the lists doesn't serve
      // for hiding them.
      this.zidure.expectSignedToday(conductor, body, (today) =>
        EchoPublicCrypto.graphMessage(id, isPublic, today),
      );
      this.zidure.store.run("UPDATE echoes SET lists_hidden = ? WHERE id = ?", Number(!isPublic), id);
      return { public: isPublic };
    },
  };

  /** The profile that follows, if it has signed that. */
  #signer({ body }: Call, echo: string): string | undefined {
    // No `as` means a follower without a name. One that is given but doesn't hold is refused, not
    // taken for nameless.
    const given = body.maybeObject("as");
    if (!given) return undefined;
    const id = given.textOrEmpty("voice");
    const voice = this.zidure.shelf.echo(id);
    if (voice?.kind !== "voice" || id === echo) throw new Refusal(403, "forbidden");
    this.zidure.expectSignedToday(voice.conductor, given, (today) =>
      EchoPublicCrypto.followMessage(echo, id, today),
    );
    return id;
  }

  /**
   * The statement must take the echo as its first value and delete rows of that echo alone,
   * because every deleted row is taken off its `reach`. Where nothing matches, that is 0.
   */
  #forget(sql: string, echo: string, ...values: string[]): void {
    const { changes } = this.zidure.store.run(sql, echo, ...values);
    this.zidure.store.run("UPDATE echoes SET reach = reach - ? WHERE id = ?", changes, echo);
  }

  #count(voice: string): number {
    const sql = "SELECT count(*) AS n FROM follows WHERE voice = ?";
    return this.zidure.store.get<{ n: number }>(sql, voice)?.n ?? 0;
  }

  #listed(call: Call): EchoRow {
    const echo = this.zidure.echo(call.part(0));
    if (echo.lists_hidden) throw new Refusal(403, "private");
    return echo;
  }

  /** A page of followers or followed. Those who show their own lists are named, and the others only counted. */
  #page(call: Call, named: string, by: string, id: string, total: number): Fields {
    const { shelf, shown, store } = this.zidure;
    // `named` and `by` go into the SQL as they are, so they must stay column names fixed in the
    // code, as both callers have them.
    const from = `FROM follows f JOIN echoes e ON e.id = ${named} WHERE ${by} = ? AND f.voice IS NOT NULL AND NOT e.lists_hidden`;
    // A cursor that is absent, 0 or not a number starts at the newest.
    const cursor = Number(call.query.get("cursor")) || Number.MAX_SAFE_INTEGER;
    const rows = store.all<{ n: number; id: string }>(
      `SELECT f.n, e.id ${from} AND f.n < ? ORDER BY f.n DESC LIMIT ${pageSize}`,
      id,
      Math.trunc(cursor),
    );
    const all = store.get<{ n: number }>(`SELECT count(*) AS n ${from}`, id)?.n ?? 0;
    const voices = rows.map((row) => shelf.echo(row.id)).filter((echo) => echo !== undefined);
    // `others` is reckoned over the whole list, not the page: a total of 120 with 45 named gives
    // 75. `next` goes by the rows read, so exactly 100 of them lead to one more page, which is
    // empty and ends the list.
    return {
      voices: voices.map((voice) => shown.voice(voice)),
      others: total - all,
      total,
      next: rows.length === pageSize ? (rows.at(-1)?.n ?? null) : null,
    };
  }
}
