/*
 * Opens a lazily loaded picker in a modal for one message and its chat, then turns the answer into
 * a notice.
 */
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";

const FocusPicker = lazyView(() => import("./focus-picker.tsx"), "FocusPicker");

export interface ToFile {
  conversation: Conversation;
  message: Message;
}

/** Asks for a notebook, files the message there, and tells how it went. */
export async function showFocusPicker(here: Place, { conversation, message }: ToFile): Promise<void> {
  const added = await showVelmuraModal<ToFile, boolean>(here, FocusPicker, { conversation, message });
  // Undefined means no answer, so nothing is told. False gives the failure text, true "Added to
  // Reruv".
  if (added !== undefined)
    tellOutcome(here, added ? undefined : "Could not add this message", "Added to Reruv");
}
