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
