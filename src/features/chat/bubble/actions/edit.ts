import { tooLong } from "#features/messaging/sending/unsent-texts.ts";
import { fitsEnvelope } from "#features/messaging/sending/wire-body.ts";
import { isGone } from "#records/conversation.ts";
import { attempt } from "#ui/attempt.ts";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { thinkTwice } from "#ui/over/dialogs/think-twice.ts";
import type { Place } from "#ui/over/place.ts";
import type { Target } from "../bubble-props.ts";
import { showGone } from "./show-gone.ts";

export function editDialog(here: Place, target: Target): Promise<void> {
  return editFrom(here, target, target.message.text);
}

async function editFrom(here: Place, target: Target, draft: string): Promise<void> {
  const { conversation, message } = target;
  const { messages, originals, outgoing } = here.app;
  const text = await velmuraPrompt(here, {
    icon: "edit",
    title: "Edit message",
    note: originals.keepsOriginalNote(conversation, message),
    initial: draft,
    maxLines: 6,
    capitalization: "sentences",
    validate: async (written) => (fitsEnvelope(written) ? undefined : tooLong),
  });
  if (text === undefined || here.gone) return;
  if (text !== message.text && !(await thinkTwice(here, text, "edit")))
    return here.gone ? undefined : editFrom(here, target, text);
  if (isGone(conversation, message)) return showGone(here);
  if (outgoing.refusesIn(conversation)) return;
  const isKept = await attempt(here, () => messages.editMessage(conversation, message, text));
  // The disk may be full, and what was written is nowhere else.
  if (!isKept && !here.gone) await editFrom(here, target, text);
}
