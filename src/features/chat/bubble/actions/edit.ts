/*
 * Lets the user rewrite a message in a prompt that starts from its present words. Confirming runs
 * the checks in a fixed order: size, the second thought, whether the message still exists, and
 * only then the edit.
 */
import { tooLong } from "#features/messaging/sending/unsent-texts.ts";
import { fitsEnvelope } from "#features/messaging/sending/wire-body.ts";
import { Over } from "#platform/over.ts";
import { isGone } from "#records/conversation.ts";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { thinkTwice } from "#ui/over/dialogs/think-twice.ts";
import type { Place } from "#ui/over/place.ts";
import type { Target } from "../bubble-props.ts";
import { showGone } from "./show-gone.ts";

export async function editDialog(here: Place, { conversation, message }: Target): Promise<void> {
  const { messages, originals, outgoing } = here.app;
  await velmuraPrompt(here, {
    icon: "edit",
    title: "Edit message",
    note: originals.keepsOriginalNote(conversation, message),
    initial: message.text,
    maxLines: 6,
    capitalization: "sentences",
    // Kept while the sheet is open, so that what was written is still there when it can't be.
    async validate(text) {
      if (!fitsEnvelope(text)) return tooLong;
      // Unchanged text skips the question. A refusal throws, so neither the edit nor the final
      // return is reached.
      if (text !== message.text && !(await thinkTwice(here, text, "edit")))
        throw new Over("the user writes on");
      // Asked after the wait above, during which the message may have gone.
      if (isGone(conversation, message)) showGone(here);
      else if (!outgoing.refusesIn(conversation)) await messages.editMessage(conversation, message, text);
      return undefined;
    },
  });
}
