import { useEffect } from "react";
import type { Unposted } from "#records/zidure/unposted.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { charactersIn } from "#ui/text/character-count.ts";
import { useDraft } from "../composer/use-draft.ts";

/**
 * The words of a field that posts them from where it stands, and whose they are. They wait there for the user, whatever closes the
 * page; `name` tells the field from all others.
 */
export function useShortPost(name: string, most: number) {
  const here = usePlace();
  const { unposted } = here.app.zidure.front;
  const written = useDraft(unposted, () => unposted.of(name));
  useEffect(() => {
    unposted.opened(name);
    return () => unposted.left(name);
  }, [name, unposted]);
  return {
    written,
    /** For the `TextField` in which they are written. */
    field: {
      value: written.words,
      onChange: (words: string) => unposted.write(name, { words }),
      maxLength: most,
      lengthOf: charactersIn,
    },
    change: (change: Partial<Omit<Unposted, "words">>) => unposted.write(name, change),
    posted(sent: Unposted): void {
      unposted.posted(name, sent);
      if (here.gone) unposted.left(name);
    },
    /** That is told also when the user has left the page, and takes them for posted. */
    refused(sent: Unposted, why: string): void {
      unposted.refused(name, sent);
      showVelmuraSnack(here, why, { kind: "error" });
    },
  };
}
