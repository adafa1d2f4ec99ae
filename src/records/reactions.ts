import type { Message } from "./message.ts";

export const quickReactions = ["👍", "❤️", "😂", "😮", "😢", "🙏"] as const;

/** What stands below a message or an album that people have reacted to: "👍3 😂" in a group. */
export function reactionLabel(messages: readonly Message[]): string {
  const counts = new Map<string, number>();
  for (const { reaction, reactionsBy } of messages)
    for (const emoji of reactionsBy.size > 0 ? reactionsBy.values() : [reaction])
      if (emoji) counts.set(emoji, (counts.get(emoji) ?? 0) + 1);
  return [...counts].map(([emoji, count]) => (count > 1 ? `${emoji}${count}` : emoji)).join(" ");
}
