import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asObjects, asText } from "#core/json.ts";
import { pathOf } from "#net/address.ts";
import { EchoPost, mostFlashbacks } from "#records/zidure/public-post.ts";
import { readAll } from "../service/asked.ts";
import type { EchoApi } from "../service/echo-api.ts";
import { isMoving, refusalText } from "../service/refusal-texts.ts";
import {
  type Flash,
  type FlashAuthor,
  type FlashStats,
  flashbackOf,
  flashOf,
  statsOf,
} from "./flash-records.ts";

const mostVoices = 200;
const mostStats = 100;
const marksLast = 3 * day;

/** The Flashes of those whom the user follows, and the user's own, of which a note stays as a Flashback. */
export class VoiceFlashes extends Family {
  /** As the service gave them. Of these, only what is live and wanted is shown. */
  #loaded: readonly Flash[] = [];
  #asked = 0;
  /** What was asked before this is too old to be believed. */
  #settled = 0;

  override storeClosed(): void {
    this.#settled = ++this.#asked;
    this.#loaded = [];
  }

  /** The user's own, the oldest first. */
  get mine(): readonly Flash[] {
    const { id } = this.app.zidure.profile.ownVoice ?? {};
    return id === undefined ? [] : this.of(id);
  }

  /** All others who have some. Those with new ones come first. */
  get authors(): readonly FlashAuthor[] {
    const mine = this.app.zidure.profile.ownVoice?.id;
    const authors = new Map<string, FlashAuthor>();
    for (const flash of this.#live()) {
      const { avatar, handle, id, pav } = flash.voice;
      if (id === mine) continue;
      const { newest = 0, unseen = false } = authors.get(id) ?? {};
      authors.set(id, {
        id,
        handle,
        pav,
        avatar,
        newest: Math.max(newest, flash.created),
        unseen: unseen || this.flashUnseen(flash),
      });
    }
    return [...authors.values()].sort((one, other) => Number(other.unseen) - Number(one.unseen));
  }

  /** The Flashes of one @handle, the oldest first. */
  of(voice: string): readonly Flash[] {
    const found = this.#live().filter((flash) => flash.voice.id === voice);
    return found.sort((one, other) => one.created - other.created);
  }

  flashUnseen({ id }: Pick<EchoPost, "id">): boolean {
    return !this.app.zidure.holdings.flashSeen.value.has(id);
  }

  /** Asks for those of the user and of everybody whom they follow. */
  reloadFlashes(): Promise<void> {
    const { follows, profile } = this.app.zidure;
    const followed = follows.followed.filter(({ kind }) => kind === "voice").map(({ id }) => id);
    const mine = profile.ownVoice?.id;
    return this.loadFlashes([...new Set(mine === undefined ? followed : [mine, ...followed])]);
  }

  /** Fetches the Flashes of these profiles. If that fails, all stays as it was. */
  async loadFlashes(voices: readonly string[]): Promise<void> {
    const { access, profile } = this.app.zidure;
    if (voices.length === 0) return this.#change([]);
    if (access.publicGate || !this.app.storeBoot.isOpen) return;
    const turn = ++this.#asked;
    try {
      const asked = voices.slice(0, mostVoices);
      const mine = profile.ownVoice?.id;
      // Asked for together, the user's own would tell whose marks use the same connection.
      const own = asked.filter((id) => id === mine);
      const others = asked.filter((id) => id !== mine);
      const answers = [this.#ask(access.voiceApi, own), this.#ask(access.echoApi, others)];
      const read = (await Promise.all(answers)).flat();
      // A later one was answered, the user has changed something meanwhile, or the lock has come.
      if (turn <= this.#settled) return;
      // A Flash that came twice would never let the viewer get past it. Somebody else may have given theirs the same id.
      const loaded = new Map(read.map((flash) => [`${flash.voice.id}/${flash.id}`, flash]));
      this.#settled = turn;
      this.#loaded = [...loaded.values()];
      this.#keepFlashbacks(this.#loaded);
      this.app.changed();
    } catch (error) {
      refusalText(this.app, error, {}, String);
    }
  }

  async #ask(api: EchoApi, voices: readonly string[]): Promise<Flash[]> {
    if (voices.length === 0) return [];
    const { flashes } = await api.v4Get("/api/echo/flashes", { q: { voices: voices.join() } });
    const now = this.app.connection.toldByRelay;
    return readAll(flashes, (one) => flashOf(EchoPost.fromJson(one), now));
  }

  /** The user has just posted one. It counts at once, whether or not the next load succeeds. */
  posted(post: EchoPost): void {
    const flash = flashOf(post, this.app.connection.toldByRelay);
    if (!flash || !this.app.zidure.v4Document.isOpen) return;
    this.#keepFlashbacks([flash]);
    this.#change([flash, ...this.#loaded.filter(({ id }) => id !== flash.id)]);
  }

  /** Takes one of the user's own from everybody. Gives what went wrong, if anything did. */
  async takeDown(id: string): Promise<string | undefined> {
    const { moderation, profile } = this.app.zidure;
    if (!profile.myVoice && profile.voiceMove) return isMoving;
    const refusal = await moderation.moderatePublic(profile.myVoice?.id ?? "", "remove", { target: id });
    if (refusal) return refusal;
    this.#change(this.#loaded.filter((flash) => flash.id !== id));
    this.app.aside("zidure_flashes_fail", this.reloadFlashes());
    return undefined;
  }

  /** The user has deleted their @handle with all that was posted there until then. Whoever takes it again begins with nothing. */
  profileGone(until: number): void {
    const { holdings, profile, v4Document } = this.app.zidure;
    const isLater = ({ created = 0 }: { readonly created?: number }) => created > until;
    holdings.flashbacks.value = holdings.flashbacks.value.filter(isLater);
    v4Document.save();
    const mine = profile.myVoiceId;
    this.#change(this.#loaded.filter((flash) => flash.voice.id !== mine || isLater(flash)));
  }

  /** Notes that a Flash was shown to the user. */
  markFlashSeen(id: string): void {
    const { holdings, v4Document } = this.app.zidure;
    const seen = holdings.flashSeen.value;
    if (seen.has(id)) return;
    const now = this.app.clock.now();
    for (const [one, at] of seen) if (at < now - marksLast) seen.delete(one);
    seen.set(id, now);
    v4Document.save();
    this.app.changed();
  }

  /** What is counted of the Flashes of the user's @handle, by their ids. Those that the service doesn't know, or all of them, may be missing. */
  async flashStats(voice: string, ids: readonly string[]): Promise<ReadonlyMap<string, FlashStats>> {
    if (ids.length === 0) return new Map();
    try {
      const q = { ids: ids.slice(0, mostStats).join() };
      const path = pathOf`/api/echo/${voice}/flash_stats`;
      const { flashes } = await this.app.zidure.access.voiceApi.v4Get(path, { q });
      return new Map(asObjects(flashes).map((one) => [asText(one.id) ?? "", statsOf(one)]));
    } catch (error) {
      refusalText(this.app, error, {}, String);
      return new Map();
    }
  }

  /** The loaded Flashes without what has ended since, and without those of people whom the user has muted, blocked or left meanwhile. */
  #live(): Flash[] {
    const { follows, posts, profile } = this.app.zidure;
    const now = this.app.connection.toldByRelay;
    const mine = profile.ownVoice?.id;
    return this.#loaded.filter((flash) => {
      const echo = follows.attuned.get(flash.voice.id);
      if (!echo || flash.expiresMs <= now) return false;
      return echo.id === mine
        ? !posts.find(echo.id, flash.id)?.removed
        : this.app.zidure.wants({ echo, post: flash });
    });
  }

  #change(flashes: readonly Flash[]): void {
    this.#settled = ++this.#asked;
    this.#loaded = flashes;
    this.app.changed();
  }

  #keepFlashbacks(flashes: readonly Flash[]): void {
    const { holdings, profile, v4Document } = this.app.zidure;
    const { flashbacks } = holdings;
    const known = new Set(flashbacks.value.map(({ id }) => id));
    const mine = profile.ownVoice?.id;
    const added = flashes.filter(({ id, voice }) => voice.id === mine && !known.has(id)).map(flashbackOf);
    if (added.length === 0) return;
    const all = [...added, ...flashbacks.value].sort(
      (one, other) => (other.created ?? 0) - (one.created ?? 0),
    );
    flashbacks.value = all.slice(0, mostFlashbacks);
    v4Document.save();
  }
}
