import type { AppState } from "#core/hall.ts";
import { type Conversation, isGone } from "#records/conversation.ts";
import type { Json, Message } from "#records/message.ts";
import type { NamedChange } from "#storage/history/messages/message-changes.ts";

/** The card as it stands now, loaded or not. Nothing once it is deleted. */
export async function currentCard(
  { conversations, messageStore }: AppState,
  conversation: Conversation,
  card: Message,
): Promise<Message | undefined> {
  const current =
    conversations.asItStands(conversation, card) ??
    (await messageStore.messageRef(conversation.contact.id, `local:${card.id}`));
  return current && !isGone(conversation, current) ? current : undefined;
}

/**
 * Gives a card a new text, in one write with the control that tells the others. Changes nothing when that fails. To vote or to say that one has
 * paid lets a stranger in, as a reply does.
 */
export async function changeCard(
  app: AppState,
  conversation: Conversation,
  card: Message,
  text: string,
  { siblings, ...ctl }: Json & { op: string; siblings?: boolean },
  change?: NamedChange,
): Promise<void> {
  app.requests.acceptRequest(conversation);
  await app.controls.queue(
    conversation,
    { ...ctl, target: card.wireId },
    {
      siblings,
      keep: (items) =>
        app.messageStore.rewriteAndQueue(items, conversation.contact.id, card.id, text, change),
    },
  );
  const shown = app.conversations.asItStands(conversation, card) ?? card;
  shown.text = text;
  if (change) shown.changedAt.set(change.name, change.at);
  app.changed(shown);
}
