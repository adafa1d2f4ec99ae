/*
 * Draws the gate at which the user chooses or confirms the account's PIN. The decisions lie in a
 * PinSetup: the pad passes it each complete PIN, it calls app.changed(), and the page reads its
 * fields anew.
 */
import { useState } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { confirmOwner } from "../../owner/confirm-owner.tsx";
import { SomebodyElse } from "../../sign-in/somebody-else.tsx";
import { PinEntry } from "../asking/pin-entry.tsx";
import { PinPage } from "../asking/pin-page.tsx";
import { PinSetup } from "./pin-setup.ts";

/** Lies over the home until this device has the PIN of its account. */
export function PinSetupGate() {
  const here = usePlace();
  const { app } = here;
  // Made once per mount, since it holds the PIN typed first between two entries. Its owner check
  // runs before a PIN is chosen, not when one is confirmed or replaced.
  const [setup] = useState(() => new PinSetup(app, () => confirmOwner(here)));
  // The setup object itself stays the same, so its fields are copied out for a change to show. A
  // new round also gives the pad a new key, which empties it.
  const { busy, error, mayDefer, round, task, text, title } = useApp(() => {
    const { busy, error, mayDefer, round, task, text, title } = setup;
    return { busy, error, mayDefer, round, task, text, title };
  });
  const handle = useApp(({ handles }) => handles.myHandle);
  return (
    <PinPage title={title} text={text}>
      {handle && (
        <Text as="h2" verbatim maxLines={1}>
          {`:${handle}`}
        </Text>
      )}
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
      <SomebodyElse />
    </PinPage>
  );
}
