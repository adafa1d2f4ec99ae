/*
 * Takes marks on posts and profiles and keeps the counters in the posts' rows in step with them.
 * Most calls check a token, let `once` decide whether it may still add its mark, and only then
 * change a counter. A hype goes by a ticket instead, which is remembered together with the post it
 * was spent on. Changed likes and hypes have the shelf rank the post again, and reports have it
 * notify the profile. The sweep later forgets old tokens and tickets.
 */
import { day } from "#core/durations.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Call, Calls, Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import type { PostRow } from "./shelf.ts";
import type { Zidure } from "./zidure.ts";

const tokensLast = 3 * day;
const hypesLast = 21 * day;
const longestNote = 4000;

/**
 * Likes, dislikes, views and reports. Nobody can check who makes a mark, only that the same person makes the same one
 * again. So they are sets, and one token adds one mark of a kind to one target.
 */
export class Marks {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/posts/{post}/amplify": (call) => ({ amp: this.#vote(call, "like", true) }),
    "DELETE /api/echo/{echo}/posts/{post}/amplify": (call) => ({ amp: this.#vote(call, "like", false) }),
    "POST /api/echo/{echo}/posts/{post}/dislike": (call) => {
      // The count is not given back as it is for likes; it is read through the signed call for
      // dislikes.
      this.#vote(call, "dislike", true);
      return {};
    },
    "DELETE /api/echo/{echo}/posts/{post}/dislike": (call) => {
      this.#vote(call, "dislike", false);
      return {};
    },

    "POST /api/echo/{echo}/posts/{post}/view": (call) => {
      const { post, token } = this.#target(call);
      // Two checks, in this order. The first binds the token to one view mark for this post, so it
      // can't bring a second. The next uses the mark itself as the token, with an empty mark, and
      // so is true just once, even if the same view comes again under another token.
      const view = call.body.text("view");
      // The mark is another one each day, so it is enough to remember it for as long as the token.
      if (this.once(token, `view ${post.n}`, view) && this.once(view, `viewed ${post.n}`, ""))
        this.zidure.store.run("UPDATE posts SET views = views + 1 WHERE n = ?", post.n);
      return {};
    },

    "POST /api/echo/{echo}/posts/{post}/hype": ({ body, parts: [echo = "", id = ""] }) => {
      const { now, shelf, store, tokens } = this.zidure;
      const ticket = tokens.expectHype(body.text("msg"), body.text("sig", 1000));
      const post = shelf.livePost(echo, id);
      if (!post || !shelf.isForAll(post)) throw new Refusal(404, "no_post");
      const spent = store.get<{ post: number }>("SELECT post FROM spent_hypes WHERE digest = ?", ticket);
      // A ticket spent on this same post is no error: the call may be repeated and changes
      // nothing. With 7 hypes stored, the first call answers 7 + 1 = 8, and a repeat reads 8 and
      // adds 0.
      if (spent && spent.post !== post.n) throw new Refusal(409, "spent");
      if (!spent) {
        store.run("INSERT INTO spent_hypes (digest, post, at) VALUES (?, ?, ?)", ticket, post.n, now);
        store.run("UPDATE posts SET hype = hype + 1 WHERE n = ?", post.n);
        shelf.rank(post.n);
      }
      return { hype: post.hype + (spent ? 0 : 1) };
    },

    "GET /api/echo/{echo}/posts/{post}/dislikes": ({ parts: [echo = "", id = ""], query }) => {
      const post = this.zidure.shelf.livePost(echo, id);
      if (!post) throw new Refusal(404, "no_post");
      this.zidure.expectSignedToday(post.pn, query, (today) =>
        EchoPublicCrypto.dislikesMessage(echo, id, today),
      );
      return { dislikes: post.dislikes, reports: post.reports };
    },

    "POST /api/echo/{echo}/posts/{post}/report": (call) => {
      const { now, shelf, store } = this.zidure;
      const { post, token } = this.#target(call);
      if (!this.#report(call, token, post.id)) return {};
      store.run("UPDATE posts SET reports = reports + 1 WHERE n = ?", post.n);
      const voice = shelf.voiceOf(post.pn);
      // The row was read before the update, so the new total is one more than it says.
      if (voice) shelf.notify(voice.id, "reported", post.n, now, post.reports + 1);
      return {};
    },

    "POST /api/echo/{echo}/report": (call) => {
      const { now, shelf, store } = this.zidure;
      const echo = this.zidure.echo(call.part(0));
      const token = this.zidure.tokens.expectAttune(call.headers, echo.id);
      // The report has to be stored first, whatever kind of echo it is about; only a voice is then
      // notified. The count below already includes this report.
      if (!this.#report(call, token, null) || echo.kind !== "voice") return {};
      const sql = "SELECT count(*) AS n FROM reports WHERE echo = ? AND post IS NULL";
      shelf.notify(echo.id, "reported_profile", null, now, store.get<{ n: number }>(sql, echo.id)?.n);
      return {};
    },
  };

  /**
   * Whether a token adds this mark to this target. It does so once; the same mark may come again, after it was
   * taken back. Neither token nor mark is kept in the clear.
   */
  once(token: string, target: string, mark: string): boolean {
    const { now, store } = this.zidure;
    const digest = sha256(utf8(`${token} ${target}`));
    const vote = sha256(utf8(`${token} ${mark}`));
    const known = store.get<{ vote: Uint8Array }>("SELECT vote FROM counted WHERE digest = ?", digest);
    // If a token first brings "a" for a target, "a" is true again later and "b" is false. An empty
    // mark makes every repeat false, which is how reports count once. Since a repeat can be true,
    // callers with a mark must themselves keep from counting it twice.
    if (known) return mark !== "" && Buffer.compare(known.vote, vote) === 0;
    store.run("INSERT INTO counted (digest, vote, at) VALUES (?, ?, ?)", digest, vote, now);
    return true;
  }

  /**
   * Deleting a row forgets that its token or ticket was used. Both spans must therefore outlast
   * the time for which these are accepted, or the same one could count again.
   */
  *sweep(): Pieces {
    const { now, store } = this.zidure;
    const forget = (table: string, before: number) =>
      store.inPieces((most) => store.run(`DELETE FROM ${table} WHERE at <= ? LIMIT ?`, before, most).changes);
    yield* forget("counted", now - tokensLast);
    yield* forget("spent_hypes", now - hypesLast);
  }

  /**
   * The row holds the counters as they were before the caller's change, so callers add their own
   * step to what they answer.
   */
  #target(call: Call): { post: PostRow; token: string } {
    const echo = this.zidure.echo(call.part(0));
    const token = this.zidure.tokens.expectAttune(call.headers, echo.id);
    const post = this.zidure.shelf.livePost(echo.id, call.part(1));
    if (!post) throw new Refusal(404, "no_post");
    return { post, token };
  }

  /** Gives the post's count of such votes. */
  #vote(call: Call, kind: "like" | "dislike", adds: boolean): Fields[string] {
    const { shelf, store } = this.zidure;
    const { post, token } = this.#target(call);
    const vote = call.body.text("vote");
    const column = kind === "like" ? "amp" : "dislikes";
    const sql = adds
      ? "INSERT OR IGNORE INTO votes (post, kind, vote) VALUES (?, ?, ?)"
      : "DELETE FROM votes WHERE post = ? AND kind = ? AND vote = ?";
    // Taking back needs no `once`: it has to name the very vote that is stored. The row in
    // `counted` stays, so the token can afterwards add only that same vote again.
    const isCounted = !adds || this.once(token, `${kind} ${post.n}`, vote);
    const changes = isCounted ? store.run(sql, post.n, kind, vote).changes : 0;
    // Nothing changed when the vote was there already, was not there to delete, or was not the
    // token's to add. With 4 likes, adding one twice gives 5 and 5, and taking it back twice gives
    // 4 and 4.
    if (changes === 0) return post[column as "amp"];
    const by = adds ? 1 : -1;
    store.run(`UPDATE posts SET ${column} = ${column} + ? WHERE n = ?`, by, post.n);
    if (kind === "like") {
      shelf.setMember(post.echo, post.pn, "amps = amps + ?", by);
      shelf.rank(post.n);
    }
    return post[column as "amp"] + by;
  }

  /** Whether it is a new one. Reports wait for whoever runs the relay. */
  #report(call: Call, token: string, post: string | null): boolean {
    const { now, store } = this.zidure;
    const { body } = call;
    const reason = body.text("reason");
    const note = body.textOrEmpty("note").slice(0, longestNote);
    this.zidure.limitWrites(token);
    // The limit comes first, so a call refused there has not used up the token's one report. For a
    // whole profile `post` is null, which makes a target of its own.
    if (!this.once(token, `report ${call.part(0)} ${post}`, "")) return false;
    this.zidure.relay.disk.takeBody(call);
    store.run(
      "INSERT INTO reports (echo, post, reason, note, at) VALUES (?, ?, ?, ?, ?)",
      call.part(0),
      post,
      reason,
      note,
      now,
    );
    return true;
  }
}
