/*
 * Carries out signed operations on an echo, its members and its posts. The signature is checked
 * first, then the signing key's role is looked up, and only then is anything changed. Operations
 * on a post go through the shelf, which publishes or withdraws it; the others set a member's flags
 * or a column of the echo. A second call lists the waiting posts for owners and moderators, who
 * decide on them through the first.
 */
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import type { Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { isKey } from "./ids.ts";
import type { EchoRow, PostRow } from "./shelf.ts";
import { readPosts } from "./shown.ts";
import type { Zidure } from "./zidure.ts";

type Role = "owner" | "moderator" | "other";

/**
 * Whatever is not listed is left to the owner, so a moderator can mute somebody but not unmute
 * them.
 */
const ofModerators = ["remove", "mute", "approve", "reject"];
/**
 * The values go into SQL as they stand, so they must stay fixed texts; a request only picks one by
 * its name.
 */
const memberOps: ReadonlyMap<string, string> = new Map([
  ["mute", "muted = 1"],
  ["unmute", "muted = 0"],
  ["appoint", "mod = 1"],
  ["dismiss", "mod = 0"],
]);
/** What a waiting post has become when it was decided on in the same way before. */
const decidedAs: ReadonlyMap<string, readonly string[]> = new Map([
  ["approve", ["live"]],
  ["reject", ["rejected", "removed"]],
]);
const reviewModes = ["open", "new_voices", "all"];
const mostWaiting = 500;

/** What owners and moderators do in their echo, and authors with their own posts. */
export class Moderation {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/mod": ({ body, parts: [id = ""] }) => {
      const echo = this.zidure.echo(id);
      const text = (name: string) => body.textOrEmpty(name);
      const op = text("op");
      const target = text("target");
      const by = text("by");
      this.zidure.expectSigned(by, text("sig"), EchoPublicCrypto.modMessage(id, op, target));
      const role = this.#roleOf(by, echo);
      // Only these three have a post as their target; for the rest it is a key, a review mode or
      // topics. A missing post gives 404 before the role is looked at.
      const post = ["remove", "approve", "reject"].includes(op) ? this.#post(id, target) : undefined;
      const isOwn = op === "remove" && post?.pn === by;
      if (role === "other" && !isOwn) throw new Refusal(403, "forbidden");
      // An unknown operation ends here for a moderator, with 403. From the owner it goes on to
      // `#change`, which answers 400.
      if (role === "moderator" && !isOwn && !ofModerators.includes(op)) throw new Refusal(403, "forbidden");
      if (post) this.#decide(op, post, isOwn);
      else this.#change(echo, op, target);
      return {};
    },

    "GET /api/echo/{echo}/pending": ({ parts: [id = ""], query }) => {
      const { shown, store } = this.zidure;
      const echo = this.zidure.echo(id);
      const by = query.get("by") ?? "";
      this.zidure.expectSignedToday(by, query, (today) => EchoPublicCrypto.pendingMessage(id, today));
      if (this.#roleOf(by, echo) === "other") throw new Refusal(403, "forbidden");
      const found = store.all<{ n: number }>(
        `SELECT n FROM posts WHERE echo = ? AND status = 'pending' ORDER BY created LIMIT ${mostWaiting}`,
        id,
      );
      // Where they are long, the others come once these are decided.
      return { posts: Array.from(readPosts(store, found), (row) => shown.post(row)) };
    },
  };

  #roleOf(key: string, echo: EchoRow): Role {
    if (key === echo.conductor) return "owner";
    return this.zidure.shelf.member(echo.id, key)?.mod ? "moderator" : "other";
  }

  #post(echo: string, id: string): PostRow {
    const post = this.zidure.shelf.post(echo, id);
    if (!post) throw new Refusal(404, "no_post");
    return post;
  }

  /** Doing it twice changes nothing. */
  #decide(op: string, post: PostRow, isOwn: boolean): void {
    const { now, shelf, store } = this.zidure;
    const waits = post.status === "pending";
    // Another moderator was quicker, and of another mind.
    if (!waits && decidedAs.get(op)?.includes(post.status) === false) throw new Refusal(409, "decided");
    if (op === "approve" && waits) shelf.publish(post, now);
    if (op === "reject" && waits) shelf.withdraw(post);
    if (op === "remove" && (waits || post.status === "live")) shelf.withdraw(post);
    // Nobody refused it, so nothing may tell its author that somebody has.
    if (waits && isOwn) store.run("DELETE FROM posts WHERE n = ?", post.n);
  }

  /**
   * Topics must already be in their normal form: others are refused, not rewritten, so what is
   * stored is exactly what was signed.
   */
  #change({ conductor, id }: EchoRow, op: string, target: string): void {
    const { shelf, store } = this.zidure;
    const set = (column: string, value: string | number) =>
      store.run(`UPDATE echoes SET ${column} = ? WHERE id = ?`, value, id);
    const ofMember = memberOps.get(op);
    if (ofMember) {
      // The owner's key is no valid target, so the owner can't be muted, appointed or dismissed.
      if (!isKey(target) || target === conductor) throw new Refusal(403, "forbidden");
      shelf.setMember(id, target, ofMember);
    } else if (op === "close" || op === "reopen") set("closed", Number(op === "close"));
    else if (op === "review" && reviewModes.includes(target)) set("review", target);
    else if (op === "topics" && target && EchoTopics.normalize(target.split(",")).join() === target)
      set("topics", target);
    else throw new Refusal(400, "bad_request");
  }
}
