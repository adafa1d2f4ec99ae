/*
 * Leads the user from the delete button to a shorter list in three steps: pick in a sheet,
 * confirm, delete. Each step can end the whole without any change. Only ids travel between the
 * steps, and the sheet works on the entries as they were when it was opened.
 */
import { attempt } from "#ui/attempt.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import type { NotifFilter } from "./filters.ts";

const DeleteSheet = lazyView(() => import("./delete-sheet.tsx"), "DeleteSheet");

/** Lets the user choose among the entries that are shown, and takes those out of the list. */
export async function deleteNotifications(here: Place, filter: NotifFilter | undefined): Promise<void> {
  const { notifications } = here.app.zidure;
  // Before the list is loaded there are no entries, and no entry has the kind "requests", so both
  // cases end in the message below.
  const entries = notifications.entries?.filter(({ kind }) => !filter || kind === filter) ?? [];
  if (entries.length === 0) return showVelmuraSnack(here, "Nothing to delete");
  const picked = await showVelmuraSheet<{ entries: typeof entries }, ReadonlySet<string>>(
    here,
    DeleteSheet,
    { entries },
    { title: "Delete notifications" },
  );
  // Closing the sheet without a choice ends here, and so does a place that went away while the
  // sheet was open.
  if (!picked?.size || here.gone) return;
  const sure = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: picked.size === 1 ? "Delete 1 notification?" : ["Delete {0} notifications?", picked.size],
    body: `They leave this list on this ${here.app.program.platform.device.word}. What they were about is untouched.`,
    confirmLabel: "Delete",
    danger: true,
  });
  if (!sure) return;
  if (await attempt(here, () => notifications.deleteNotes(picked)))
    showVelmuraSnack(here, "Deleted", { kind: "success" });
}
