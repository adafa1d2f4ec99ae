import { useEffect, useEffectEvent, useRef, useState } from "react";
import { type Conversation, isGone } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { useInSight } from "#ui/reach.tsx";

/** Closes what shows a message, when that is unsent, deleted with its chat, or expires. */
export function useCloseWhenGone(conversation: Conversation, message: Message, close: () => void): void {
  const { clock } = useAppState();
  const { expiresAt, gone } = useApp(({ connection, conversations }) => ({
    expiresAt: message.expiresAt > 0 ? connection.fromShared(message.expiresAt) : 0,
    gone: isGone(conversation, message) || !conversations.has(conversation),
  }));
  const end = useEffectEvent(close);
  useEffect(() => {
    if (gone) return end();
    const timer = expiresAt > 0 ? clock.at(expiresAt, () => end()) : undefined;
    return () => timer?.stop();
  }, [clock, expiresAt, gone]);
}

/** In milliseconds. */
export const firstLook = 1200;

/** Whether a click may close a view-once message. At first it may be a slow second one on what has opened that. */
export function useMayClose(): boolean {
  const { clock } = useAppState();
  const [may, setMay] = useState(false);
  useEffect(() => {
    const timer = clock.after(firstLook, () => setMay(true));
    return () => timer.stop();
  }, [clock]);
  return may;
}

/**
 * Says when a view-once message has been open for as long as the user allows. Never, if they have set no time, nor while a call
 * covers it: there is no second chance to see it.
 */
export function useRevealTime({ viewOnce }: Message, onOver: () => void): void {
  const { clock, settings } = useAppState();
  const over = useEffectEvent(onOver);
  const inSight = useInSight();
  const seen = useRef(0);
  useEffect(() => {
    const allowed = settings.viewOnceRevealSec * 1000;
    if (!viewOnce || !inSight || allowed === 0) return;
    const since = clock.steady();
    const timer = clock.after(allowed - seen.current, () => over());
    return () => {
      timer.stop();
      seen.current += clock.steady() - since;
    };
  }, [clock, inSight, settings, viewOnce]);
}
