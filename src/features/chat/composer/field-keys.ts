import type { Draft } from "./drafts/draft.ts";

interface FieldKey {
  key: string;
  shiftKey: boolean;
  repeat?: boolean;
}

/** Does what a key means in the field. False for one that is left to the browser. */
export function takeKey(draft: Draft, { key, repeat, shiftKey }: FieldKey): boolean {
  const { mentions } = draft;
  const suggesting = mentions.items.length > 0;
  if (shiftKey) return false;
  // Held down a little too long, the key that takes a name would also send the text.
  if (key === "Enter" && repeat) return true;
  if (key === "Enter" && mentions.marked === undefined) draft.send();
  else if (!suggesting) return false;
  else if (key === "Enter" || key === "Tab") mentions.applyMention();
  else if (key === "ArrowDown") mentions.step(1);
  else if (key === "ArrowUp") mentions.step(-1);
  else if (key === "Escape") mentions.clearMentions();
  else return false;
  return true;
}
