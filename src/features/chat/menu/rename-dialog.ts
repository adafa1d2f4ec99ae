/*
 * Prompts for a new name for the contact of a conversation, saves it through
 * contacts.renameContact and reports the outcome in a snack. Focus contacts and people share this
 * one path and differ in wording, initial text and name check.
 */
import { type Conversation, isFocus } from "#records/conversation.ts";
import { reservedNameCheck } from "#records/zidure/reserved-names.ts";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

const ofPerson = { icon: "edit", title: "Edit name", hint: ":Handle name" } as const;
const ofNotebook = { icon: "centerFocusStrong", title: "Rename Reruv", hint: "Reruv name" } as const;

/** Asks what a person or a notebook is to be called on this device. */
export async function showRenameDialog(here: Place, conversation: Conversation): Promise<void> {
  const { contacts } = here.app;
  const { contact } = conversation;
  const validate = reservedNameCheck(isFocus(contact) ? "Reruv name" : "contact name");
  // The check for reserved names is left out for official accounts; other contacts get it.
  const name = await velmuraPrompt(here, {
    ...(isFocus(contact) ? ofNotebook : ofPerson),
    ...(!contacts.isOfficial(contact.accountId) && { validate }),
    initial: isFocus(contact) ? contact.nickname : contacts.plainName(contact),
    capitalization: "words",
  });
  // A dismissed prompt and an empty name both end here, with the old name kept.
  if (!name) return;
  const refusal = await contacts.renameContact(conversation, name);
  // Saving takes time, and the place that asked may be gone by then, with nowhere to show a snack.
  if (here.gone) return;
  if (refusal) showVelmuraSnack(here, refusal, { kind: "error" });
  else showVelmuraSnack(here, ["Renamed to {0}", name], { kind: "success" });
}
