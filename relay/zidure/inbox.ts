import { readInteger } from "#core/json.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { Calls, Fields } from "../server/calls.ts";
import { Refusal } from "../server/refusal.ts";
import type { EchoRow } from "./shelf.ts";
import { type ShownRow, shownPosts } from "./shown.ts";
import type { Zidure } from "./zidure.ts";

const mostAtOnce = 200;

interface Notice {
  id: number;
  kind: string;
  post: number | null;
  n: number;
  at: number;
}

/** What the owner of a profile is told, until they say that they have it. */
export class Inbox {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "GET /api/echo/{echo}/inbox": ({ parts: [id = ""], query }) => {
      const { conductor } = this.#voice(id);
      this.zidure.expectSignedToday(conductor, query, (today) => EchoPublicCrypto.inboxMessage(id, today));
      const notices = this.zidure.store.all<Notice>(
        `SELECT id, kind, post, n, at FROM notices WHERE voice = ? ORDER BY id LIMIT ${mostAtOnce}`,
        id,
      );
      return { items: [], notices: notices.map((notice) => this.#shown(notice)) };
    },

    "POST /api/echo/{echo}/inbox/ack": ({ body, parts: [id = ""] }) => {
      const { conductor } = this.#voice(id);
      const ids = body.texts("ids", mostAtOnce, 64);
      this.zidure.expectSignedToday(conductor, body, (today) =>
        EchoPublicCrypto.inboxAckMessage(id, today, ids),
      );
      let deleted = 0;
      for (const one of ids) {
        const notice = readInteger(one.slice(1)) ?? 0;
        deleted += this.zidure.store.run(
          "DELETE FROM notices WHERE id = ? AND voice = ?",
          notice,
          id,
        ).changes;
      }
      return { deleted };
    },
  };

  #voice(id: string): EchoRow {
    const echo = this.zidure.echo(id);
    if (echo.kind !== "voice") throw new Refusal(400, "not_voice");
    return echo;
  }

  #shown({ at, id, kind, n, post }: Notice): Fields {
    const { shown, store } = this.zidure;
    const row = post === null ? undefined : store.get<ShownRow>(`${shownPosts} WHERE p.n = ?`, post);
    const card = row && shown.card(row);
    return { id: `n${id}`, kind, at, ...(n > 0 && { n }), ...(card && { card }) };
  }
}
