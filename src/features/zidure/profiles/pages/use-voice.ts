import { useCallback, useEffect, useRef, useState } from "react";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import type { KnownVoice } from "../../front/ways.ts";
import { carriedBy } from "../../posts/carried.ts";

interface Loaded {
  readonly voice: PublicEcho | undefined;
  readonly cards: readonly WaveCard[];
  /** Leads to the posts before these. */
  readonly next: string | undefined;
  readonly loading: boolean;
  readonly error: string | undefined;
}

/**
 * Somebody's profile and their latest posts. A load that fails leaves what is there. Whoever else has the @handle by now isn't shown in
 * their place.
 */
export function useVoice(handle: string, { seed, writtenAt }: KnownVoice) {
  const id = seed?.id;
  const app = useAppState();
  const here = usePlace();
  const latest = useRef(0);
  const [loaded, setLoaded] = useState<Loaded>({
    voice: undefined,
    cards: [],
    next: undefined,
    loading: true,
    error: undefined,
  });
  const read = useCallback(
    (cursor?: string) => {
      const mine = ++latest.current;
      setLoaded((before) => ({ ...before, loading: true, error: undefined }));
      const take = async () => {
        const found = await app.zidure.profile.voiceByHandle(handle, { cursor, id, writtenAt });
        if (mine !== latest.current || here.gone) return;
        const { cards, error, next, voice } = found;
        setLoaded((before) => ({
          voice: voice ?? before.voice,
          ...(error === undefined
            ? { next, cards: cursor === undefined ? cards : joined(before.cards, cards) }
            : { next: before.next, cards: before.cards }),
          error,
          loading: false,
        }));
      };
      app.aside("profile_read_fail", take());
    },
    [app, handle, here, id, writtenAt],
  );
  const load = useCallback(() => read(), [read]);
  useEffect(load, [load]);
  // What is followed is kept current, and is there before the service has answered.
  const voice = useApp(({ zidure }) => {
    const followed = [...zidure.follows.attuned.values()];
    const meant = { id: loaded.voice?.id ?? id, writtenAt };
    const isIt = (echo: PublicEcho) =>
      echo.kind === "voice" && echo.handle === handle && PublicEcho.isMeant(echo, meant);
    return followed.findLast(isIt) ?? loaded.voice;
  });
  // Whoever opens somebody's profile wants to read them, and not all whom they repost.
  const cards = useApp(({ zidure }) =>
    loaded.cards.filter((card) => {
      const carried = carriedBy(card);
      return !zidure.moderation.hasRemoved(card) && (carried === card || zidure.wants(carried));
    }),
  );
  return {
    load,
    more: () => loaded.next !== undefined && read(loaded.next),
    loaded: { ...loaded, cards, voice },
  };
}

function joined(before: readonly WaveCard[], more: readonly WaveCard[]): readonly WaveCard[] {
  const known = new Set(before.map(({ post }) => post.id));
  return [...before, ...more.filter(({ post }) => !known.has(post.id))];
}
