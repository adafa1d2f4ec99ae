import type { AppState } from "#core/hall.ts";
import { preview, previewIsLabel } from "#features/messaging/kinds/message-kinds.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";

/** Stands for a text that may hurt, until the user has viewed it. */
export const coveredText = "May contain abusive content";

/** What a message says, outside its bubble: nothing that is covered there. */
export function shownWords(
  { program, safety }: AppState,
  { contact }: Conversation,
  message: Message,
): string {
  const { lang } = program;
  if (safety.texts.shouldBlurAbusive(contact.accountId, message)) return lang.tx(coveredText);
  return previewIsLabel(message) ? lang.tx(preview(message)) : preview(message);
}
