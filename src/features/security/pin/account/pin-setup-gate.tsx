import { useState } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { confirmOwner } from "../../owner/confirm-owner.tsx";
import { PinEntry } from "../asking/pin-entry.tsx";
import { PinPage } from "../asking/pin-page.tsx";
import { PinSetup } from "./pin-setup.ts";

/** Lies over the home until this device has the PIN of its account. */
export function PinSetupGate() {
  const here = usePlace();
  const { app } = here;
  const [setup] = useState(() => new PinSetup(app, () => confirmOwner(here)));
  const { busy, error, mayDefer, round, task, text, title } = useApp(() => {
    const { busy, error, mayDefer, round, task, text, title } = setup;
    return { busy, error, mayDefer, round, task, text, title };
  });
  return (
    <PinPage title={title} text={text}>
      <PinEntry
        key={round}
        onComplete={(pin) => setup.typed(pin)}
        enabled={!busy}
        error={error}
        hint={busy ? "Saving…" : undefined}
      />
      {task === "confirm" && (
        <TextButton
          label="Forgot PIN? Choose a new one here"
          onPressed={busy ? undefined : () => setup.forget()}
        />
      )}
      {mayDefer && <TextButton label="Not now" onPressed={() => app.accountPin.deferPinSetup()} />}
    </PinPage>
  );
}
