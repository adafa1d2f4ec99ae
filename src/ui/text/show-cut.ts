/**
 * Shows what is left of a text that was too long. By itself, the browser would put the cursor at its end: it stays where the user
 * writes.
 */
export function showCut(field: HTMLInputElement | HTMLTextAreaElement, text: string): void {
  // What was dropped there is selected.
  const { selectionEnd, value } = field;
  if (value === text) return;
  const cursor = (selectionEnd ?? value.length) - (value.length - text.length);
  field.value = text;
  field.setSelectionRange(cursor, cursor);
}

/** The same where whoever keeps the text has taken signs out of what was typed, and so shows another one by now. */
export function keepCursor(
  field: HTMLInputElement | HTMLTextAreaElement,
  typed: string,
  cursor = typed.length,
): void {
  const { value } = field;
  if (value === typed) return;
  const after = typed.slice(cursor);
  const at = value.endsWith(after) ? value.length - after.length : cursor;
  field.setSelectionRange(at, at);
}
