/*
 * Carries a long press on a row through to its action: rowChoices decides which lines appear, the
 * sheet gives back the chosen value, and that value is the key of the handler to run. The handlers
 * shared with the open chat come first, and those that belong to a row are added to them.
 */
import { pickEchoForGroup } from "#features/zidure/private-varos/pick-varo.tsx";
import type { Conversation } from "#records/conversation.ts";
import { attempt } from "#ui/attempt.ts";
import type { Place } from "#ui/over/place.ts";
import { showChoices } from "#ui/over/sheets/choice-sheet.tsx";
import { type Actions, chatActions, withAccount } from "./chat-actions.ts";
import { rowChoices } from "./chat-choices.ts";
import { confirmDeleteChat } from "./confirm-delete.tsx";
import { showExportChooser } from "./export-chat.ts";

const actions = {
  ...chatActions,
  read: ({ app, conversation }) => app.readMarks.markRead(conversation),
  archive: withAccount(({ app }, accountId) => app.chatSettings.setArchived(accountId, true)),
  unarchive: withAccount(({ app }, accountId) => app.chatSettings.setArchived(accountId, false)),
  export: ({ here, conversation }) => showExportChooser(here, conversation),
  varo: ({ here, conversation }) => pickEchoForGroup(here, conversation),
  delete: ({ here, conversation }) => confirmDeleteChat(here, conversation),
} satisfies Actions;

/**
 * Taken from the table, so the compiler refuses a line in rowChoices that has no handler here.
 */
export type RowAction = keyof typeof actions;

/** What a long press on a row of the list of chats opens. A failure is told by itself. */
export async function showChatActions(here: Place, conversation: Conversation): Promise<void> {
  const { app } = here;
  const choices = rowChoices(app, conversation);
  // Without this a notebook would open a sheet with a title and no lines.
  if (choices.length === 0) return;
  const title = app.contacts.contactDisplay(conversation.contact);
  const chosen = await showChoices(here, { title, verbatim: true, choices });
  if (chosen) await attempt(here, () => actions[chosen]({ here, app, conversation }));
}
