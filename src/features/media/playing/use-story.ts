import { useEffect, useEffectEvent } from "react";
import type { Source } from "./sources.ts";
import { usePlayer } from "./use-player.ts";

export interface StoryProps {
  source: Source;
  /** Called once, at its end. */
  onDone: () => void;
  /** In seconds. */
  onTick: (position: number, total: number) => void;
}

/** Plays a Flash as soon as it is shown, and tells how far it is. */
export function useStory({ source, onDone, onTick }: StoryProps): ReturnType<typeof usePlayer> {
  const [player, state] = usePlayer({ kind: "video", source, onEnded: onDone });
  const { duration, position } = state;
  const tick = useEffectEvent(onTick);
  useEffect(() => void player.play(), [player]);
  useEffect(() => {
    if (duration > 0) tick(position, duration);
  }, [duration, position]);
  return [player, state];
}
