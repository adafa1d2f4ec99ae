import { day } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { asInteger, asText, asTexts } from "#core/json.ts";
import { SerialByName } from "#core/serial.ts";
import { b64u, fromBase64, toBase64, unb64u, utf8 } from "#crypto/primitives/encoding.ts";
import { hmacSha256 } from "#crypto/primitives/primitives.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { pathOf } from "#net/address.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { refusalText } from "../service/refusal-texts.ts";
import type { Acting } from "./acting.ts";
import { Keeper, type Kept, type KeptDocument } from "./kept-document.ts";
import { mapOf } from "./kept-forms.ts";
import { allIntegers, allTexts, lastWord, ownChoice } from "./merging-forms.ts";

const mostSeen = 20_000;
const longestSeen = 90 * day;
const mostTopics = 24;

/** A post of a community as the reporter has opened it, by which the staff can check what was written. */
export interface OpenedPost {
  readonly plain?: Uint8Array | undefined;
  readonly fk?: string | undefined;
}

/** The user's taste in public: what they care for, have seen, don't like, and whom they don't want to read. */
export class EchoesV4 extends Keeper {
  readonly #onboarded = this.document.keep("onboarded", {
    empty: () => false,
    take: (stored, present) => present || stored === true,
    write: (value) => value,
  });
  readonly #profile = this.document.keep("profile", ownChoice("public", asText));
  readonly #topics = this.document.keep<string[]>("topics", {
    empty: () => [],
    take: (stored, present, { document, replace }) => {
      if (!Array.isArray(stored) || (!replace && present.length > 0)) return present;
      const topics = asTexts(stored);
      // A choice from before there were all of today's topics would hide the new ones.
      return document.tall === true || topics.length === 0 ? topics : [...EchoTopics.allCodes];
    },
    write: (topics) => topics,
  });
  /** In a document of their own: there are thousands, and each other change would write them again. */
  readonly #seen: Kept<Map<string, number>>;
  readonly #mutedHandles = this.document.keep("muted_h", allTexts());
  readonly #disliked = this.document.keep("disliked", allTexts());
  readonly #notInteresting = this.document.keep("not_int", allTexts());
  readonly #followSent = this.document.keep("follow_sent", mapOf(asText));
  readonly #shots = this.document.keep("d_shots", lastWord);
  readonly #saves = this.document.keep("d_saves", lastWord);
  readonly #dislikes = new SerialByName();
  /** What the service was told last, by post. */
  readonly #toldDisliked = this.untilLock(new Map<string, boolean>());

  constructor(
    app: AppState,
    document: KeptDocument,
    private readonly seenDocument: KeptDocument,
  ) {
    super(app, document);
    this.#seen = seenDocument.keep("seen", allIntegers);
    // "tall" tells the next reader that the choice of topics was made among all of today's.
    document.keep("tall", { empty: () => true, take: () => true, write: () => true });
  }

  override storeOpened(): void {
    this.#trimSeen();
  }

  get onboarded(): boolean {
    return this.#onboarded.value;
  }

  /** "public" or "private", as the user chose when they came. */
  get profile(): string {
    return this.#profile.value;
  }

  get topics(): readonly string[] {
    return this.#topics.value;
  }

  get mutedHandles(): ReadonlySet<string> {
    return this.#mutedHandles.value;
  }

  get notInteresting(): ReadonlySet<string> {
    return this.#notInteresting.value;
  }

  /** What new posts allow others to do. */
  get postDefaults(): { readonly shots: boolean; readonly saves: boolean } {
    return { shots: this.#shots.value, saves: this.#saves.value };
  }

  /** Which follows the service knows of, and under which handle of the user's; empty for none. */
  get followSent(): ReadonlyMap<string, string> {
    return this.#followSent.value;
  }

  /** All documents in one, for a backup. What the user has searched for stays on this device. */
  toJson(): Record<string, unknown> {
    const { search: _, ...document } = this.document.toJson();
    return { v: 1, ...document, ...this.seenDocument.toJson(), drafts: this.app.zidure.drafts.words };
  }

  /** Adds what a backup or another device has. */
  async merge(document: Readonly<Record<string, unknown>>): Promise<void> {
    const documents = [this.document, this.seenDocument, this.app.zidure.draftsDocument];
    for (const one of documents) one.take(document, { replace: false });
    this.#trimSeen();
    this.app.changed();
    await Promise.all(documents.map((one) => one.saved()));
  }

  /** Whether the user's choice leaves any topic out. */
  get topicsFiltered(): boolean {
    const chosen = new Set(this.topics);
    return chosen.size > 0 && EchoTopics.all.some(({ code }) => !chosen.has(code));
  }

  setTopics(topics: readonly string[]): void {
    this.#topics.value = [...topics];
    this.#keep();
  }

  finishOnboarding(profile: "public" | "private", topics: readonly string[]): void {
    this.#profile.value = profile;
    this.#topics.value = topics.slice(0, mostTopics);
    this.#onboarded.value = true;
    this.app.log("echo", "v4_onboarded", { profile, n: topics.length });
    this.#keep();
  }

  restartOnboarding(): void {
    this.#onboarded.value = false;
    this.app.log("echo", "v4_onboarding_again");
    this.#keep();
  }

  setProfile(profile: "public" | "private"): void {
    this.#profile.value = profile;
    this.#keep();
  }

  setPostDefaults({ saves, shots }: { shots?: boolean; saves?: boolean }): void {
    this.#shots.value = shots ?? this.#shots.value;
    this.#saves.value = saves ?? this.#saves.value;
    this.#keep();
  }

  isSeen(scope: string, post: string): boolean {
    return this.#seen.value.has(`${scope}/${post}`);
  }

  /** Notes that a post was seen. That comes with each post that is scrolled past, so it is written later, and no view waits for it. */
  markSeen(scope: string, post: string): void {
    if (this.isSeen(scope, post)) return;
    const seen = this.#seen.value;
    seen.set(`${scope}/${post}`, this.app.clock.now());
    const [oldest] = seen.keys();
    if (seen.size > mostSeen && oldest !== undefined) seen.delete(oldest);
    this.seenDocument.saveSoon();
  }

  toggleMuteHandle(echo: string): void {
    toggle(this.#mutedHandles.value, echo);
    this.#keep();
  }

  notInterestedIn(echo: string, scope: string, post: string): void {
    this.#notInteresting.value.add(echo);
    this.markSeen(scope, post);
    this.#keep();
  }

  isDisliked(scope: string, post: string): boolean {
    return this.#disliked.value.has(`${scope}/${post}`);
  }

  /** Only the author learns how many dislike a post. It goes back when the service doesn't take it. */
  async toggleDislike(scope: string, post: string): Promise<void> {
    const key = `${scope}/${post}`;
    if (!this.#toldDisliked.has(key)) this.#toldDisliked.set(key, this.isDisliked(scope, post));
    toggle(this.#disliked.value, key);
    this.#keep();
    // One after the other, or the service could end with the opposite.
    await this.#dislikes.run(key, () => this.#tellDislike(scope, post, key));
  }

  /** A post, or a whole echo. Gives what went wrong, if anything did. */
  async report(
    scope: string,
    post: string | undefined,
    reason: string,
    note: string,
    opened: OpenedPost = {},
  ): Promise<string | undefined> {
    const { access, communities, tokens } = this.app.zidure;
    const { fk, plain } = opened;
    try {
      const body = {
        reason,
        ...(note.trim() && { note: note.trim() }),
        ...(fk && plain && { plain: toBase64(plain), fk: toBase64(unb64u(fk)) }),
        // Only what members report can take a post out of view.
        ...(post &&
          communities.requests.asMember(scope, (caller) => communityStatements.reportMessage(caller, post))),
      };
      const path = post ? pathOf`/api/echo/${scope}/posts/${post}/report` : pathOf`/api/echo/${scope}/report`;
      await tokens.withAttune(scope, (attune) => access.apiIn(scope).v4Post(path, body, { attune }));
      this.app.log("echo", "v4_report", { why: reason });
      return undefined;
    } catch (error) {
      return refusalText(this.app, error, {}, (code) => `Could not send the report (${code}).`);
    }
  }

  /** What only the author of a post may know, who shows it by their key. Nothing when nobody can tell. */
  async myPostCounts(
    scope: string,
    post: string,
    { api, pair }: Pick<Acting, "api" | "pair">,
  ): Promise<{ dislikes: number; reports: number } | undefined> {
    const day = EchoPublicCrypto.utcDay(this.app.connection.toldByRelay);
    const sig = EchoPublicCrypto.sign(pair, EchoPublicCrypto.dislikesMessage(scope, post, day));
    try {
      const path = pathOf`/api/echo/${scope}/posts/${post}/dislikes`;
      const answer = await api.v4Get(path, { q: { day, sig } });
      return { dislikes: asInteger(answer.dislikes) ?? 0, reports: asInteger(answer.reports) ?? 0 };
    } catch {
      return undefined;
    }
  }

  async myDislikes(scope: string, post: string, author: Acting): Promise<number | undefined> {
    return (await this.myPostCounts(scope, post, author))?.dislikes;
  }

  /** The service knows that the user follows the echo, as this @handle or as nobody. Without a word, it doesn't any more. */
  markFollowSent(echo: string, voice: string | undefined): void {
    const sent = this.#followSent.value;
    if (sent.get(echo) === voice) return;
    if (voice === undefined) sent.delete(echo);
    else sent.set(echo, voice);
    this.#keep();
  }

  /** The service knows of nobody whom this handle of the user's follows: it was deleted, or has just been made. */
  forgetFollowsAs(voice: string): void {
    for (const [echo, as] of this.followSent) if (as === voice) this.markFollowSent(echo, undefined);
  }

  async #tellDislike(scope: string, post: string, key: string): Promise<void> {
    const { formerKeys, zidure } = this.app;
    const { access, keys, tokens } = zidure;
    const secret = keys.echoSecret;
    const disliked = this.isDisliked(scope, post);
    // The lock has come.
    if (!secret) return;
    const voteOf = (key: Uint8Array) => b64u(hmacSha256(key, utf8(`velmura-echo-dislike-v1|${post}`)));
    // The post may have been disliked before the user moved to new words.
    const former = formerKeys.all.map(({ echo }) => voteOf(fromBase64(echo)));
    try {
      const path = pathOf`/api/echo/${scope}/posts/${post}/dislike`;
      const api = access.apiIn(scope);
      await tokens.withAttune(scope, async (attune) => {
        if (disliked) await api.v4Post(path, { vote: voteOf(secret) }, { attune });
        else for (const vote of [voteOf(secret), ...former]) await api.v4Delete(path, { vote }, attune);
      });
      this.#toldDisliked.set(key, disliked);
      this.app.log("echo", disliked ? "v4_dislike" : "v4_undislike");
    } catch (error) {
      refusalText(this.app, error, {}, String);
      const isBack = disliked === this.#toldDisliked.get(key);
      if (isBack || this.isDisliked(scope, post) !== disliked) return;
      toggle(this.#disliked.value, key);
      this.#keep();
    }
  }

  /** Forgets old marks of seen posts. They stay in the order in which they were seen, so that the first is always the oldest. */
  #trimSeen(): void {
    const limit = this.app.clock.now() - longestSeen;
    const marks = [...this.#seen.value]
      .filter(([, at]) => at >= limit)
      .sort(([, one], [, other]) => one - other);
    this.#seen.value = new Map(marks.slice(-mostSeen));
  }

  #keep(): void {
    this.app.changed();
    this.document.save();
  }
}

function toggle(set: Set<string>, text: string): void {
  if (!set.delete(text)) set.add(text);
}
