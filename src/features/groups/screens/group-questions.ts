import type { Conversation } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import { reservedNameCheck } from "#records/zidure/reserved-names.ts";
import type { Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { GroupAdmin } from "../admin/group-admin.ts";

interface Outcomes {
  done?: Words;
  /** For a refusal that names no reason. */
  failed?: Words;
}

/**
 * Changes a group and tells the user how that went: a failure also when they have left the view meanwhile. Gives whether it has
 * changed.
 */
export async function showOutcome(
  here: Place,
  operation: (admin: GroupAdmin) => Promise<boolean>,
  { done, failed }: Outcomes = {},
): Promise<boolean> {
  const { admin } = here.app.groups;
  const isDone = await operation(admin);
  const words = isDone ? done : (admin.lastGroupError ?? failed);
  if (words && !(isDone && here.gone)) showVelmuraSnack(here, words, { kind: isDone ? "success" : "error" });
  return isDone;
}

/** `renamed` is what the user is told afterwards, with a slot for the name. */
export async function showGroupRename(
  here: Place,
  conversation: Conversation,
  renamed: string,
): Promise<void> {
  const { group } = conversation;
  const name = await velmuraPrompt(here, {
    icon: "edit",
    title: "Rename group",
    hint: "Group name",
    initial: group?.name ?? "",
    capitalization: "words",
    validate: reservedNameCheck(group?.echo ? "Varo title" : "group name"),
  });
  if (!name) return;
  const outcomes = { done: [renamed, name], failed: "Could not rename" } as const;
  await showOutcome(here, (admin) => admin.groupRename(conversation, name), outcomes);
}

/** Gives whether the user has left. */
export async function confirmLeaveGroup(here: Place, conversation: Conversation): Promise<boolean> {
  const name = shownName(conversation.group?.name) || "this group";
  const confirmed = await velmuraConfirm(here, {
    icon: "logout",
    title: ["Leave ::{0}?", name],
    body: "You will stop receiving messages from this group. The chat stays on this device as history until you delete it.",
    confirmLabel: "Leave",
    danger: true,
  });
  if (!confirmed) return false;
  const hasLeft = await here.app.groups.admin.groupLeave(conversation);
  if (here.gone) return hasLeft;
  if (hasLeft) showVelmuraSnack(here, ["You left ::{0}", name]);
  else showVelmuraSnack(here, here.app.groups.admin.lastGroupError ?? "Could not leave", { kind: "error" });
  return hasLeft;
}
