import type { AppState } from "#core/hall.ts";
import { confirmLeaveGroup, showGroupRename } from "#features/groups/screens/group-questions.ts";
import { showGroupInfoSheet } from "#features/groups/screens/show-group-screens.ts";
import { showCirclePicker } from "#features/people/circles/show-circles.ts";
import { showBlockSheet } from "#features/people/contacts/block-sheet.tsx";
import type { Conversation } from "#records/conversation.ts";
import type { Place } from "#ui/over/place.ts";
import { showRenameDialog } from "./rename-dialog.ts";

/** The chat that something is done with, and where the user has asked for it. */
export interface Asked {
  here: Place;
  app: AppState;
  conversation: Conversation;
}

export type Actions<Given = Asked> = Record<string, (asked: Given) => unknown>;

/** For what is done with a person. In a chat without an account it does nothing. */
export function withAccount(action: (asked: Asked, accountId: string) => unknown): (asked: Asked) => unknown {
  return (asked) => {
    const { accountId } = asked.conversation.contact;
    return accountId && action(asked, accountId);
  };
}

/** What is the same from a row of the list and from inside the chat. */
export const chatActions = {
  star: ({ app, conversation }) => app.chatSettings.toggleStar(conversation),
  mute: ({ app, conversation }) => app.chatSettings.toggleMute(conversation),
  rename: ({ here, conversation }) =>
    conversation.group
      ? showGroupRename(here, conversation, "Renamed to ::{0} — every member sees it")
      : showRenameDialog(here, conversation),
  circle: ({ here, conversation }) => showCirclePicker(here, conversation),
  data: ({ app, conversation }) => app.media.lists.openDataFor(conversation.contact),
  group_info: ({ here, conversation }) => showGroupInfoSheet(here, conversation),
  leave: ({ here, conversation }) => confirmLeaveGroup(here, conversation),
  block: withAccount(({ here }, accountId) => showBlockSheet(here, accountId)),
} satisfies Actions;
