import { useState } from "react";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { acceptEchoRequest, confirmRejectEchoRequest } from "./accept-request.ts";
import { VoiceRequest } from "./voice-request.ts";

export type Answer = "accept" | "reject" | "block";

/** What the user makes of a request: one thing at a time. On a page of its own, that page goes with the request. */
export function useAnswer(request: VoiceRequest, { onPage = false } = {}) {
  const here = usePlace();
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
