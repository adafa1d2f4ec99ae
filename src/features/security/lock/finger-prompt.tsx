/*
 * Turns a waiting fingerprint prompt into a dialog and carries the user's refusal back to it. The
 * component draws nothing in its own place.
 */
import { useEffect } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { velmuraDialog } from "#ui/over/dialogs/dialogs.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { bioMismatch } from "./biometric-auth.ts";

/** Says why a finger is wanted, for as long as the reader waits for one. */
export function FingerPrompt() {
  const here = usePlace();
  const { biometrics } = useAppState();
  useEffect(() => {
    const { prompt } = biometrics;
    if (!prompt) return;
    const actions = [{ label: "Cancel", answer: undefined }];
    const dialog = { icon: "fingerprint", title: prompt.reason, body: <Hint />, actions } as const;
    // Runs however the dialog closes. A prompt that is already over has been aborted before, so
    // cancelling it again changes nothing.
    void velmuraDialog(here, dialog).then(() => prompt.cancel());
  }, [biometrics, here]);
  return null;
}

function Hint() {
  // Read live, because a miss replaces the prompt object while the dialog stays open.
  const missed = useApp(({ biometrics }) => biometrics.prompt?.missed ?? false);
  return (
    <div role="status">
      {missed && <Text as="p">{bioMismatch}</Text>}
      <Text as="p">Touch the reader</Text>
    </div>
  );
}
