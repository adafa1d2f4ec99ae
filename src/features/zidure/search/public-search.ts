import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import type { Timer } from "#platform/clock.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { V4Form } from "#records/zidure/form-limits.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost, WaveCard } from "#records/zidure/public-post.ts";
import { communityLink } from "../communities/joining/community-link.ts";
import { mergePublic } from "../feeds/feed-rows.ts";
import type { WaveSearch } from "../feeds/feeds.ts";
import { v4RankMatches } from "./community-posts.ts";
import { v4SearchWords } from "./name-match.ts";

const mostRemembered = 20;
/** From the last key until the service is asked. */
const pause = 450;
const fewestLetters = 2;
/** How long what was fetched of open communities is good enough, in milliseconds. */
const poolLasts = 2 * minute;
const mostOfCommunities = 40;

/** The search of the public side: what stands in its field, and what was found for it. */
export class PublicSearch extends Family {
  query = "";
  /** Only posts of this form. */
  form: V4Form | undefined;
  /** Results are shown. A link or a hashtag has none until it is submitted. */
  active = false;
  searching = false;
  /** How many texts were submitted, so that a late answer to an earlier one opens nothing. */
  submitted = 0;
  /** Why the service couldn't be asked the last time. */
  error: string | undefined;
  #cards: readonly WaveCard[] = [];
  echoes: readonly PublicEcho[] = [];
  /** Posts of open communities, in which the words are looked for on this device. */
  #pool: readonly CommunityPost[] = [];
  readonly #poolDue = this.untilLock(new OncePer(this.app.clock, poolLasts));
  #poolLoading = false;
  #timer: Timer | undefined;
  #turn = 0;

  override storeClosed(): void {
    this.#stop();
    this.query = "";
    this.form = undefined;
    this.active = false;
    this.#pool = [];
    this.#forget();
  }

  /** More may be found: the service is being asked, or will be when the user pauses. */
  get isWaiting(): boolean {
    return this.searching || this.#timer !== undefined || (this.#poolLoading && this.#pool.length === 0);
  }

  /** The latest first. */
  get history(): ReadonlySet<string> {
    return this.app.zidure.holdings.search.value;
  }

  /** The posts that were found and may be shown, the newest first. */
  get cards(): readonly WaveCard[] {
    const { zidure } = this.app;
    const topics = new Set(zidure.v4.topics);
    return this.#cards
      .filter((card) => {
        const { post } = card;
        const topic = WaveCard.topicOf(card);
        const isOnTopic = topics.size === 0 || !topic || topics.has(topic);
        const fits = (!this.form || post.form === this.form) && isOnTopic;
        return fits && zidure.wants(card) && !EchoPost.isFlash(post) && !post.removed;
      })
      .sort((one, other) => other.post.created - one.post.created);
  }

  /** The posts of open communities that were found and may be shown, the best first. */
  get communityPosts(): readonly CommunityPost[] {
    const { communities, v4 } = this.app.zidure;
    const topics = new Set(v4.topics);
    const isOnTopic = ({ community }: CommunityPost) => {
      const own = communities.memberships.communityOf(community)?.info.topics ?? [];
      return topics.size === 0 || own.length === 0 || own.some((topic) => topics.has(topic));
    };
    return v4RankMatches(this.#pool, this.query, this.app.clock.now())
      .filter((post) => (!this.form || post.form === this.form) && isOnTopic(post))
      .filter((post) => communities.memberships.isWanted(post))
      .slice(0, mostOfCommunities);
  }

  /** Finds while the user types, once they pause. */
  write(query: string): void {
    if (query === this.query) return;
    this.query = query;
    this.#stop();
    const isEmpty = query.trim() === "";
    this.active = !isEmpty && !isDirect(query);
    if (isEmpty) this.#forget();
    if (this.active) this.app.aside("zidure_pool_fail", this.#fillPool());
    if (this.active)
      this.#timer = this.app.clock.after(pause, () => this.#find(query.trim(), { remembers: false }));
    this.app.changed();
  }

  /** What the user has asked for themselves is remembered. */
  async submit(): Promise<void> {
    await this.#find(this.query.trim(), { remembers: true });
  }

  async searchAs(query: string, form: V4Form | undefined): Promise<void> {
    this.query = query;
    this.form = form;
    await this.submit();
  }

  async setForm(form: V4Form | undefined): Promise<void> {
    if (form === this.form) return;
    this.form = form;
    await this.#again();
  }

  async setTopics(topics: readonly string[]): Promise<void> {
    const { v4 } = this.app.zidure;
    if (topics.join() === v4.topics.join()) return;
    v4.setTopics(topics);
    await this.#again();
  }

  rememberSearch(typed: string): void {
    const text = typed.trim();
    if (text) this.#keep([text, ...[...this.history].filter((one) => one !== text)]);
  }

  clearSearchHistory(): void {
    this.#keep([]);
  }

  #keep(texts: readonly string[]): void {
    const { holdings, v4Document } = this.app.zidure;
    holdings.search.value = new Set(texts.slice(0, mostRemembered));
    v4Document.save();
    this.app.changed();
  }

  async #again(): Promise<void> {
    this.app.changed();
    if (this.active) await this.#find(this.query.trim(), { remembers: false });
  }

  async #find(query: string, { remembers }: { remembers: boolean }): Promise<void> {
    this.#stop();
    const turn = this.#turn;
    this.active = query !== "";
    this.searching = this.active;
    if (remembers) this.rememberSearch(query);
    const found = this.active ? await this.#ask(query) : undefined;
    // Something else was asked for meanwhile, or the lock has come.
    if (turn !== this.#turn) return;
    this.searching = false;
    this.#forget();
    if (found) {
      this.#cards = mergePublic(found.cards);
      this.echoes = found.echoes;
      this.error = found.error;
    }
    this.app.changed();
  }

  async #fillPool(): Promise<void> {
    const { zidure } = this.app;
    if (this.#poolLoading || !this.#poolDue.take("wide")) return;
    this.#poolLoading = true;
    const { error, items } = await zidure.communities.reading.openFeed("clip", { wide: true });
    this.#poolLoading = false;
    if (error !== undefined) this.#poolDue.forget("wide");
    // The lock may have come meanwhile.
    else if (zidure.v4Document.isOpen) this.#pool = items.map(({ post }) => post);
    this.app.changed();
  }

  async #ask(query: string): Promise<WaveSearch | undefined> {
    const { feeds } = this.app.zidure;
    this.app.changed();
    this.app.aside("zidure_pool_fail", this.#fillPool());
    const words = v4SearchWords(query);
    return words.length < fewestLetters ? undefined : feeds.wavesSearch(words, this.form);
  }

  /** What was asked for so far isn't wanted any more. */
  #stop(): void {
    this.#timer?.stop();
    this.#timer = undefined;
    this.searching = false;
    this.#turn++;
  }

  #forget(): void {
    this.#cards = [];
    this.echoes = [];
    this.error = undefined;
  }
}

/** A link, a code or a hashtag, which leads somewhere and isn't looked for while it is typed. */
function isDirect(query: string): boolean {
  return /^(velmura-|http|#|~)/.test(query) || communityLink.inviteIn(query) !== undefined;
}
