import type { Draft } from "./drafts/draft.ts";

/** Does what a key means in the field. False for one that is left to the browser. */
export function takeKey(draft: Draft, { key, shiftKey }: { key: string; shiftKey: boolean }): boolean {
  const { mentions } = draft;
  const suggesting = mentions.items.length > 0;
  if (shiftKey) return false;
  if (key === "Enter" && mentions.marked === undefined) draft.send();
  else if (!suggesting) return false;
  else if (key === "Enter" || key === "Tab") mentions.applyMention();
  else if (key === "ArrowDown") mentions.step(1);
  else if (key === "ArrowUp") mentions.step(-1);
  else if (key === "Escape") mentions.clearMentions();
  else return false;
  return true;
}
