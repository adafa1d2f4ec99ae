import type { ReactNode } from "react";
import type { Message } from "#records/message.ts";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";

/** For the question before a chat is deleted, or these messages of it: notebooks lose what they show of them. */
export async function filedNote(
  { app }: Place,
  chat: string,
  messages?: readonly Pick<Message, "id">[],
): Promise<ReactNode> {
  const ids = messages?.map(({ id }) => id);
  const isFiled = await app.messageStore.hasFiled(chat, ids);
  return isFiled && <Text as="p">What you filed from this in a Reruv is removed too.</Text>;
}
