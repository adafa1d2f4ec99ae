import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { areaOf, publicTabs } from "../../front/zidure-front.ts";
import { noAnswer } from "../../service/refusal-texts.ts";

const staysOn = (word: string) =>
  `Zidure starts again from its setup on this ${word}. Your Velmura account and chats are not touched, and your communities and wallet stay.`;

/** Takes the user's profile off the public side, which then begins anew. */
export async function deleteEchoesAccount(here: Place): Promise<void> {
  const { pages, program, zidure } = here.app;
  const { access, profile } = zidure;
  // On a new device, only the service knows what would be lost.
  const myVoice = await profile.loadMyVoice();
  if (here.gone) return;
  if (!myVoice && !profile.myVoiceLoaded)
    return showVelmuraSnack(here, access.publicGate ?? noAnswer, { kind: "error" });
  const sure = await velmuraConfirm(here, {
    icon: "deleteForever",
    title: "Delete your Zidure account?",
    body: myVoice
      ? [
          "@{0} is deleted, with its posts, followers and message requests, and the name is free again. Zidure starts again from its setup. Your Velmura account and chats are not touched, and your communities and wallet stay. A new @handle of yours can be recognised as the same person's.",
          myVoice.handle,
        ]
      : staysOn(program.platform.device.word),
    confirmLabel: "Delete",
    danger: true,
  });
  if (!sure) return;
  // Another device may have made one since, and the user has agreed to nothing about that.
  const present = await profile.loadMyVoice({ force: true });
  if (present && present.handle !== myVoice?.handle) return deleteEchoesAccount(here);
  const refusal = await profile.deleteMyEchoesProfile();
  if (refusal !== undefined) return showVelmuraSnack(here, refusal, { kind: "error" });
  for (const tab of Object.values(publicTabs)) pages.closeArea(areaOf(tab));
  // The profile may have been opened above a chat.
  here.leave?.();
  // All that this was opened from is gone by now, and the user is still to hear of it.
  showVelmuraSnack(here, "Your Zidure account is deleted", { kind: "success" });
}
