import type { ReactNode } from "react";
import type { AppState } from "#core/hall.ts";
import { isForNotes } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { Text, worded } from "#ui/text/text.tsx";

/** A whole chat, or these messages of it. */
interface Doomed {
  readonly chat: string;
  readonly messages?: readonly Pick<Message, "id">[] | undefined;
}

/** For the question before messages are deleted. */
export async function whatElseGoes({ app }: Place, ...doomed: Doomed[]): Promise<ReactNode> {
  const losses = await lossesWith(app, doomed);
  return losses.map((words) => <Text {...worded(words)} as="p" key={String(words)} />);
}

/**
 * Others never get what hasn't left, and may never get what is still on its way: it goes from the relay after some weeks, and is
 * sent again only while it is here. Notebooks lose what they show of it.
 */
export async function lossesWith(
  { conversations, messageStore }: AppState,
  doomed: readonly Doomed[],
): Promise<Words[]> {
  let unsent = 0;
  let onTheWay = 0;
  let isFiled = false;
  for (const { chat, messages } of doomed) {
    const ids = messages?.map(({ id }) => id);
    const undelivered = await messageStore.countUndelivered(chat, ids);
    unsent += undelivered.unsent;
    // Nobody says of a Varo's posts that they have come.
    const isAnswered = !isForNotes({ id: chat }) && !conversations.byId(chat)?.group?.echo;
    if (isAnswered) onTheWay += undelivered.sent;
    isFiled ||= await messageStore.hasFiled(chat, ids);
  }
  const losses: Words[] = [];
  if (unsent === 1) losses.push("1 of these hasn’t been sent yet, and won’t be.");
  if (unsent > 1) losses.push(["{0} of these haven’t been sent yet, and won’t be.", unsent]);
  if (onTheWay === 1) losses.push("1 of these hasn’t arrived yet, so nobody else has it.");
  if (onTheWay > 1) losses.push(["{0} of these haven’t arrived yet, so nobody else has them.", onTheWay]);
  if (isFiled) losses.push("What you filed from this in a Reruv is removed too.");
  return losses;
}
