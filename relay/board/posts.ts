/*
 * Files tickets and reviews, and lets whoever holds a ticket's code read it and attach a log. A
 * new ticket or review passes the same stages in order: the `pow` check, the checks of its fields,
 * the lookup of an earlier try, the address's allowance, then the insert. A repeat is answered at
 * the lookup, so it costs neither allowance nor a use of a pass. Tickets, and reviews with words
 * in them, are inserted through `spendOn`, which ties the row to one use of a pass.
 */
import { day } from "#core/durations.ts";
import { randomLetters } from "#crypto/primitives/primitives.ts";
import { boardCategories, mostInPost } from "#records/board.ts";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import type { Call, Calls, Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import type { Allowance } from "./allowance.ts";
import type { BoardFile } from "./board-file.ts";
import type { Passes } from "./passes.ts";
import { repliesTo } from "./replies.ts";

/** None of them is easily taken for another. Twelve make 59 bits. */
const codeLetters = "23456789ABCDEFGHJKMNPQRSTVWXYZ";

/** Tickets and reviews. Neither is kept with an account, a pass or an address. */
export class Posts {
  constructor(
    private readonly relay: Relay,
    private readonly file: BoardFile,
    private readonly passes: Passes,
    private readonly allowance: Allowance,
  ) {}

  readonly calls: Calls = {
    "POST /api/board/post": (call) => this.#fileTicket(call),
    "POST /api/board/ticket": ({ body }) => this.#showTicket(body.text("code")),
    "POST /api/board/log": (call) => this.#attachLog(call),
    "POST /api/board/review": (call) => this.#review(call),
  };

  #fileTicket({ address, body }: Call): Fields {
    const { clock, work } = this.relay;
    work.expect(body.maybeObject("pow"));
    const title = body.textOrEmpty("title").trim();
    const text = body.textOrEmpty("body").trim();
    const category = body.textOrEmpty("category");
    if (!title) throw new Refusal(400, "title_required");
    if (title.length > mostInPost.title) throw new Refusal(400, "title_too_long");
    if (!text) throw new Refusal(400, "bad_body");
    if (text.length > mostInPost.body) throw new Refusal(400, "body_too_long");
    if (!boardCategories.includes(category)) throw new Refusal(400, "bad_category");
    const build = body.maybeText("app_build") ?? "";
    const attempt = tryOf(body, category, title, text);
    const known = this.file.prepare<unknown[], { code: string }>("SELECT code FROM tickets WHERE try = ?");
    // Without a usable name `attempt` is null and nothing is looked up. A resend gets its first
    // code back even if its pass has run out since.
    const earlier = attempt && known.get(attempt);
    if (earlier) return { code: earlier.code };

    this.allowance.spend(address, title, text, build);
    // Gives the form 7KQM-X2BD-R9TW. The hyphens are stored too, and lookups compare the whole
    // string.
    const code = Array.from({ length: 3 }, () => randomLetters(codeLetters, 4)).join("-");
    const insert = this.file.prepare(`INSERT INTO tickets (code, at, category, title, body, build, log, try)
        VALUES (@code, @at, @category, @title, @body, @build, NULL, @try)`);
    const ticket = { code, at: clock.now(), category, title, body: text, build, try: attempt };
    // The insert runs inside the transaction of `spendOn`: a bad pass leaves no ticket, and a
    // failed insert gives the use back.
    this.passes.spendOn(body, () => insert.run(ticket));
    return { code };
  }

  /** Whoever has the code may read it. */
  #showTicket(code: string): Fields {
    // Category, build and log stay out of the answer, since the whole row found here is spread
    // into it.
    const ticket = this.file
      .prepare<string, { at: number; title: string; body: string }>(
        "SELECT at, title, body FROM tickets WHERE code = ?",
      )
      .get(code);
    if (!ticket) throw new Refusal(404, "not_found");
    return { ...ticket, replies: repliesTo(this.file, code) };
  }

  #attachLog({ address, body }: Call): Fields {
    const code = body.text("code");
    const log = body.textOrEmpty("blob");
    // Counts UTF-8 bytes, while the limits on title and body count string units: "é" is two here
    // and one there.
    if (Buffer.byteLength(log) > mostInPost.logBytes) throw new Refusal(413, "too_large");
    if (!this.file.prepare("SELECT 1 FROM tickets WHERE code = ?").get(code))
      throw new Refusal(404, "not_found");
    this.allowance.spend(address, log);
    // `log IS NULL` puts the test and the write into one statement, so a ticket takes one log and
    // a second gets 409. An empty log is stored as "" and fills the place too.
    const attach = this.file.prepare("UPDATE tickets SET log = ? WHERE code = ? AND log IS NULL");
    if (attach.run(log, code).changes === 0) throw new Refusal(409, "has_log");
    return {};
  }

  #review({ address, body }: Call): Fields {
    const { clock, work } = this.relay;
    work.expect(body.maybeObject("pow"));
    const rating = body.oneOf("rating", [1, 2, 3, 4, 5]);
    if (!rating) throw new Refusal(400, "bad_rating");
    const feedback = body.textOrEmpty("feedback").trim();
    if (feedback.length > mostInPost.feedback) throw new Refusal(400, "feedback_too_long");
    const platform = body.maybeText("platform") ?? "";
    const build = body.maybeText("app_build") ?? "";
    const attempt = tryOf(body, `${rating}`, feedback);
    if (attempt && this.file.prepare("SELECT 1 FROM reviews WHERE try = ?").get(attempt)) return {};

    this.allowance.spend(address, feedback, platform, build);
    // Rounds down to midnight UTC: a review sent at 14:30 is kept as 00:00, so its row doesn't
    // tell the hour.
    const today = Math.floor(clock.now() / day) * day;
    const insert = this.file.prepare(
      "INSERT INTO reviews (day, rating, feedback, platform, build, try) VALUES (?, ?, ?, ?, ?, ?)",
    );
    const keep = () => insert.run(today, rating, feedback, platform, build, attempt);
    // A bare rating needs no pass; words do.
    if (feedback) this.passes.spendOn(body, keep);
    else keep();
    return {};
  }
}

/**
 * Names a try to post, so that one is known that comes again because its answer was lost. Its sender may name it by 16 random bytes.
 * Somebody who uses one name for two posts has filed both.
 */
function tryOf(body: Given, ...content: string[]): Uint8Array | null {
  const name = body.textOrEmpty("name");
  // 16 bytes are 128 bits, which take 22 letters of unpadded base64url. The JSON array keeps the
  // borders between fields, so "ab", "c" and "a", "bc" give different digests. Any other name
  // gives null, and such a post is filed anew each time.
  return /^[\w-]{22}$/.test(name) ? digestOf(JSON.stringify([name, ...content])) : null;
}
