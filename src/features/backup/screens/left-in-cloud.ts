import { backupCloudName } from "#build";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";

/** The account is deleted, and the cloud that has its backups doesn't answer. True when the user doesn't want to wait for it. */
export function leavesBackupsThere(here: Place): Promise<boolean> {
  return velmuraConfirm(here, {
    icon: "cloudOff",
    title: "Your backups are still there",
    body: `Your account is deleted, but ${backupCloudName} does not answer. Only this device can still delete your backups there. If you leave them, they stay, and nobody can open them without your 12 words.`,
    confirmLabel: "Leave them there",
    cancelLabel: "Try again",
    danger: true,
  });
}
