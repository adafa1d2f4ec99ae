import type { Calls, Fields } from "../server/requests/calls.ts";
import { readFitting } from "./answers.ts";
import type { PostRow } from "./shelf.ts";
import type { Zidure } from "./zidure.ts";

const mostVoices = 200;
const mostIds = 100;
/** Of one @handle. */
const mostOfOne = 100;

/** Posts for a day: those that live, and what became of earlier ones. Both can be read without a token. */
export class Flashes {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "GET /api/echo/flashes": ({ query }) => {
      const { shown, store } = this.zidure;
      const found = named(query, "voices", mostVoices).flatMap((voice) => this.#liveOf(voice));
      found.sort((one, other) => other.created - one.created || other.n - one.n);
      return { flashes: readFitting(store, found).map((row) => shown.post(row)) };
    },

    "GET /api/echo/{echo}/flash_stats": (call) => {
      const { shelf } = this.zidure;
      const echo = this.zidure.echo(call.part(0));
      const posts = named(call.query, "ids", mostIds).map((id) => shelf.post(echo.id, id));
      return {
        flashes: posts.filter((post) => post?.kind === "flash").map((post) => countsOf(post as PostRow)),
      };
    },
  };

  /** The Flashes of a profile that aren't over. Nobody but its owner has any there. */
  #liveOf(voice: string): (Pick<PostRow, "n" | "created"> & { bytes: number })[] {
    return this.zidure.store.all(
      `SELECT p.n, p.created, octet_length(p.body) AS bytes
        FROM posts p JOIN echoes v ON v.id = p.echo AND v.conductor = p.pn AND v.kind = 'voice'
        WHERE p.echo = ? AND p.expires > ? AND NOT p.wiped AND p.kind = 'flash' AND p.status = 'live'
        ORDER BY p.created DESC LIMIT ${mostOfOne}`,
      voice,
      this.zidure.now,
    );
  }
}

/** What is counted of a Flash. Anybody may ask, so neither words nor dislikes are among it. */
function countsOf({ amp, expires, id, reverbs, status, views }: PostRow): Fields {
  const removed = status === "removed";
  return { id, views, amp, replies: reverbs, expires, removed, status: removed ? "live" : status };
}

function named(query: URLSearchParams, name: string, most: number): string[] {
  const ids = (query.get(name) ?? "").split(",").filter(Boolean);
  return [...new Set(ids)].slice(0, most);
}
