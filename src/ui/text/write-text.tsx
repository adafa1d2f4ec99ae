type Field = HTMLInputElement | HTMLTextAreaElement;

/**
 * Shows a text that wasn't typed, such as a mention. It is a step that Ctrl+Z takes back, which it wouldn't be if the field's value
 * were set: the steps before it would then be done anew in another text. An emptied field begins anew.
 */
export function writeText(field: Field, text: string): void {
  if (field.value === text) return;
  if (text && document.activeElement === field) {
    const { from, piece, to } = changeTo(field.value, text);
    field.setSelectionRange(from, to);
    // Browsers keep steps for no other way to write.
    document.execCommand(piece ? "insertText" : "delete", false, piece);
  }
  beginText(field, text);
}

/** Shows a text with which the user begins anew: they can't take back what was before, such as a message that was sent. */
export function beginText(field: Field, text: string): void {
  if (field.value === text) return;
  const { nextSibling, parentNode } = field;
  const hasCursor = document.activeElement === field;
  // The steps are forgotten with the field's place in the page.
  field.remove();
  field.value = text;
  parentNode?.insertBefore(field, nextSibling);
  if (hasCursor) field.focus({ preventScroll: true });
}

/** The least that makes one text of another: the piece that comes in the place of what stands between two positions. */
function changeTo(old: string, text: string): { from: number; to: number; piece: string } {
  const before = [...old];
  const after = [...text];
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  let end = 0;
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  return {
    from: before.slice(0, start).join("").length,
    to: old.length - before.slice(before.length - end).join("").length,
    piece: after.slice(start, after.length - end).join(""),
  };
}
