import type { Calls, Fields } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { fitting } from "../answers.ts";
import { listed, type PostRow } from "../shelf.ts";
import type { Communities } from "./communities.ts";
import { sealedPost } from "./sealed-posts.ts";

const feedSize = 50;
/** A search looks through these on the device. */
const widePoolSize = 200;
/** How far down the feed is read for posts on somebody's topics. */
const mostLookedAt = 2000;

/** How people come to communities that they are not in. */
export class Finding {
  constructor(private readonly communities: Communities) {}

  readonly calls: Calls = {
    "GET /api/echo/open_feed": ({ query }) => {
      const topics = listed(query.get("topics") ?? "");
      const form = query.get("form") === "chapter" ? "chapter" : "clip";
      if (query.get("pool") !== "wide") return this.#feed(this.#posts(form, topics, feedSize));
      return this.#feed(["clip", "chapter"].flatMap((form) => this.#posts(form, [], widePoolSize / 2)));
    },

    "GET /api/echo/invite/{value}": (call) => {
      const { community, days } = this.communities.invites.invitation(call.part(0)) ?? {};
      if (!community) throw new Refusal(404, "not_found");
      return { ...this.communities.describe(community), ...(days !== undefined && { code_days: days }) };
    },
  };

  /** The posts that are liked most, of communities for everybody. */
  #posts(form: string, topics: readonly string[], most: number): PostRow[] {
    const { shelf, store } = this.communities.zidure;
    const found: { n: number; bytes: number }[] = [];
    const rows = store.each<{ n: number; bytes: number; topics: string }>(
      `SELECT p.n, octet_length(p.body) AS bytes, e.topics FROM posts p CROSS JOIN echoes e ON e.id = p.echo
        WHERE p.form = ? AND p.open AND p.status = 'live' AND p.parent IS NULL AND NOT e.hidden AND NOT e.adult
        ORDER BY p.rank DESC LIMIT ${mostLookedAt}`,
      form,
    );
    for (const row of rows) {
      if (topics.length > 0 && !listed(row.topics).some((topic) => topics.includes(topic))) continue;
      found.push(row);
      if (found.length === most) break;
    }
    return [...shelf.each(fitting(found))];
  }

  /** Shows posts with the keys that open them, and the communities in which they are. */
  #feed(posts: readonly PostRow[]): Fields {
    const ids = [...new Set(posts.map(({ echo }) => echo))];
    const used = new Map(posts.map((post) => [`${post.echo} ${post.epoch}`, post]));
    // Whoever runs a community may have made any number of others.
    const keys = [...used.values()].flatMap(({ echo, epoch }) =>
      this.communities.zidure.store.all<Fields>(
        "SELECT community, epoch, key FROM community_open_keys WHERE community = ? AND epoch = ?",
        echo,
        epoch,
      ),
    );
    return {
      communities: ids.map((id) => this.communities.describe(id)),
      keys,
      items: posts.map((post) => ({ community: post.echo, ...sealedPost(post) })),
    };
  }
}
