import { useEffect, useEffectEvent, useState } from "react";
import { useInReach } from "#ui/reach.tsx";
import { dropFurtherTaps, usePressed } from "./page-gestures.tsx";

/**
 * Which of an author's Flashes is shown, beginning with `first` or else with the first. It closes after the last, or once none
 * is left. `run` changes whenever the time of the shown one begins anew. While it `stands`, only the user turns the page: what they
 * press or write is for the one before them.
 */
export function useTurns<Item extends { readonly id: string }>(
  live: readonly Item[],
  close: () => void,
  first?: string,
) {
  const [isAnswered, setAnswered] = useState(false);
  const stands = usePressed() || isAnswered;
  const [kept, keep] = useState(live);
  const items = stands ? kept : live;
  if (items !== kept) keep(items);
  // By its id: an earlier one may go, and then the page must not change under the reader.
  const [shown, setShown] = useState({
    id: items.some(({ id }) => id === first) ? first : items[0]?.id,
    at: 0,
    run: 0,
  });
  const found = items.findIndex(({ id }) => id === shown.id);
  const index = found < 0 ? Math.min(shown.at, items.length - 1) : found;
  const item = items[index];

  function end(): void {
    dropFurtherTaps();
    close();
  }

  const leave = useEffectEvent(end);
  // Not from below a question that stands above it.
  const isOver = useInReach() && !item;
  useEffect(() => {
    if (isOver) leave();
  }, [isOver]);
  // The one that was shown has gone: the next takes its place, as a page of its own.
  if (item && (item.id !== shown.id || index !== shown.at))
    setShown({ id: item.id, at: index, run: item.id === shown.id ? shown.run : shown.run + 1 });

  function turn(by: 1 | -1): void {
    const next = items[index + by];
    if (next) setShown({ id: next.id, at: index + by, run: shown.run + 1 });
    else if (by > 0) end();
  }

  async function whileStanding(work: () => Promise<void>): Promise<void> {
    setAnswered(true);
    await work().finally(() => setAnswered(false));
  }

  const restart = () => setShown((last) => ({ ...last, run: last.run + 1 }));
  return { items, item, index, run: shown.run, stands, turn, restart, whileStanding };
}
