import { day } from "#core/durations.ts";
import { asInteger, asText } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { Serial } from "#core/serial.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { pathOf } from "#net/address.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import { newHype, signHype, type UnsignedToken, unsignedTokenOf } from "../service/minting.ts";
import { noAnswer, refusalText } from "../service/refusal-texts.ts";
import { Keeper, type Taking } from "../state/kept-document.ts";
import { entriesOf, optional } from "../state/kept-forms.ts";
import { allTexts } from "../state/merging-forms.ts";

const perWeek = 3;
const week = 7 * day;
const usedUp = "You've used this week's three Amplifies. New ones come on Monday.";

/** The tickets of a week that the relay was asked to sign. */
interface HypeRequest {
  readonly week: string;
  readonly tokens: readonly UnsignedToken[];
}

export interface Amplified {
  /** How often the post was amplified by now, where the service says. */
  readonly count?: number | undefined;
  readonly error?: string | undefined;
}

/**
 * The three Amplifies that everybody has each week. They are anonymous tickets: the week in which one was made, "|", and its
 * token.
 */
export class Hype extends Keeper {
  readonly #minted = this.document.keep("hype_n", {
    empty: () => 0,
    // Written before the week, which decides whether the number counts.
    take: (stored, present: number, how) => (this.#isNewer(how) ? (asInteger(stored) ?? 0) : present),
    write: (count) => count,
  });
  readonly #week = this.document.keep("hype_w", {
    empty: () => "",
    take: (stored, present: string, how) => (this.#isNewer(how) ? (asText(stored) ?? "") : present),
    write: (name) => name,
  });
  readonly #tickets = this.document.keep("hype_t", allTexts());
  readonly #amplified = this.document.keep("amplified", allTexts({ most: 2000 }));
  /** Kept until it is answered, since an answer that was lost would cost the week's tickets. */
  readonly #asked = this.document.keep("hype_due", optional(hypeRequestOf));
  /** By ticket, the post that it last went to. */
  readonly #sentTo = new Map<string, string>();
  /** One at a time, or two would both fetch the week's tickets, and a second tap would spend a second one. */
  readonly #turns = new Serial();

  /** How many are left. */
  get hypeLeft(): number {
    const minted = this.#week.value === this.#thisWeek ? this.#minted.value : 0;
    return Math.max(0, perWeek - minted) + this.#valid().length;
  }

  isAmplified(scope: string, post: string): boolean {
    return this.#amplified.value.has(`${scope}/${post}`);
  }

  amplify(scope: string, post: string): Promise<Amplified> {
    return this.#turns.run(() => this.#amplify(scope, post, 2));
  }

  async #amplify(scope: string, post: string, tries: number): Promise<Amplified> {
    if (this.isAmplified(scope, post)) return { error: "You amplified this post already." };
    const missing = this.#valid().length === 0 ? await this.#fetch() : undefined;
    if (missing) return { error: missing };
    const ticket = this.#ticketFor(`${scope}/${post}`);
    const [msg = "", sig = ""] = ticket.slice(ticket.indexOf("|") + 1).split(".");
    try {
      const path = pathOf`/api/echo/${scope}/posts/${post}/hype`;
      const answer = await this.app.zidure.access.apiIn(scope).v4Post(path, { msg, sig });
      this.#spend(ticket);
      this.#amplified.value = new Set([...this.#amplified.value, `${scope}/${post}`].slice(-2000));
      this.app.log("echo", "v4_amplify");
      this.#keep();
      return { count: asInteger(answer.hype) };
    } catch (error) {
      // Without an answer it may have counted. The same ticket on the same post counts once, so it is kept for that.
      if (!(error instanceof EchoApiError)) return { error: noAnswer };
      if (error.status === 401 || (error.status === 409 && error.code === "spent")) {
        this.#spend(ticket);
        this.#keep();
        return tries > 1 ? this.#amplify(scope, post, tries - 1) : { error: noAnswer };
      }
      const isRefused = error.status === 403 || error.status === 404;
      return { error: isRefused ? "This post cannot be amplified." : noAnswer };
    }
  }

  /** Has the week's tickets made, all that are left. Gives what went wrong, if anything did. */
  async #fetch(): Promise<string | undefined> {
    const thisWeek = this.#thisWeek;
    if (this.#week.value !== thisWeek) {
      this.#week.value = thisWeek;
      this.#minted.value = 0;
    }
    if (this.#minted.value >= perWeek) return usedUp;
    try {
      const { echoSignApi } = this.app.zidure.access;
      const due = this.#asked.value?.week === thisWeek ? this.#asked.value.tokens : undefined;
      const unsigned = due ?? (await newHype(echoSignApi, perWeek - this.#minted.value, thisWeek));
      this.#asked.value = { week: thisWeek, tokens: unsigned };
      await this.document.stored();
      const tokens = await signHype(echoSignApi, unsigned);
      this.#tickets.value = new Set([...this.#valid(), ...tokens.map((token) => `${thisWeek}|${token}`)]);
      this.#fetched();
      return tokens.length > 0 ? undefined : noAnswer;
    } catch (error) {
      const isSpent = error instanceof EchoApiError && error.code === "hype_budget";
      if (!isSpent) return refusalText(this.app, error, {}, () => noAnswer);
      this.#fetched();
      return usedUp;
    }
  }

  #fetched(): void {
    this.#asked.value = undefined;
    this.#minted.value = perWeek;
    this.#keep();
  }

  /** The tickets of this week and the last. */
  #valid(): string[] {
    const weeks = [this.#thisWeek, EchoPublicCrypto.isoWeek(this.app.connection.toldByRelay - week)];
    return [...this.#tickets.value].filter((ticket) => weeks.includes(ticket.split("|")[0] ?? ""));
  }

  /** The ticket for a post: one that may have counted there already, else one that can't have counted anywhere. */
  #ticketFor(post: string): string {
    const tickets = this.#valid();
    const again = tickets.find((ticket) => this.#sentTo.get(ticket) === post);
    const ticket = again ?? tickets.find((one) => !this.#sentTo.has(one)) ?? tickets[0] ?? "";
    this.#sentTo.set(ticket, post);
    return ticket;
  }

  #spend(ticket: string): void {
    this.#tickets.value.delete(ticket);
    this.#sentTo.delete(ticket);
  }

  #isNewer({ document, replace }: Taking): boolean {
    const other = asText(document.hype_w);
    return other !== undefined && (replace || this.#week.value < other);
  }

  get #thisWeek(): string {
    return EchoPublicCrypto.isoWeek(this.app.connection.toldByRelay);
  }

  #keep(): void {
    this.app.changed();
    this.document.save();
  }
}

function hypeRequestOf(stored: unknown): HypeRequest {
  const json = new JsonObject(stored);
  return { week: json.text("week"), tokens: entriesOf(json.get("tokens"), unsignedTokenOf) };
}
