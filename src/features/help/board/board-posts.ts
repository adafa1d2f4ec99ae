import { buildLabelFullFor, buildLabelOf } from "#build";
import { Family } from "#core/family.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { EarlierTries } from "#features/zidure/posts/earlier-tries.ts";
import { BoardError, type Ticket } from "#net/api/board-api.ts";
import { errorText } from "#platform/log-text.ts";
import { type KeptTicket, mostInPost, type WrittenTicket } from "#records/board.ts";
import { WordRows } from "#storage/rows/word-rows.ts";
import type { Words } from "#ui/language/lang.ts";
import { SupportPassError } from "./board-pass.ts";

const noWork = "The board asked for a proof-of-work and this device could not produce one. Try again.";
const noRating = "Pick a star rating first.";

const ticketRefusals = new Map([
  ["pow_required", noWork],
  ["bad_body", "A description is needed."],
  ["body_too_long", "The description is too long — 4000 characters maximum."],
  ["title_too_long", "The title is too long — 140 characters maximum."],
  ["title_required", "A title is needed."],
  ["bad_category", "That category is not on the board’s list any more."],
]);

const reviewRefusals = new Map([
  ["pow_required", noWork],
  ["bad_rating", noRating],
  ["feedback_too_long", "That review is too long — 1000 characters maximum."],
]);

type FiledTicket = { code: string; error?: undefined } | { error: Words; code?: undefined };

const blank: WrittenTicket = { title: "", body: "", category: "issue", attach: true };

/** Files tickets and reviews on the support board. What goes wrong is returned as a sentence for the user. */
export class BoardPosts extends Family {
  readonly #tries = new EarlierTries(this.app);
  readonly #tickets = new WordRows(this.app, ({ supportTicket }) => supportTicket);

  override accountForgotten(): void {
    this.#tickets.clear();
  }

  get #kept(): KeptTicket {
    return this.#tickets.get("") ?? { unsent: blank, code: undefined };
  }

  set #kept(kept: KeptTicket) {
    this.#tickets.set("", kept);
  }

  /** What the user has written so far. The lock or an update closes its page, and they find it there again. */
  get unsentTicket(): WrittenTicket {
    return this.#kept.unsent;
  }

  /** Until the user is done with it. */
  get ticketCode(): string | undefined {
    return this.#kept.code;
  }

  keepTicket(unsent: WrittenTicket): void {
    this.#kept = { ...this.#kept, unsent };
  }

  codeTaken(): void {
    this.#kept = { ...this.#kept, code: undefined };
    this.app.changed();
  }

  /** What tickets and reviews say of this build. */
  get appBuild(): string {
    const { build } = this.app.program;
    return buildLabelFullFor(build, buildLabelOf(build));
  }

  /** The code is the only key to the ticket, so it is given at once. The log follows by itself. */
  async fileTicket(written: Ticket, attach: boolean): Promise<FiledTicket> {
    const { board, log } = this.app;
    const ticket = { ...written, title: written.title.trim(), body: written.body.trim() };
    if (!ticket.title || !ticket.body) return { error: "A title and a description are both needed." };
    try {
      const code = await this.#once(ticket, (named) =>
        this.#withPass((pass) => board.createTicket(named, this.appBuild, pass)),
      );
      this.#kept = { unsent: blank, code };
      this.app.changed();
      this.app.aside("ticket_log_fail", this.#finish(code, ticket.category, attach));
      return { code };
    } catch (failure) {
      if (failure instanceof SupportPassError) {
        log("support", "ticket_unverified_not_sent");
        return { error: failure.words };
      }
      if (failure instanceof BoardError) {
        log("support", "ticket_refused", { why: failure.error });
        return {
          error: ticketRefusals.get(failure.error) ?? ["The board refused the ticket ({0}).", failure.error],
        };
      }
      log("support", "ticket_failed", { why: errorText(failure) });
      return { error: "Could not reach the support board. Check the connection and try again." };
    }
  }

  /** Gives nothing once the board has it. Only a written review needs a pass. */
  async submitReview(rating: number, written: string): Promise<Words | undefined> {
    const { board, program } = this.app;
    if (rating < 1 || rating > 5) return noRating;
    const review = { rating, feedback: written.trim(), platform: program.build.platformLabel.toLowerCase() };
    try {
      await this.#once(review, (named) => {
        const submit = (pass?: string) => board.submitReview(named, this.appBuild, pass);
        return named.feedback ? this.#withPass(submit) : submit();
      });
      return undefined;
    } catch (failure) {
      if (failure instanceof SupportPassError) return failure.words;
      if (failure instanceof BoardError)
        return reviewRefusals.get(failure.error) ?? ["The board refused this ({0}).", failure.error];
      return "Could not reach the board. Check the connection and try again.";
    }
  }

  /** Gives a post the name of its earlier tries, one of which may have arrived although no answer came. */
  async #once<Post extends object, Result>(
    post: Post,
    send: (named: Post & { name: string }) => Promise<Result>,
  ): Promise<Result> {
    const { id: name } = this.#tries.idFor(shaHex(JSON.stringify(post)));
    const result = await send({ ...post, name });
    this.#tries.forget(name);
    return result;
  }

  async #withPass<Result>(post: (pass: string) => Promise<Result>): Promise<Result> {
    const { pass } = this.app.help;
    try {
      return await post(await pass.boardPassForTicket());
    } catch (failure) {
      if (failure instanceof BoardError && failure.error === "bad_pass") pass.dropPass();
      throw failure;
    }
  }

  async #finish(code: string, category: string, attach: boolean): Promise<void> {
    const { board, log, program } = this.app;
    const attached =
      attach && (await board.attachLog(code, fitted(await program.platform.eventLog.export())));
    log("support", "ticket_filed", { category, log: attached });
  }
}

/** Cuts a log to what the board takes. Its newest lines stand first. */
function fitted(log: string): string {
  // As a stream, the decoder leaves out a character that the cut has split.
  return new TextDecoder().decode(utf8(log).subarray(0, mostInPost.logBytes), { stream: true });
}
