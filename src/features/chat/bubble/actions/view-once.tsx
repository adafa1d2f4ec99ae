import { useEffect } from "react";
import { attempt } from "#ui/attempt.ts";
import { tr } from "#ui/language/tr.ts";
import { velmuraNotice } from "#ui/over/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSnack } from "#ui/over/snacks.ts";
import { Text } from "#ui/text/text.tsx";
import type { Target } from "../bubble-props.ts";
import styles from "./view-once.module.css";

/** Shows a view-once text. It is erased from the disk first, so that closing the program can't bring it back. */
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
  // Shown even if the user has left the chat meanwhile, since there is no second chance, but never behind the lock.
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
    const allowed = settings.viewOnceRevealSec * 1000;
    const end = Math.min(
      expiresAt > 0 ? expiresAt : Infinity,
      allowed > 0 ? clock.now() + allowed : Infinity,
    );
    if (end === Infinity) return;
    const timer = clock.at(end, () => leave?.());
    return () => timer.stop();
  }, [app, expiresAt, leave]);
  return (
    <Text as="p" verbatim dir="auto" className={styles.revealed}>
      {text}
    </Text>
  );
}
