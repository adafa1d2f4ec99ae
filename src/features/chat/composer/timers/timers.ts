import { disappearLabel } from "#features/messaging/chats/disappearing.ts";
import type { Conversation } from "#records/conversation.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

export type TimerChoice = readonly [label: string, seconds: number];

export const messageTimers: readonly TimerChoice[] = [
  ["Off", 0],
  ["10 seconds", 10],
  ["20 seconds", 20],
  ["30 seconds", 30],
  ["1 minute", 60],
  ["1 hour", 3600],
  ["1 day", 86_400],
];

export const chatTimers: readonly TimerChoice[] = [...messageTimers, ["1 week", 604_800]];

/** Sets the timer of a whole chat, and tells at once which one is in force now. */
export async function chooseChatTimer(here: Place, chat: Conversation, seconds: number): Promise<void> {
  const { disappearing } = here.app;
  const inForce = () => disappearing.disappearForId(chat.contact.id);
  // An organisation's limit holds on its own side alone until somebody chooses it for both.
  if (seconds === inForce() && seconds === disappearing.chosenFor(chat.contact.id)) return;
  const told = disappearing.setDisappearing(chat, seconds);
  showVelmuraSnack(here, disappearing.refusalFor(chat) ?? timerNotice(inForce()));
  await told;
}

function timerNotice(seconds: number): string {
  return seconds > 0
    ? `Disappearing messages set to ${disappearLabel(seconds)}`
    : "Disappearing messages turned off";
}
