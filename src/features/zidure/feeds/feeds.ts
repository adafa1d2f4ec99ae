/*
 * Loads pages of posts from the service, gathers those of followed echoes from what is at hand,
 * and keeps the hashtags that the user follows. Feeds and hashtag pages go through `#page`, while
 * the search does the same steps itself, since it needs a proof and also finds echoes. Each first
 * looks at `publicGate`, marks likes on what came, and turns a failure into a page with an error,
 * so callers check `error` and needn't catch.
 */
import { asText } from "#core/json.ts";
import { errorText } from "#platform/log-text.ts";
import { EchoText } from "#records/zidure/post-text.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import type { Broadcast } from "../ads/broadcast.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import type { FeedPage } from "../service/post-calls.ts";
import { notOnline, refusalText, switchedOff } from "../service/refusal-texts.ts";
import { Keeper } from "../state/kept-document.ts";
import { listOf } from "../state/kept-forms.ts";

const mostTags = 50;

export interface WavePage {
  readonly cards: WaveCard[];
  /** What somebody pays for to be shown there. */
  readonly broadcast?: Broadcast | undefined;
  /**
   * Passed back as `cursor` to get the page after this one.
   */
  readonly next: string | undefined;
  readonly error: string | undefined;
}

export interface WaveSearch extends WavePage {
  readonly echoes: PublicEcho[];
}

/** Where posts are found: in the feeds of the service, by words, by hashtags, and among those of whom the user follows. */
export class Feeds extends Keeper {
  /** Hashtags that the user follows, the oldest first. */
  readonly #freqs = this.document.keep(
    "freqs",
    listOf((stored) => EchoText.normTag(asText(stored) ?? "")),
  );

  get freqs(): readonly string[] {
    return this.#freqs.value;
  }

  /** What is at hand of all that the user follows, the newest first. */
  homeFeed(): WaveCard[] {
    // Asks nobody: it reads the posts already held, and leaves out replies, removed posts and
    // rejected ones.
    const { follows, posts } = this.app.zidure;
    const cards = follows.followed.flatMap((echo) =>
      posts
        .of(echo.id)
        .filter(({ parent, removed, status }) => !parent && !removed && status !== "rejected")
        .map((post) => ({ echo, post })),
    );
    return cards.sort((one, other) => other.post.created - one.post.created);
  }

  /** What the service shows everybody: short posts, or long ones. */
  wavesFeed(form: "clip" | "chapter", cursor?: string): Promise<WavePage> {
    return this.#page("waves_fail", () => this.app.zidure.access.echoApi.feed(form, cursor));
  }

  async frequencyPage(typed: string, cursor?: string): Promise<WavePage> {
    const tag = EchoText.normTag(typed);
    // With the gate closed, its own refusal is what the user reads, even for a bad hashtag:
    // `#page` then returns before it asks, so the empty tag below is never sent.
    if (!tag && !this.app.zidure.access.publicGate) return without("That is not a hashtag.");
    return this.#page("frequency_fail", () => this.app.zidure.access.echoApi.frequency(tag ?? "", cursor));
  }

  async wavesSearch(query: string, form?: string): Promise<WaveSearch> {
    const { access } = this.app.zidure;
    if (access.publicGate) return { ...without(access.publicGate), echoes: [] };
    try {
      const found = await access.echoProved((proof) => access.echoApi.search(query, form, proof));
      return { ...found, cards: this.withLikes(found.cards), error: undefined };
    } catch (error) {
      return { ...without(this.failure("waves_search_fail", error)), echoes: [] };
    }
  }

  followsFrequency(typed: string): boolean {
    return this.freqs.includes(EchoText.normTag(typed) ?? "");
  }

  toggleFrequency(typed: string): void {
    // Stored and typed tags are compared in the same normal form, so different spellings of one
    // tag switch the same entry.
    const tag = EchoText.normTag(typed);
    if (!tag) return;
    const others = this.freqs.filter((one) => one !== tag);
    // Nothing was filtered out, so the tag wasn't followed yet.
    const isNew = others.length === this.freqs.length;
    // A new tag goes to the end, and the oldest drops out when there are too many: with 50
    // followed, the 51st pushes out the first.
    this.#freqs.value = isNew ? [...others, tag].slice(-mostTags) : others;
    this.document.save();
    this.app.changed();
  }

  /** Marks what the user likes, as far as this run knows. */
  withLikes(cards: WaveCard[]): WaveCard[] {
    // Writes into the posts it was given and returns the same array, not a copy.
    for (const { echo, post } of cards) post.liked = this.app.zidure.likes.likedByMe(echo.id, post.id);
    return cards;
  }

  /** Logs a failure, and says it in words. */
  failure(event: string, error: unknown): string {
    // A refusal by the service is logged by its code, anything else by its text.
    const why = error instanceof EchoApiError ? { code: error.code } : { err: errorText(error) };
    if (!this.app.ended.aborted) this.app.log("echo", event, why);
    return this.wavesError(error);
  }

  wavesError(error: unknown): string {
    const refusals = {
      echoes_closed: switchedOff,
      empty: "Type a word to search for.",
      pow: "Could not prove the search — try again.",
      offline: notOnline,
    };
    return refusalText(this.app, error, refusals, (code) => `Could not load (${code}).`);
  }

  /**
   * `ask` is a function so that nothing is sent while the gate is closed. The event is only the
   * name under which a failure is logged.
   */
  async #page(event: string, ask: () => Promise<FeedPage>): Promise<WavePage> {
    const { access } = this.app.zidure;
    if (access.publicGate) return without(access.publicGate);
    try {
      const { broadcast, cards, next } = await ask();
      return {
        cards: this.withLikes(cards),
        broadcast: this.app.zidure.broadcasts.broadcastOf(broadcast),
        next,
        error: undefined,
      };
    } catch (error) {
      return without(this.failure(event, error));
    }
  }
}

function without(error: string): WavePage {
  return { cards: [], next: undefined, error };
}
