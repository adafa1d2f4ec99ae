/*
 * Lets the user pick the timer of a whole chat in a sheet, with the timer in force marked, and
 * hands the pick to chooseChatTimer.
 */
import type { Conversation } from "#records/conversation.ts";
import { attempt } from "#ui/attempt.ts";
import type { Place } from "#ui/over/place.ts";
import { pickTimer } from "./timer-sheet.tsx";
import { chatTimers, chooseChatTimer } from "./timers.ts";

/** Asks how long the new messages of a chat are to stay. */
export async function showDisappearingSheet(here: Place, conversation: Conversation): Promise<void> {
  const seconds = await pickTimer(here, {
    title: "Disappearing messages",
    note: "New messages in this chat are deleted by both apps after the timer. Existing messages stay.",
    choices: chatTimers,
    current: here.app.disappearing.disappearForId(conversation.contact.id),
  });
  // Zero is a real choice, Off, so the test is for undefined and not for a falsy value.
  if (seconds !== undefined) void attempt(here, () => chooseChatTimer(here, conversation, seconds));
}
