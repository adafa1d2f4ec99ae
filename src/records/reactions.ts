import { type ChangeTimes, noteChange } from "./last-change.ts";
import { changeable, type Message, putReaction } from "./message.ts";

export const quickReactions = ["👍", "❤️", "😂", "😮", "😢", "🙏"] as const;

/** What stands below a message or an album that people have reacted to: "👍3 😂" in a group. */
export function reactionLabel(messages: readonly Message[]): string {
  const counts = new Map<string, number>();
  for (const { reaction, reactionsBy } of messages)
    for (const emoji of reactionsBy.size > 0 ? reactionsBy.values() : [reaction])
      if (emoji) counts.set(emoji, (counts.get(emoji) ?? 0) + 1);
  return [...counts].map(([emoji, count]) => (count > 1 ? `${emoji}${count}` : emoji)).join(" ");
}

/** When each reaction to a message came or went. */
export function reactionTimes(changedAt: ChangeTimes): ChangeTimes {
  const ofMembers = changeable.reactionBy("");
  return new Map(
    [...changedAt].filter(([name]) => name === changeable.reaction || name.startsWith(ofMembers)),
  );
}

/** Takes over what came or went later in another copy of a message. Gives whether there was anything. */
export function followReactions(message: Message, copy: Message): boolean {
  const { changedAt, reactionsBy } = message;
  let follows = false;
  for (const [name, at] of reactionTimes(copy.changedAt)) {
    const member = name === changeable.reaction ? undefined : name.slice(changeable.reactionBy("").length);
    const of = (one: Message) => (member === undefined ? one.reaction : one.reactionsBy.get(member));
    const reaction = of(copy);
    const before = of(message);
    if (at === changedAt.get(name) && reaction === before) continue;
    if (!noteChange(changedAt, name, { at, value: reaction ?? "" }, before ?? "")) continue;
    if (member === undefined) message.reaction = reaction;
    else putReaction(reactionsBy, member, reaction);
    follows = true;
  }
  return follows;
}
