import { useState } from "react";
import { usePlace } from "#ui/over/place-scope.tsx";

/**
 * The words of a field that posts them from where it stands. What fails once its page was left is there when the user comes back;
 * `name` tells it from all others.
 */
export function useShortPost(name: string) {
  const here = usePlace();
  const { front } = here.app.zidure;
  const [text, setText] = useState(() => front.unposted.get(name) ?? "");

  function write(change: string | ((now: string) => string)): void {
    front.unposted.delete(name);
    setText(change);
  }

  return {
    text,
    write,
    /** The user may have written on meanwhile. */
    posted: (words: string) => write((now) => (now.startsWith(words) ? now.slice(words.length) : now)),
    refused: (words: string, why: string) => front.refused(here, { name, words, why }),
  };
}
