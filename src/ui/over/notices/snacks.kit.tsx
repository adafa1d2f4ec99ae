/*
 * Offers three buttons, each of which raises one kind of notice in the place where this view
 * stands. The action of the third raises a further notice when it is taken.
 */
import { Openers } from "../../kit/openers.tsx";
import { usePlace } from "../place-scope.tsx";
import { showVelmuraSnack } from "./snacks.ts";

export function Snacks() {
  const here = usePlace();
  const undo = { label: "Undo", run: () => showVelmuraSnack(here, "It is back") };
  return (
    <Openers
      of={{
        "Say that it is saved": () => showVelmuraSnack(here, "Saved", { kind: "success" }),
        "Say that it isn't": () => showVelmuraSnack(here, "It couldn't be saved", { kind: "error" }),
        "Offer to undo it": () => showVelmuraSnack(here, "Deleted for you", { action: undo }),
      }}
    />
  );
}
