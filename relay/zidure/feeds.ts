import { day } from "#core/durations.ts";
import { EchoText } from "#records/zidure/post-text.ts";
import type { Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { cursorAfter, pageOf, pageSize, readCursor } from "./answers.ts";
import { hashtagOf } from "./shelf.ts";
import type { Zidure } from "./zidure.ts";

const hashtagsLast = 30 * day;
const mostWords = 8;
/** As the index takes a text apart. A quoted text of several words is a phrase, and a long one takes seconds to look for. */
const word = /[\p{L}\p{N}\p{Co}\p{Mn}\p{Mc}]+/gu;
const mostEchoes = 20;

/** Posts from everywhere. Each query reads an index in the order that it answers in, however many posts there are. */
export class Feeds {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "GET /api/echo/feed": ({ query }) => {
      const form = query.get("form") === "chapter" ? "chapter" : "clip";
      const cursor = query.get("cursor");
      const { last, rows } = this.#page(
        `SELECT n FROM posts WHERE form = ? AND status = 'live' AND parent IS NULL AND kind = 'post'
          AND ref_kind IS NOT 'resound' AND (rank, n) < (?, ?) ORDER BY rank DESC, n DESC LIMIT ${pageSize}`,
        form,
        ...readRank(cursor),
      );
      const next = last ? `${last.rank}_${last.n}` : null;
      const broadcast = cursor === null ? this.zidure.broadcasts.live() : null;
      return { posts: this.zidure.shown.cards(rows), next, broadcast };
    },

    "GET /api/echo/frequency/{tag}": (call) => {
      const tag = EchoText.normTag(call.part(0));
      if (!tag) throw new Refusal(400, "bad_tag");
      const [at, n] = readCursor(call.query.get("cursor"));
      const page = this.#page(
        `SELECT post AS n FROM hashtags WHERE tag = ? AND at > ? AND (at, post) < (?, ?)
          ORDER BY at DESC, post DESC LIMIT ${pageSize}`,
        hashtagOf(tag),
        this.zidure.now - hashtagsLast,
        at,
        n,
      );
      const broadcast = call.query.has("cursor") ? null : this.zidure.broadcasts.live(tag);
      return { posts: this.zidure.shown.cards(page.rows), next: cursorAfter(page), broadcast };
    },

    "GET /api/echo/search": ({ headers, query }) => {
      const { shelf, shown } = this.zidure;
      const typed = (query.get("q") ?? "").slice(0, 200);
      const words = typed.match(word) ?? [];
      if (words.length === 0) throw new Refusal(400, "empty");
      this.zidure.expectWork(headers["x-velmura-pow"]?.toString());
      // In quotes, a word is nothing but that.
      const quoted = words.slice(0, mostWords).map((word) => `"${word}"`);
      const form = query.get("form");
      const ofForm = form === "clip" || form === "chapter" ? ` AND form : "${form}"` : "";
      const { rows } = this.#page(
        `SELECT rowid AS n FROM words WHERE words MATCH ? AND rowid NOT IN (SELECT post FROM ended_words)
          ORDER BY rowid DESC LIMIT ${pageSize}`,
        `{title body} : (${quoted.join(" AND ")})${ofForm}`,
      );
      // Names are found before they are typed to the end.
      const handle = typed.toLowerCase().replace(/^[\s@:]+|\s+$/g, "");
      const echoes = shelf.echoesNamed(handle, `${quoted.join(" AND ")} *`, mostEchoes);
      return { echoes: echoes.map((row) => shown.echo(row)), posts: shown.cards(rows), next: null };
    },
  };

  #page(sql: string, ...values: (string | number)[]) {
    const { store } = this.zidure;
    return pageOf(store, store.all(sql, ...values));
  }
}

/** Where the feed goes on: below a rank, and a post that has it. */
function readRank(cursor: string | null): [rank: number, n: number] {
  const [, rank, n] = /^(\d{1,9}(?:\.\d{1,20})?)_(\d{1,15})$/.exec(cursor ?? "") ?? [];
  return rank && n ? [Number(rank), Number(n)] : [Number.MAX_VALUE, 0];
}
