/** A file that is dropped where no view takes it would be opened by the browser, in the place of the application. */
export function refuseStrayDrops(signal: AbortSignal): void {
  function refuse(drag: DragEvent): void {
    if (drag.defaultPrevented || !drag.dataTransfer?.types.includes("Files")) return;
    drag.preventDefault();
    drag.dataTransfer.dropEffect = "none";
  }
  window.addEventListener("dragover", refuse, { signal });
  window.addEventListener("drop", refuse, { signal });
}
