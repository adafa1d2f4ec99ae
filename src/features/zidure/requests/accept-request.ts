/*
 * Accepts a request to talk and leads the user on to the chat, or asks before one is rejected.
 * Accepting depends on whether the user still waits for the chat when the relay answers; rejecting
 * only returns the answer of the dialog, and the caller does the rest.
 */
import { tr } from "#ui/language/tr.ts";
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
  const { home, zidure } = here.app;
  // Has to begin before the request, so that it covers the whole wait.
  const isAwaited = home.watchUser();
  const { already, chat, error } = await zidure.requests.acceptVoiceRequest(request);
  if (error) return showVelmuraSnack(here, error, { kind: "error" });
  if (here.gone) return;
  // The relay may have taken seconds to answer.
  const opens = isAwaited();
  // Comes after `opens` was read, so leaving the page can't affect that answer.
  if (replace) here.leave?.();
  // The user has turned to something else, so no chat opens: a new contact is still announced, an
  // old one isn't.
  if (!opens) return already ? undefined : showVelmuraSnack(here, tr("contact_added"), { kind: "success" });
  if (already) showVelmuraSnack(here, "Already connected — here's your chat.");
  if (chat) home.openAbove(chat);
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
