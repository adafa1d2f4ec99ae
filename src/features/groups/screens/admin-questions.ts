/*
 * Asks the user what is needed to change a group's description, change its photo or end it, and
 * passes the answer on to the group admin or the cropper.
 */
import { pickOnePhoto } from "#features/media/cropping/pick-one-photo.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showOutcome } from "./group-questions.ts";
import { cropGroupAvatar } from "./show-group-cropper.ts";

/**
 * The saving happens in validate: undefined counts as accepted, while a failed save gives the last
 * group error as the complaint. Empty text is allowed, so a description can be removed.
 */
export async function showGroupDescription(here: Place, conversation: Conversation): Promise<void> {
  const { admin } = here.app.groups;
  await velmuraPrompt(here, {
    icon: "notes",
    title: "Group description",
    hint: "What is this group about?",
    initial: conversation.group?.description ?? "",
    maxLines: 3,
    maxLength: 300,
    allowEmpty: true,
    capitalization: "sentences",
    // Saved from within, so that the text is still there when it can't be.
    validate: async (text) =>
      (await admin.groupSetDescription(conversation, text)) ? undefined : admin.lastGroupError,
  });
}

export async function pickGroupAvatar(here: Place, conversation: Conversation): Promise<void> {
  // A failed picker is logged and leaves photo undefined, so it ends like a choice of no photo.
  // The place is checked before the snack and again before cropping, since the user may have left
  // while the picker was open.
  const photo = await pickOnePhoto(here, { title: "Group photo" }).catch((error) => {
    logError(here.app.log, "grp_avatar_pick_fail", error);
    if (!here.gone) showVelmuraSnack(here, "Could not open the photo picker", { kind: "error" });
  });
  if (photo && !here.gone) await cropGroupAvatar(here, conversation, photo);
}

export async function confirmEndGroup(here: Place, conversation: Conversation): Promise<void> {
  const confirmed = await velmuraConfirm(here, {
    icon: "cancel",
    title: ["End ::{0}?", shownName(conversation.group?.name)],
    body: "The group becomes read-only history for every member. Nobody can send again.",
    confirmLabel: "End group",
    danger: true,
  });
  // Nothing is dissolved unless the dialog was confirmed.
  if (confirmed) await showOutcome(here, (admin) => admin.groupDissolve(conversation));
}
