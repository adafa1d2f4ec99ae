import type { AppState } from "#core/hall.ts";
import type { ReplyRef } from "#features/media/sending/sending.ts";
import type { Conversation } from "#records/conversation.ts";
import { type MediaKind, type Message, newMessage } from "#records/message.ts";

interface CardOptions {
  reply?: ReplyRef | undefined;
  /** It disappears with the other messages of its chat. */
  followsTimer?: boolean;
}

/**
 * Puts a card into its chat and into the outbox. Gives nothing where the user can't write; fails, and leaves nothing
 * behind, when it can't be kept.
 */
export async function sendCard(
  { blocks, clock, outgoing }: AppState,
  conversation: Conversation,
  mediaKind: MediaKind,
  text: string,
  { followsTimer = false, reply }: CardOptions = {},
): Promise<Message | undefined> {
  const { contact, group } = conversation;
  if (blocks.isBlocked(contact.accountId) || outgoing.refusesIn(conversation)) return undefined;
  const message = newMessage(outgoing.newLocalId("m"), true, text, clock.now(), {
    mediaKind,
    wireId: outgoing.newWireId(),
    status: group || contact.accountId ? "sending" : "sent",
    replyToText: reply?.text,
    replyToWire: reply?.wire,
  });
  await outgoing.queue(conversation, message, { timer: followsTimer ? undefined : "none" });
  return message;
}
