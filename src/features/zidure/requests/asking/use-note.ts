import { useCallback, useState } from "react";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { useSelected } from "#ui/app-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { cleanNote, noteLimit, noteRoom } from "./note-rules.ts";

export interface NoteTo {
  target: PublicEcho;
  /** The echo in which the user has come across them. */
  met: string | undefined;
}

/** The note of a request while it is written. */
export function useNote({ close, met, target }: NoteTo & { close: () => void }) {
  const here = usePlace();
  const { unposted } = here.app.zidure.front;
  const field = `request/${target.id}`;
  const subscribe = useCallback((draw: () => void) => unposted.listen(draw), [unposted]);
  const written = useSelected(subscribe, () => unposted.of(field));
  const text = written.words;
  const [error, setError] = useState<string>();
  const note = cleanNote(text);
  const room = noteRoom(note);
  const { busy, run } = useAction(async () => {
    setError(undefined);
    const refusal = await here.app.zidure.sentRequests.sendVoiceRequest(target, text, met);
    if (!refusal) unposted.posted(field, written);
    else unposted.refused(field, written);
    unposted.left(field);
    // Whoever has closed it meanwhile takes the note for sent.
    if (refusal && here.gone) return showVelmuraSnack(here, refusal, { kind: "error" });
    if (here.gone) return;
    if (refusal) return setError(refusal);
    close();
    showVelmuraSnack(here, "Request sent", { kind: "success" });
  });
  return {
    ...{ text, error, room, busy },
    write: (typed: string) => unposted.write(field, { words: noteLimit(text, typed) }),
    send: note !== "" && room >= 0 ? run : undefined,
  };
}
