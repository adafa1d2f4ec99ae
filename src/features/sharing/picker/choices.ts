import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";

export type ForwardTab = "handles" | "groups" | "circles";

/** A row of the picker: a chat, or a circle. */
export interface Choice {
  readonly id: string;
  readonly name: string;
  readonly handle: string;
  /** A stranger whom the user hasn't let in yet. */
  readonly waits: boolean;
  /** The ids of the chats that it ticks. */
  readonly chats: readonly string[];
}

/** A circle stands for its people only, never for a group in it. */
export function choicesAmong(
  { circles, contacts, requests }: AppState,
  targets: readonly Conversation[],
): Record<ForwardTab, Choice[]> {
  const people = targets.filter(({ group }) => !group);
  const choiceOf = (chat: Conversation): Choice => ({
    id: chat.contact.id,
    name: contacts.contactDisplay(chat.contact),
    // That of a group is only its id.
    handle: chat.group ? "" : chat.contact.handle,
    waits: requests.waits(chat),
    chats: [chat.contact.id],
  });
  return {
    handles: people.map(choiceOf),
    groups: targets.filter(({ group }) => group).map(choiceOf),
    circles: circles.circlesSorted.map(({ id, name }) => ({
      id,
      name,
      handle: "",
      waits: false,
      chats: circles.circleMembers(id, people).map(({ contact }) => contact.id),
    })),
  };
}
