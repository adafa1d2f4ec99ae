import type { ReactNode } from "react";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";

/** For the question before a chat is deleted, or these messages of it: notebooks lose what they show of them. */
export async function filedNote(
  { app }: Place,
  { contact }: Conversation,
  messages?: readonly Message[],
): Promise<ReactNode> {
  const ids = messages?.map(({ id }) => id);
  const isFiled = await app.messageStore.hasFiled(contact.id, ids);
  return isFiled && <Text as="p">What you filed from this in a Reruv is removed too.</Text>;
}
