import { useState } from "react";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp } from "#ui/app-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { useDraft } from "../../composer/use-draft.ts";
import { cleanNote, noteField, noteRoom } from "./note-rules.ts";

export interface NoteTo {
  target: PublicEcho;
  /** The echo in which the user has come across them. */
  met: string | undefined;
}

/** The note of a request while it is written. */
export function useNote({ close, met, target }: NoteTo & { close: () => void }) {
  const here = usePlace();
  const { unposted } = here.app.zidure.front;
  // What was written as one name never goes out under another.
  const name = useApp(({ zidure }) => zidure.sentRequests.requestIdentityFor(target, met).echo);
  const field = `request/${target.id}/${name}`;
  const written = useDraft(unposted, () => unposted.of(field));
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
    error,
    room,
    busy,
    /** For the `TextField` in which it is written. */
    field: { ...noteField, value: text, onChange: (words: string) => unposted.write(field, { words }) },
    send: note !== "" && room >= 0 ? run : undefined,
  };
}
