import { Family } from "#core/family.ts";
import { asInteger } from "#core/json.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { pathOf } from "#net/address.ts";
import { VoiceRef } from "#records/zidure/public-post.ts";
import { readAll } from "../service/asked.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import { refusalText } from "../service/refusal-texts.ts";

export interface FollowList {
  readonly voices: VoiceRef[];
  /** Followers without a name, or with one that they keep to themselves. */
  readonly others: number;
  readonly total: number;
  readonly next: number | undefined;
  /** Its owner doesn't show it. */
  readonly private: boolean;
  readonly error: string | undefined;
}

export interface FollowCounts {
  readonly followers: number;
  readonly following: number;
  /** Everybody may see who they are. */
  readonly public: boolean;
}

/** Who follows an @handle, and whom it follows. */
export class FollowLists extends Family {
  /** Whether everybody may see the user's. Nothing until the service has said so. */
  followListsPublic: boolean | undefined;
  /** How often the user has changed that. An answer that was asked for before may not know it. */
  #changes = 0;

  async followList(voice: string, cursor: number, following: boolean): Promise<FollowList> {
    const none = { voices: [], others: 0, total: 0, next: undefined, private: false, error: undefined };
    try {
      const path = following ? pathOf`/api/echo/${voice}/following` : pathOf`/api/echo/${voice}/followers`;
      const answer = await this.app.zidure.access.apiIn(voice).v4Get(path, { q: { cursor: String(cursor) } });
      return {
        ...none,
        voices: readAll(answer.voices, VoiceRef.fromJson),
        others: asInteger(answer.others) ?? 0,
        total: asInteger(answer.total) ?? 0,
        next: asInteger(answer.next),
      };
    } catch (error) {
      if (error instanceof EchoApiError && error.code === "private") return { ...none, private: true };
      return { ...none, error: refusalText(this.app, error, {}, () => "Could not load the list.") };
    }
  }

  /** Nothing when nobody can tell. */
  async followCounts(voice: string): Promise<FollowCounts | undefined> {
    const before = this.#changes;
    try {
      const answer = await this.app.zidure.access.apiIn(voice).v4Get(pathOf`/api/echo/${voice}/follows`);
      const followers = asInteger(answer.followers) ?? 0;
      const following = asInteger(answer.following) ?? 0;
      const isPublic = answer.public !== false;
      const isMine = voice === this.app.zidure.profile.myVoice?.id;
      if (isMine && before === this.#changes) this.#keep(isPublic);
      return { followers, following, public: isPublic };
    } catch {
      return undefined;
    }
  }

  /** Gives what went wrong, if anything did. */
  async setFollowListsPublic(shown: boolean): Promise<string | undefined> {
    const { access, keys, profile } = this.app.zidure;
    const voice = profile.myVoice?.id;
    if (!voice || !keys.voice) return "Make an @handle first.";
    const day = EchoPublicCrypto.utcDay(this.app.connection.toldByRelay);
    const text = EchoPublicCrypto.graphMessage(voice, shown, day);
    try {
      const sig = EchoPublicCrypto.sign(keys.voice.pair, text);
      await access.voiceApi.v4Post(pathOf`/api/echo/${voice}/graph`, { public: shown, day, sig });
      this.#changes++;
      this.#keep(shown);
      return undefined;
    } catch {
      // Only the answer may have been lost.
      const counts = await this.followCounts(voice);
      return counts?.public === shown ? undefined : "Could not change it — try again.";
    }
  }

  #keep(isPublic: boolean): void {
    this.followListsPublic = isPublic;
    this.app.changed();
  }
}
