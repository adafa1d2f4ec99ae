/*
 * Opens the safety number of a conversation as a page in the caller's layer; the screen's code is
 * imported lazily.
 */
import type { Conversation } from "#records/conversation.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";

const SafetyNumberScreen = lazyView(() => import("./safety-number-screen.tsx"), "SafetyNumberScreen");

export function openSafetyNumber({ app, layer }: Place, conversation: Conversation): void {
  app.pages.open(SafetyNumberScreen, { conversation }, { layer });
}
