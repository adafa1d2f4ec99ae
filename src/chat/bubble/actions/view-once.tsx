import { useEffect } from "react";
import { tr } from "../../../language/tr.ts";
import { attempt } from "../../../ui/attempt.ts";
import { velmuraNotice } from "../../../ui/over/dialogs.tsx";
import type { Place } from "../../../ui/over/place.ts";
import { usePlace } from "../../../ui/over/place-scope.tsx";
import { showVelmuraSnack } from "../../../ui/over/snacks.ts";
import { Text } from "../../../ui/text/text.tsx";
import type { Target } from "../bubble-props.ts";

/** Shows a text for the one time. It is gone from the disk before, so that no end of the program brings it back. */
export async function revealAndBurn(here: Place, { conversation, message }: Target): Promise<void> {
  const { messages, storeBoot } = here.app;
  const { expiresAt, mediaKind, text, viewed, viewOnce } = message;
  if (!viewOnce || viewed) return;
  if (mediaKind !== "none")
    return showVelmuraSnack(
      here,
      "This version of Velmura can only show view-once texts. This one stays unopened.",
    );
  const burnt = await attempt(here, () => messages.burnViewOnce(conversation, message));
  // Also to one who has left the chat meanwhile, since there is no second time; but not behind the lock.
  if (!burnt || !storeBoot.isOpen) return;
  await velmuraNotice(here, {
    icon: "localFireDepartment",
    title: tr("view_once"),
    body: <Revealed text={text} expiresAt={expiresAt} />,
    doneLabel: tr("view_once_done"),
  });
}

/** Closes its dialog when the message would have disappeared, or the time that the user allows is up. */
function Revealed({ text, expiresAt }: { text: string; expiresAt: number }) {
  const { app, leave } = usePlace();
  useEffect(() => {
    const { clock, settings } = app;
    const limits = [
      ...(expiresAt > 0 ? [Math.max(0, expiresAt - clock.now())] : []),
      ...(settings.viewOnceRevealSec > 0 ? [settings.viewOnceRevealSec * 1000] : []),
    ];
    if (limits.length === 0) return;
    const timer = clock.after(Math.min(...limits), () => leave?.());
    return () => timer.stop();
  }, [app, expiresAt, leave]);
  return (
    <Text as="p" verbatim dir="auto">
      {text}
    </Text>
  );
}
