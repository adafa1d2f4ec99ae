import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";

/** How many of the messages that go are among those that the chat's count of unread ones stands for: its newest. */
function countUnread({ messages, unread }: Conversation, going: readonly Message[]): number {
  if (unread === 0) return 0;
  const ids = new Set(going.map(({ id }) => id));
  const received = messages.filter(
    ({ id, mine, deleted, system }) => !mine && !system && (!deleted || ids.has(id)),
  );
  const loaded = new Set(messages.map(({ id }) => id));
  // Messages that aren't loaded are older than all that are.
  const older = going.filter(({ id, mine, seenAt }) => !mine && !seenAt && !loaded.has(id)).length;
  return (
    received.slice(-unread).filter(({ id }) => ids.has(id)).length +
    Math.min(older, Math.max(0, unread - received.length))
  );
}

/** Call it before the messages go. */
export async function lowerUnread(
  app: AppState,
  conversation: Conversation,
  going: readonly Message[],
): Promise<void> {
  const count = countUnread(conversation, going);
  if (count === 0) return;
  conversation.unread -= count;
  app.log("msg", "unread_retracted", { left: conversation.unread });
  app.changed(conversation);
  await app.messageStore.setUnread(conversation.contact.id, conversation.unread);
}
