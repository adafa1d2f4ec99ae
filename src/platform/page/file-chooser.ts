import { chosenFile } from "../chosen-file.ts";
import { type ChosenFile, PlatformError, type WantedFiles } from "../platform.ts";

export async function chooseFiles({ kinds = [], several = false }: WantedFiles = {}): Promise<ChosenFile[]> {
  // Without a tap the browser opens nothing and says nothing, and the caller would wait for ever.
  if (navigator.userActivation?.isActive === false)
    throw new PlatformError("not-available", "only a tap opens the file chooser");
  const field = document.createElement("input");
  Object.assign(field, { type: "file", accept: kinds.join(), multiple: several, hidden: true });
  // Some browsers collect a field that isn't in the document while its chooser is still open.
  document.body.append(field);
  await new Promise((closed) => {
    field.addEventListener("change", closed);
    field.addEventListener("cancel", closed);
    // In Safari, a click opens nothing once the host was asked for something after the tap.
    field.showPicker();
  });
  field.remove();
  return Array.from(field.files ?? [], chosenFile);
}
