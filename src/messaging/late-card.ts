import type { AppState } from "../app/app-state.ts";
import type { Conversation } from "../records/conversation.ts";
import type { LinkPreview } from "../records/link-preview.ts";
import type { Message } from "../records/message.ts";

/** A card that wasn't ready when its message was sent. Gives whether the message takes it. */
export async function attachLateCard(
  app: AppState,
  { contact }: Conversation,
  message: Message,
  card: LinkPreview,
): Promise<boolean> {
  const { deleted, id, linkPreview, text, viewOnce } = message;
  if (linkPreview || viewOnce || deleted || app.program.links.firstUrl(text) !== card.url) return false;
  message.linkPreview = card;
  await app.messageStore.setPreview(contact.id, id, card);
  app.changed(message);
  return true;
}
