import { useState } from "react";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { useAction } from "#ui/use-action.ts";
import { acceptEchoRequest, confirmRejectEchoRequest } from "./accept-request.ts";
import { VoiceRequest } from "./voice-request.ts";

export type Answer = "accept" | "reject" | "block";

/**
 * What the user makes of a request: one thing at a time. `here` is the page, since a card goes with its request. A page of the
 * request's own goes with it as well.
 */
export function useAnswer(here: Place, request: VoiceRequest, { onPage = false } = {}) {
  const [busy, setBusy] = useState<Answer>();
  const { run } = useAction(async (answer: Answer) => {
    if (!(await isMeant(here, request, answer)) || here.gone) return;
    setBusy(answer);
    try {
      const { requests } = here.app.zidure;
      if (answer === "accept") return await acceptEchoRequest(here, request, { replace: onPage });
      if (answer === "reject") await requests.rejectVoiceRequest(request);
      else await requests.blockVoiceRequest(request);
      if (onPage && !here.gone) here.leave?.();
    } finally {
      setBusy(undefined);
    }
  });
  return { busy, answer: run };
}

async function isMeant(here: Place, request: VoiceRequest, answer: Answer): Promise<boolean> {
  const name = VoiceRequest.metAs(request);
  if (answer === "accept") return true;
  if (answer === "reject") return confirmRejectEchoRequest(here, name);
  return velmuraConfirm(here, {
    icon: "block",
    title: ["Block {0}?", name],
    body: [
      "This request is deleted, and later requests from {0} are dropped on this device. They are not told.",
      name,
    ],
    confirmLabel: "Block",
    danger: true,
  });
}
