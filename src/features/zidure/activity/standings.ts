import { Family } from "#core/family.ts";
import { asInteger, asText } from "#core/json.ts";

/** What the user's mark counts for in one echo. */
export interface EchoStanding {
  readonly badge: string | undefined;
  readonly posts: number;
  readonly amps: number;
  readonly reverbs: number;
  readonly velocity: number;
  readonly avatar: string | undefined;
}

export const EchoStanding = {
  fromJson(json: Readonly<Record<string, unknown>>): EchoStanding {
    const count = (name: string) => asInteger(json[name]) ?? 0;
    return {
      badge: asText(json.badge),
      posts: count("posts"),
      amps: count("amps"),
      reverbs: count("reverbs"),
      velocity: count("velocity"),
      avatar: asText(json.avatar),
    };
  },
};

export class Standings extends Family {
  readonly #known = this.untilLock(new Map<string, EchoStanding>());

  get myStandings(): ReadonlyMap<string, EchoStanding> {
    return this.#known;
  }

  /** The user has another face there from now on, or none. */
  avatarChanged(echo: string, avatar: string | undefined): void {
    const known = this.#known.get(echo);
    if (known) this.#known.set(echo, { ...known, avatar });
    // The standing may have failed to load before.
    else void this.loadMyStanding(echo);
    this.app.changed();
  }

  /** Gives what was known before when the service doesn't say. */
  async loadMyStanding(echo: string): Promise<EchoStanding | undefined> {
    const { appearance, keys, posts } = this.app.zidure;
    const mark = this.app.zidure.as(echo, { voice: false });
    if (!mark) return undefined;
    try {
      const standing = await mark.ask((api, token) => api.standing(echo, token, mark.pub));
      this.#known.set(echo, EchoStanding.fromJson(standing));
      this.app.changed();
      // Without a post of the user's, nothing else tells which photo they have there.
      const isShown = posts.of(echo).some(({ pn, removed }) => pn === mark.pub && !removed);
      if (!isShown && !keys.isMyVoiceKey(mark.pub))
        appearance.setMyPnPhoto(echo, await mark.api.pnPhotoSha(echo, mark.pub));
    } catch {
      // The profile shows what there is.
    }
    return this.#known.get(echo);
  }
}
