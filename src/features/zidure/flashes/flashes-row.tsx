/*
 * Shows a strip of pictures above a feed: the user's own first, then one for each author with live
 * Flashes, in the order of the store. A tap opens that author's Flashes, and the strip also leads
 * to the full list. The user's own bubble chooses between viewing and adding.
 */
import { memo } from "react";
import { AuthorBubble, AuthorStrip } from "#features/flashes/strip/author-strip.tsx";
import { useApp, useAppData } from "#ui/app-scope.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import type { FlashAuthor } from "./flash-records.ts";
import { FlashRing, MyFlashRing } from "./flash-ring.tsx";
import styles from "./flashes-row.module.css";

/**
 * Declared outside the component, so the strip gets the same function on each render.
 */
const keyOf = ({ id }: FlashAuthor) => id;

/** Whose Flashes wait for the user, above a feed. */
export const V4FlashesRow = memo(function V4FlashesRow() {
  const here = usePlace();
  const authors = useAppData(({ zidure }) => zidure.flashes.authors);
  const { flashWays } = here.app.zidure;
  const showAll = useAction(() => flashWays.openFlashList(here));
  return (
    <AuthorStrip
      authors={authors}
      keyOf={keyOf}
      first={<MyBubble />}
      onShowAll={showAll.run}
      className={styles.row}
      testId="v4-flashes-row"
      allTestId="v4-flash-all"
    >
      {(author) => <Bubble author={author} />}
    </AuthorStrip>
  );
});

function MyBubble() {
  const here = usePlace();
  const { flashWays, flashes, profile } = here.app.zidure;
  const hasHandle = useApp(() => profile.ownVoice !== undefined);
  const open = useAction(() => {
    const { ownVoice } = profile;
    return ownVoice && flashes.mine.length > 0
      ? flashWays.openFlashes(here, ownVoice.id)
      : flashWays.addFlash(here);
  });
  const lookBack = useAction(() => flashWays.openFlashbacks(here));
  return (
    <AuthorBubble
      name="Your Vazad"
      onTap={open.run}
      onLongPress={hasHandle ? lookBack.run : undefined}
      testId="v4-flash-mine"
    >
      <MyFlashRing adds />
    </AuthorBubble>
  );
}

function Bubble({ author }: { author: FlashAuthor }) {
  const here = usePlace();
  const { handle, id, unseen } = author;
  const { flashWays } = here.app.zidure;
  const open = useAction(() => flashWays.openFlashes(here, id));
  return (
    <AuthorBubble name={verbatim(`@${handle}`)} onTap={open.run} testId={`v4-flash-${id}`}>
      <FlashRing of={author} ring={unseen ? "unseen" : "seen"} />
    </AuthorBubble>
  );
}
