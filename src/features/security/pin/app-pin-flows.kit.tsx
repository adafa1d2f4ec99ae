/*
 * Puts the two PIN flows behind buttons, so that each can be run on its own in the kit.
 */
import { Openers } from "#ui/kit/openers.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { runChangePinFlow, runSetPinFlow } from "./app-pin-flows.tsx";

export function OwnPin() {
  const here = usePlace();
  return (
    <Openers
      of={{
        "Choose a PIN": () => runSetPinFlow(here),
        "Change the PIN": () => runChangePinFlow(here),
      }}
    />
  );
}
