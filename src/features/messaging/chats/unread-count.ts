import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";

type Counted = Pick<Message, "id" | "mine" | "deleted" | "system">;

/** Whether a message that goes is one of those that the chat's count of unread ones stands for: its newest. */
function isCountedUnread(
  { messages, unread }: { messages: readonly Counted[]; unread: number },
  message: Counted,
): boolean {
  if (unread === 0 || message.mine) return false;
  const received = messages.filter(
    ({ id, mine, deleted, system }) => id === message.id || !(mine || deleted || system),
  );
  const place = received.findIndex(({ id }) => id === message.id);
  // One that isn't loaded is older than all that are.
  return place < 0 ? received.length < unread : received.length - place <= unread;
}

/** Takes the message out of what the user is told of the chat. Call it before the message goes. */
export async function retractUnread(
  app: AppState,
  conversation: Conversation,
  message: Message,
): Promise<void> {
  app.notices.retractMsgNotif(conversation, message);
  if (!isCountedUnread(conversation, message)) return;
  conversation.unread--;
  app.log("msg", "unread_retracted", { left: conversation.unread });
  app.changed(conversation);
  await app.messageStore.setUnread(conversation.contact.id, conversation.unread);
}
