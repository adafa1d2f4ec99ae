import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";

export type ForwardTab = "handles" | "groups" | "circles";

/** A row of the picker: a chat, or a circle. */
export interface Choice {
  readonly id: string;
  readonly name: string;
  readonly handle: string;
  /** The ids of the chats that it ticks. */
  readonly chats: readonly string[];
}

/** A circle stands for its people only, never for a group in it. */
export function choicesAmong(
  { circles, contacts }: AppState,
  targets: readonly Conversation[],
): Record<ForwardTab, Choice[]> {
  const people = targets.filter(({ group }) => !group);
  const choiceOf = ({ contact, group }: Conversation): Choice => ({
    id: contact.id,
    name: contacts.contactDisplay(contact),
    // That of a group is only its id.
    handle: group ? "" : contact.handle,
    chats: [contact.id],
  });
  return {
    handles: people.map(choiceOf),
    groups: targets.filter(({ group }) => group).map(choiceOf),
    circles: circles.circlesSorted.map(({ id, name }) => ({
      id,
      name,
      handle: "",
      chats: circles.circleMembers(id, people).map(({ contact }) => contact.id),
    })),
  };
}

export function matching(choices: readonly Choice[], query: string): Choice[] {
  const needle = query.trim().toLowerCase();
  return choices.filter(({ handle, name }) =>
    [name, handle].some((text) => text.toLowerCase().includes(needle)),
  );
}
