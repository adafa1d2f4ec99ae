import { sameData } from "#core/same-data.ts";
import { SerialByName } from "#core/serial.ts";
import type { KeyPair } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { pathOf } from "#net/address.ts";
import { errorText } from "#platform/log-text.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import { notAvailable, notOnline, readingRefusals, refusalText } from "../service/refusal-texts.ts";
import { Keeper } from "../state/kept-document.ts";
import { recordsOf, textSet } from "../state/kept-forms.ts";

/** What the user follows. Only this device knows the list; an @handle is told that somebody follows it. */
export class Follows extends Keeper {
  #syncing = false;
  /** What is told last has to arrive last. */
  readonly #telling = new SerialByName();
  readonly #following = new Map<string, Promise<string | undefined>>();
  readonly #attuned = this.document.keep("attuned", recordsOf(PublicEcho.fromJson, PublicEcho.toJson));

  /**
   * Profiles that were followed for the sake of an answer or a like under the user's mark. The service doesn't hear of it: told in the
   * same moment, and sooner or later with the user's handle, it would say whose mark that is.
   */
  readonly #unnamed = this.document.keep("attuned_unnamed", textSet);

  /** The last run may have been cut off before it remembered one. */
  override storeOpened(): void {
    for (const id of this.attuned.keys()) this.#remember(id);
  }

  /** The profiles that the user follows, and those in whose posts they have only liked something, or answered. */
  get attuned(): ReadonlyMap<string, PublicEcho> {
    return this.#attuned.value;
  }

  /** Whom the user has chosen to follow, and not only liked or answered. */
  get followed(): PublicEcho[] {
    return [...this.attuned.values()].filter(({ id }) => this.isFollowed(id));
  }

  isFollowed(id: string): boolean {
    return this.attuned.has(id) && !this.#unnamed.value.has(id);
  }

  /** Whether the user follows this or has done so. Only there may they have answered. */
  hasFollowed(id: string): boolean {
    return this.attuned.has(id) || this.app.zidure.holdings.followed.value.has(id);
  }

  /**
   * Gives what went wrong, if anything did; then it isn't followed. Two quick likes of one author's posts share it. Unless it is
   * `named`, nobody else hears of it.
   */
  async attunePublic(echo: PublicEcho, { named = true } = {}): Promise<string | undefined> {
    const { id, kind } = echo;
    // "Follow" may have been pressed just before.
    if (!named && !this.attuned.has(id) && !this.#following.has(id)) this.#unnamed.value.add(id);
    // Only now: until the service answers, the user may end it, and follow anew without a name.
    const givesName = named && this.#unnamed.value.has(id);
    const refusal = await (this.#following.get(id) ?? this.#begin(echo));
    // Until here nothing was said under the @handle, and the lock may have come.
    if (refusal === undefined && givesName && this.#unnamed.value.delete(id)) {
      this.document.save();
      this.app.changed();
      if (kind === "voice") void this.sendFollow(id);
    }
    return refusal;
  }

  #begin(echo: PublicEcho): Promise<string | undefined> {
    const { id } = echo;
    // The user may end it and follow anew, before this try fails.
    const isLast = () => this.#following.get(id) === following;
    const following = this.#follow(echo, isLast).finally(() => isLast() && this.#following.delete(id));
    this.#following.set(id, following);
    return following;
  }

  async #follow(echo: PublicEcho, isLast: () => boolean): Promise<string | undefined> {
    const { access, communities, posts, tokens } = this.app.zidure;
    const { id } = echo;
    if (access.publicGate) return access.publicGate;
    if (communities.marks.hasShown(id)) return notAvailable;
    if (!this.app.zidure.keys.in(id)) return notOnline;
    const isNew = !this.attuned.has(id);
    this.#attuned.value.set(id, echo);
    tokens.followed(id);
    // Following shows as done, and the window may be closed before the service has answered.
    this.document.save();
    this.app.changed();
    try {
      await posts.reload(id);
    } catch (error) {
      if (isNew && isLast()) this.#drop(id);
      return refusalText(this.app, error, readingRefusals, (code) => `Could not follow (${code}).`);
    }
    // The user may have thought better of it meanwhile.
    if (!this.attuned.has(id)) return undefined;
    posts.readingEnded(id);
    this.document.save();
    this.#remember(id);
    this.app.log("echo", "public_attuned");
    if (echo.kind === "voice" && !this.#unnamed.value.has(id)) void this.sendFollow(id);
    return undefined;
  }

  async fadePublic(id: string): Promise<void> {
    // The follow may have come with a backup.
    this.#remember(id);
    const { v4 } = this.app.zidure;
    const mayBeTold = this.attuned.get(id)?.kind === "voice" && !this.#unnamed.value.has(id);
    // The answer to following it may have been lost. What the service can't be told now, it is with the next look at the feed.
    if (mayBeTold && !v4.followSent.has(id)) v4.markFollowSent(id, "");
    this.#end(id);
    this.app.log("echo", "public_faded");
    await this.document.saved();
    // Here it has ended, whatever becomes of the line.
    void this.#tellOfEnd(id);
  }

  /** The token is still needed for that. */
  async #tellOfEnd(id: string): Promise<void> {
    const { tokens, v4 } = this.app.zidure;
    if (v4.followSent.has(id)) await this.sendFollow(id, { undo: true });
    if (this.attuned.has(id)) return;
    tokens.forget(id);
    this.document.saveSoon();
  }

  /** Called when the owner of a profile has deleted it. Of the user's own profile, looking that up has the last word. */
  gone(id: string): void {
    if (!this.attuned.has(id) || id === this.app.zidure.profile.myVoice?.id) return;
    this.#drop(id);
    this.app.zidure.posts.forget(id);
  }

  /**
   * To be told what the echo with this id is called, and when it was made. Whoever deletes their @handle and takes another has the same id
   * again, and nobody has chosen to follow that. The same @handle may have been made anew because the relay is another one.
   */
  noteFounded(id: string, { founded, handle }: { founded: string; handle: string }): void {
    const known = this.attuned.get(id);
    if (!known || !founded || known.created === founded) return;
    if (known.handle === handle) {
      this.#attuned.value.set(id, { ...known, created: founded });
      this.app.zidure.v4.markFollowSent(id, undefined);
      this.document.saveSoon();
    } else this.gone(id);
  }

  /** The service's newest record takes the place of the one that is known. */
  recordChanged(echo: PublicEcho): void {
    this.noteFounded(echo.id, { founded: echo.created, handle: echo.handle });
    const { directory } = this.app.zidure;
    const listed = directory.echoDirectory.find(({ id }) => id === echo.id);
    const known = [this.attuned.get(echo.id), listed].filter((one) => one !== undefined);
    // Whoever reads there asks again and again, and mostly hears the same.
    if (known.every((one) => sameData(one, echo))) return;
    if (this.attuned.has(echo.id)) this.#attuned.value.set(echo.id, echo);
    directory.recordChanged(echo);
    this.document.save();
    this.app.changed();
  }

  /** The user's own profile is always among them, so that its posts and what comes of them are fetched. */
  ownProfileMade(echo: PublicEcho): void {
    this.#attuned.value.set(echo.id, echo);
    this.document.save();
  }

  profileGone(id: string): void {
    this.#drop(id);
    this.app.zidure.directory.forget(id);
  }

  /**
   * Makes sure that the user may act in an echo that they are visiting: whoever acts there follows it, under the name under which
   * they act.
   */
  async attuneToRead(id: string, how: { readonly named: boolean }): Promise<string | undefined> {
    if (this.attuned.has(id) && !(how.named && this.#unnamed.value.has(id))) return undefined;
    const echo = this.app.zidure.posts.publicEchoOf(id);
    return echo ? this.attunePublic(echo, how) : notAvailable;
  }

  /** Makes sure that the user may act in the echo of a card that they like. */
  async attuneForWave({ echo }: WaveCard): Promise<string | undefined> {
    const { access, feeds } = this.app.zidure;
    if (this.attuned.has(echo.id)) return undefined;
    if (access.publicGate) return access.publicGate;
    try {
      const found = await access.echoApi.show(echo.id);
      return found ? await this.attunePublic(found, { named: false }) : notAvailable;
    } catch (error) {
      return feeds.wavesError(error);
    }
  }

  /**
   * Tells an @handle that it is followed, or no longer: by a mark that is always the same for this user and says nothing of
   * them, and by the user's own handle, if they have one. Gives whether the service has it.
   */
  sendFollow(id: string, { undo = false } = {}): Promise<boolean> {
    return this.#telling.run(id, () => this.#tell(id, undo));
  }

  async #tell(id: string, undo: boolean): Promise<boolean> {
    const { keys, profile, v4 } = this.app.zidure;
    const mark = keys.in(id);
    // This vote may sooner or later come with the user's handle. Beside what their mark does, the service could tell that both are
    // the same person.
    const voice = this.app.zidure.as(id, { voice: true });
    try {
      if (!mark || !voice) throw new EchoApiError("no_pn", 0);
      const path = pathOf`/api/echo/${id}/follow`;
      const voteOf = (pair: KeyPair) => EchoPublicCrypto.blindToken(pair, `follow:${id}`);
      const withdraw = async (pairs: readonly KeyPair[]) => {
        for (const vote of pairs.map(voteOf))
          await voice.ask((api, token) => api.v4Delete(path, { vote }, token));
      };
      // The profile may have been followed before the user moved to new words.
      const former = keys.formerIn(id);
      if (undo) {
        await withdraw([mark.pair, ...former]);
        v4.markFollowSent(id, undefined);
        return true;
      }
      // A follow that this device forgot would never be withdrawn.
      await this.document.stored();
      const as = profile.myVoice?.id === id ? undefined : this.#signedFollow(id);
      const body = { vote: voteOf(mark.pair), ...(as && { as }) };
      await voice.ask((api, attune) => api.v4Post(path, body, { attune }));
      await withdraw(former);
      v4.markFollowSent(id, as?.voice ?? "");
      return true;
    } catch (error) {
      // A profile that was deleted has no followers.
      if (undo && error instanceof EchoApiError && ["no_echo", "gone"].includes(error.code)) {
        v4.markFollowSent(id, undefined);
        return true;
      }
      if (!this.app.ended.aborted)
        this.app.log("echo", "follow_send_failed", { undo, err: errorText(error) });
      return false;
    }
  }

  /** Tells what the service doesn't know yet. It is one try: the next comes with the next look at the feed. */
  async syncFollows(): Promise<void> {
    const { access, posts, profile, v4 } = this.app.zidure;
    if (this.#syncing || access.publicGate || !this.app.identity) return;
    this.#syncing = true;
    try {
      // A profile that is moving to new words is still known as a follower.
      const mine = profile.myVoice?.id ?? profile.voiceMove?.id ?? "";
      const isDue = ({ id, kind }: PublicEcho) =>
        kind === "voice" &&
        id !== mine &&
        !this.#unnamed.value.has(id) &&
        v4.followSent.get(id) !== mine &&
        !posts.isMissing(id);
      for (const { id } of [...this.attuned.values()].filter(isDue)) if (!(await this.sendFollow(id))) break;
      for (const id of [...v4.followSent.keys()])
        if (!this.attuned.has(id) || this.#unnamed.value.has(id)) await this.sendFollow(id, { undo: true });
    } finally {
      this.#syncing = false;
    }
  }

  #signedFollow(id: string): { voice: string; day: string; sig: string } | undefined {
    const { keys, profile } = this.app.zidure;
    const voice = profile.myVoice?.id;
    if (!voice || !keys.voice) return undefined;
    const day = EchoPublicCrypto.utcDay(this.app.connection.toldByRelay);
    return {
      voice,
      day,
      sig: EchoPublicCrypto.sign(keys.voice.pair, EchoPublicCrypto.followMessage(id, voice, day)),
    };
  }

  #remember(id: string): void {
    const { holdings, v4Document } = this.app.zidure;
    if (holdings.followed.value.has(id)) return;
    holdings.followed.value.add(id);
    v4Document.save();
  }

  #drop(id: string): void {
    this.app.zidure.tokens.forget(id);
    this.#end(id);
  }

  #end(id: string): void {
    const { posts } = this.app.zidure;
    const echo = this.attuned.get(id);
    this.#attuned.value.delete(id);
    this.#unnamed.value.delete(id);
    this.#following.delete(id);
    posts.unfollowed(id, echo);
    this.document.save();
    this.app.changed();
  }
}
