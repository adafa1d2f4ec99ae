import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { VoiceRequest } from "./voice-request.ts";

/** Opens the chat, with `replace` in the place of the page from which the request was accepted. */
export async function acceptEchoRequest(
  here: Place,
  request: VoiceRequest,
  { replace = false } = {},
): Promise<void> {
  const { already, chat, error } = await here.app.zidure.requests.acceptVoiceRequest(request);
  if (here.gone) return;
  if (error) return showVelmuraSnack(here, error, { kind: "error" });
  if (already) showVelmuraSnack(here, "Already connected — here's your chat.");
  if (replace) here.leave?.();
  if (chat) here.app.home.openAbove(chat);
}

export function confirmRejectEchoRequest(here: Place, name: string): Promise<boolean> {
  return velmuraConfirm(here, {
    icon: "close",
    title: "Reject this request?",
    body: ["The request from {0} is deleted. They are not told.", name],
    confirmLabel: "Reject",
    danger: true,
  });
}
