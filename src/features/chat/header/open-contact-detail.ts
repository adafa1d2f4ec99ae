import type { Conversation } from "#records/conversation.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { type MenuAction, onMenu } from "../menu/on-menu.ts";
import type { Visit } from "../visit.ts";

const ContactDetailScreen = lazyView(
  () => import("#features/people/contact-page/contact-detail-screen.tsx"),
  "ContactDetailScreen",
);

/** Opens the page of whom the chat is with, and does what the user chooses there. */
export async function openContactDetail(here: Place, visit: Visit): Promise<void> {
  const { app, conversation } = visit;
  // The second half of a double click may come before the page is drawn.
  if (app.pages.stack.at(-1)?.View === ContactDetailScreen) return;
  const page = app.pages.open<{ conversation: Conversation }, MenuAction>(ContactDetailScreen, {
    conversation,
  });
  const chosen = await page.answer;
  // Meanwhile the chat may have been deleted, or another one may have taken its pane.
  if (chosen && !visit.isOver) await onMenu(here, visit, chosen);
}
