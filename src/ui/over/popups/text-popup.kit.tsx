/*
 * Offers three examples of the text popup in the kit: one with export and editing, one that can be
 * edited but not exported, and one whose blank text brings up the notice for an empty popup.
 */
import { Openers } from "../../kit/openers.tsx";
import { usePlace } from "../place-scope.tsx";
import { showTextPopup } from "./text-popup.tsx";

export function TextPopups() {
  const here = usePlace();
  const text = { title: "Summary", subtitle: "Ada and Bob", shareSubject: "Summary · Ada" };
  const story = "Say things to each other, and to nobody else.\n\n".repeat(12);
  const save = async (edited: string) => {
    // Throws instead of returning a text, so the popup keeps the draft open.
    if (edited === "") throw new Error("there is nothing to keep");
    return undefined;
  };
  return (
    <Openers
      of={{
        "A text": () => showTextPopup(here, { ...text, icon: "edit", body: story, onSaveText: save }),
        "A text that stays here": () =>
          showTextPopup(here, { ...text, icon: "lock", body: story, allowExport: false, onSaveText: save }),
        "No text": () => showTextPopup(here, { ...text, icon: "lock", body: " ", allowExport: false }),
      }}
    />
  );
}
