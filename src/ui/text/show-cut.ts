import { beginText } from "./write-text.tsx";

/**
 * Shows what a field keeps of what was typed. By itself, the browser would put the cursor at its end: it stays where the user
 * writes.
 */
export function showCut(field: HTMLInputElement | HTMLTextAreaElement, text: string): void {
  // What was dropped there is selected.
  const { selectionEnd, value } = field;
  if (value === text) return;
  const cursor = selectionEnd ?? value.length;
  const after = value.slice(cursor);
  const at = text.endsWith(after) ? text.length - after.length : cursor;
  if (field instanceof HTMLTextAreaElement) beginText(field, text);
  else field.value = text;
  field.setSelectionRange(at, at);
}
