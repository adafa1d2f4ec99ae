/*
 * Opens the two group screens, each loaded through `lazyView` by a dynamic import, so their code
 * needn't come with whatever calls these functions.
 */
import type { Conversation } from "#records/conversation.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";

const CreateGroupScreen = lazyView(() => import("./create-group-screen.tsx"), "CreateGroupScreen");
const GroupInfoSheet = lazyView(() => import("./group-info-sheet.tsx"), "GroupInfoSheet");

export function showCreateGroup({ app, layer }: Place): void {
  app.pages.open(CreateGroupScreen, {}, { layer });
}

export async function showGroupInfoSheet(here: Place, conversation: Conversation): Promise<void> {
  const { group } = conversation;
  // A conversation without a group opens nothing. Otherwise the promise lasts as long as that of
  // the modal.
  if (group) await showVelmuraModal(here, GroupInfoSheet, { conversation, group });
}
