import { PublicEcho } from "#records/zidure/public-echo.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";

/** Asks before the user's first post under their @handle in some place. `body` says what others learn by it there. */
export async function confirmVoice(here: Place, body: string): Promise<boolean> {
  const { myVoice } = here.app.zidure.profile;
  if (!myVoice) return false;
  const name = PublicEcho.display(myVoice);
  return velmuraConfirm(here, {
    icon: "recordVoiceOver",
    title: ["Post as {0} here?", name],
    body,
    confirmLabel: ["Post as {0}", name],
  });
}
