import type { Message } from "./message.ts";

export const quickReactions = ["👍", "❤️", "😂", "😮", "😢", "🙏"] as const;

/** What stands below a message that people have reacted to: "👍3 😂" in a group. */
export function reactionLabel({ reaction = "", reactionsBy }: Message): string {
  if (reactionsBy.size === 0) return reaction;
  const counts = new Map<string, number>();
  for (const emoji of reactionsBy.values()) counts.set(emoji, (counts.get(emoji) ?? 0) + 1);
  return [...counts].map(([emoji, count]) => (count > 1 ? `${emoji}${count}` : emoji)).join(" ");
}
