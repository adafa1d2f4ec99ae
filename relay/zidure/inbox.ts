import { day } from "#core/durations.ts";
import { readInteger } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, unb64u, utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { requestsLast } from "#records/zidure/public-notices.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { type ShownRow, shownPosts } from "./shown.ts";
import type { Zidure } from "./zidure.ts";

const mostAtOnce = 200;
/** How much text of posts one answer has, or nobody with a slow line could ever fetch it. The rest comes once they have this. */
const mostText = 1_000_000;
const longestRequest = 2048;
/** Tokens are good for a day, and clocks differ. */
const tokensLast = 3 * day;

interface Notice {
  id: number;
  kind: string;
  post: number | null;
  n: number;
  at: number;
}

interface Request {
  id: number;
  blob: Uint8Array;
  at: number;
}

/** The first letter of an item's id says in which table it lies. */
const tables: ReadonlyMap<string, string> = new Map([
  ["n", "notices"],
  ["r", "requests"],
]);

/** What the owner of a profile is told, and what others have sealed for them, until they say that they have it. */
export class Inbox {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/inbox": (call) => {
      const { body, headers } = call;
      const id = call.part(0);
      const { dm } = this.zidure.voice(id);
      const token = this.zidure.tokens.expectAttune(headers, id);
      this.zidure.limitWrites(token);
      if (!dm) throw new Refusal(403, "dm_off");
      const blob = orNone(() => unb64u(body.textOrEmpty("blob"))) ?? new Uint8Array();
      if (blob.length === 0 || blob.length > longestRequest)
        throw new Refusal(400, "bad_request", { field: "blob" });
      this.zidure.expectWork(headers["x-velmura-pow"]?.toString());
      this.zidure.limitLine("requests", id, call);
      this.#keep(id, token, blob);
      return {};
    },

    "GET /api/echo/{echo}/inbox": ({ parts: [id = ""], query }) => {
      const { store } = this.zidure;
      const { conductor } = this.zidure.voice(id);
      this.zidure.expectSignedToday(conductor, query, (today) => EchoPublicCrypto.inboxMessage(id, today));
      const notices = store.all<Notice>(
        `SELECT id, kind, post, n, at FROM notices WHERE voice = ? ORDER BY id LIMIT ${mostAtOnce}`,
        id,
      );
      const requests = store.all<Request>(
        `SELECT id, blob, at FROM requests WHERE voice = ? ORDER BY id LIMIT ${mostAtOnce}`,
        id,
      );
      return {
        items: requests.map(({ at, blob, id }) => ({ id: `r${id}`, at, blob: b64u(blob) })),
        notices: this.#asMuchAsFits(notices),
      };
    },

    "POST /api/echo/{echo}/inbox/ack": ({ body, parts: [id = ""] }) => {
      const { conductor } = this.zidure.voice(id);
      const ids = body.texts("ids", mostAtOnce, 64);
      this.zidure.expectSignedToday(conductor, body, (today) =>
        EchoPublicCrypto.inboxAckMessage(id, today, ids),
      );
      let deleted = 0;
      for (const one of ids) {
        const table = tables.get(one.slice(0, 1));
        const item = readInteger(one.slice(1));
        if (!table || item === undefined) continue;
        const sql = `DELETE FROM ${table} WHERE id = ? AND voice = ?`;
        deleted += this.zidure.store.run(sql, item, id).changes;
      }
      return { deleted };
    },
  };

  *sweep(): Pieces {
    const { now, store } = this.zidure;
    const old = "DELETE FROM requests WHERE at <= ? LIMIT ?";
    yield* store.inPieces((most) => store.run(old, now - requestsLast, most).changes);
    const used = "UPDATE requests SET token = NULL WHERE token IS NOT NULL AND at <= ? LIMIT ?";
    yield* store.inPieces((most) => store.run(used, now - tokensLast, most).changes);
  }

  /**
   * Keeps one request for each token: a later one takes the place of the earlier, under an id of its own, since the owner may have that
   * one already. A full inbox takes no more, or whoever fills it could push out what others have asked.
   */
  #keep(voice: string, token: string, blob: Uint8Array): void {
    const { now, relay, store } = this.zidure;
    const digest = sha256(utf8(`${token} request ${voice}`));
    store.run("DELETE FROM requests WHERE voice = ? AND token = ?", voice, digest);
    const held = store.get<{ n: number }>("SELECT count(*) AS n FROM requests WHERE voice = ?", voice);
    if (held && held.n >= relay.limits.publicRequestsEach) throw new Refusal(429, "rate_limited");
    store.run("INSERT INTO requests (voice, token, blob, at) VALUES (?, ?, ?, ?)", voice, digest, blob, now);
  }

  #asMuchAsFits(notices: readonly Notice[]): Fields[] {
    const shown: Fields[] = [];
    let text = 0;
    for (const notice of notices) {
      if (text > mostText) break;
      const fields = this.#shown(notice);
      shown.push(fields);
      text += JSON.stringify(fields).length;
    }
    return shown;
  }

  #shown({ at, id, kind, n, post }: Notice): Fields {
    const { shown, store } = this.zidure;
    const row = post === null ? undefined : store.get<ShownRow>(`${shownPosts} WHERE p.n = ?`, post);
    const card = row && shown.card(row);
    return { id: `n${id}`, kind, at, ...(n > 0 && { n }), ...(card && { card }) };
  }
}
