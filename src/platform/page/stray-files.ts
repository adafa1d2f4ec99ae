/**
 * What the browser does with files that no view takes: it opens a dropped one in the place of the application, and writes the path
 * of a pasted one into the field.
 */
export function refuseStrayFiles(signal: AbortSignal): void {
  function refuse(drag: DragEvent): void {
    if (drag.defaultPrevented || !drag.dataTransfer?.types.includes("Files")) return;
    drag.preventDefault();
    drag.dataTransfer.dropEffect = "none";
  }
  function refusePath(paste: ClipboardEvent): void {
    const types = paste.clipboardData?.types ?? [];
    // A picture of a copied text is a file too. Outside fields, a view may still take the files.
    const isFile = types.includes("Files") && !types.includes("text/plain");
    if (isFile && paste.target instanceof Element && paste.target.matches(":read-write"))
      paste.preventDefault();
  }
  window.addEventListener("dragover", refuse, { signal });
  window.addEventListener("drop", refuse, { signal });
  window.addEventListener("paste", refusePath, { signal });
}
