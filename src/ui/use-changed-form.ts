import { useEffect } from "react";
import { velmuraConfirm } from "./over/dialogs/dialogs.tsx";
import { usePlace } from "./over/place-scope.tsx";
import { useAskBeforeClosing } from "./use-ask-before-closing.tsx";

/**
 * For a form whose words are kept nowhere else. While they differ from what it began with, the user is asked before they leave it
 * or close the window, and no notice leads away from it.
 */
export function useChangedForm(isChanged: boolean): void {
  const here = usePlace();
  useAskBeforeClosing(isChanged);
  useEffect(() => {
    const { app, area, layer, leave } = here;
    const mayGo = () =>
      velmuraConfirm(here, {
        icon: "edit",
        title: "Discard what you have begun?",
        body: "It isn't saved yet.",
        confirmLabel: "Discard",
        cancelLabel: "Keep editing",
        danger: true,
      });
    return isChanged ? app.pages.keep({ area, layer, leave, mayGo }) : undefined;
  }, [here, isChanged]);
}
