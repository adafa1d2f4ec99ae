/*
 * Shows a feed one post to a page, and holds which place is in front, which FullPages changes
 * through `onTurn`.
 */
import { useMemo, useState } from "react";
import { useLang } from "#ui/language/lang-scope.tsx";
import { FullPages } from "../elements/pages/full-pages.tsx";
import { type FeedItem, feedKey } from "./feed-item.ts";
import { FeedPost, tonesOf } from "./feed-post.tsx";

interface V4ClipsFullProps {
  items: readonly FeedItem[];
  /** The place of the post to begin with. */
  first: number;
}

/** The posts of a feed, each over the whole page. */
export function V4ClipsFull({ items, first }: V4ClipsFullProps) {
  const lang = useLang();
  // Read only when this first appears: a later `first` doesn't turn the page. Of 5 items, 9
  // becomes 4, and an empty feed gives 0.
  const [at, setAt] = useState(() => Math.min(Math.max(first, 0), Math.max(0, items.length - 1)));
  // Found by the item object itself, so both must come from the same list.
  const tones = useMemo(() => tonesOf(items), [items]);
  return (
    <section
      aria-label={lang.tx("Clips")}
      style={{ height: "100%", background: "var(--page)" }}
      data-testid="v4-clips-full"
    >
      <FullPages
        items={items}
        at={at}
        onTurn={setAt}
        testId="v4-clips-full-pages"
        pageId={(item) => `v4f-${feedKey(item)}`}
      >
        {(item) => <FeedPost item={item} tone={tones.get(item)} full watchSeen tabIndex={0} />}
      </FullPages>
    </section>
  );
}
