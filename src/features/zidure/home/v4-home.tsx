/*
 * Loads a page of the public feed for one form into the component's own state and draws a card for
 * each post. The first load and the Refresh button share `reload`, which replaces the whole list.
 */
import { useCallback, useEffect, useState } from "react";
import type { V4Form } from "#records/zidure/form-limits.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { V4PublicPost } from "../cards/public-post.tsx";
import { V4Empty } from "../elements/v4-empty.tsx";

/** What is new in public: of those whom the user follows, and of everybody. */
export function V4Home({ form }: { form: V4Form }) {
  const { zidure } = useAppState();
  const [cards, setCards] = useState<readonly WaveCard[]>([]);
  // Keeps its identity until `form` or `zidure` changes; a new function at each drawing would make
  // the effect below load without end.
  const reload = useCallback(async () => {
    const { cards } = await zidure.feeds.wavesFeed(form);
    setCards(cards);
  }, [form, zidure]);
  useEffect(() => void reload(), [reload]);
  if (cards.length === 0)
    return (
      <V4Empty
        icon="checkCircleOutline"
        title="You're all caught up"
        text="New posts from the @handles you follow, what is trending and your communities show here, once each."
        action={{ label: "Refresh", run: reload }}
      />
    );
  return cards.map((card) => <V4PublicPost key={`${card.echo.id}/${card.post.id}`} card={card} />);
}
