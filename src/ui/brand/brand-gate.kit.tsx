/*
 * Opens a BrandGate as a page from a button, to be tried by hand. The text button below the gate's
 * own closes that page again through the close that it is given.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { TextButton, VelmuraButton } from "../elements/buttons/buttons.tsx";
import { usePlace } from "../over/place-scope.tsx";
import { BrandGate } from "./brand-gate.tsx";

export function Gates() {
  const { app } = usePlace();
  return <VelmuraButton label="Close the way" onPressed={() => app.pages.open(Gate, {}, { holds: true })} />;
}

function Gate({ close }: PageProps) {
  // Nothing sets it back, so after the first press the bar stays at 0.4 until the page is closed.
  // Before that, progress is undefined and the gate draws neither bar nor label.
  const [busy, setBusy] = useState(false);
  return (
    <BrandGate
      mascot="party"
      title="Update required"
      message="This version of Velmura can't talk to the others any more. The new one is a small download away."
      progress={busy ? 0.4 : undefined}
      progressLabel="40 %"
      actionLabel="Update now"
      busy={busy}
      onAction={() => setBusy(true)}
      footnote="Your messages and identity stay safe on this device."
      extra={<TextButton label="Open the way again" onPressed={close} />}
    />
  );
}
