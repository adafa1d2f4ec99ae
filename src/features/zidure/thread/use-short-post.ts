import { useState } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";

/**
 * The words of a field that posts them from where it stands. What fails once its page was left waits there for the user, who may be
 * back already; `name` tells it from all others.
 */
export function useShortPost(name: string) {
  const here = usePlace();
  const { front } = here.app.zidure;
  const waiting = useApp(({ zidure }) => zidure.front.unposted.get(name)) ?? "";
  const [typed, setTyped] = useState<string>();

  /** What waited is in the field now. What comes later doesn't take the place of what the user writes. */
  function taken(): void {
    if (typed === undefined && front.unposted.delete(name)) here.app.changed();
  }

  return {
    text: typed ?? waiting,
    write(text: string): void {
      taken();
      setTyped(text);
    },
    /** The user may have written on meanwhile. */
    posted(words: string): void {
      taken();
      setTyped((now = words) => (now.startsWith(words) ? now.slice(words.length) : now));
    },
    refused: (words: string, why: string) => front.refused(here, { name, words, why }),
  };
}
