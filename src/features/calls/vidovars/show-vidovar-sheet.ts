/*
 * Opens the one sheet that both plans and edits a call; whether `existing` is passed decides
 * which. The sheet's code is loaded through a dynamic import, so callers of these functions don't
 * pull it in themselves.
 */
import type { CallSchedule } from "#records/calls/call-schedule.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";

const VidovArSheet = lazyView(() => import("./vidovar-sheet.tsx"), "VidovArSheet");

export interface VidovArSheetProps {
  /** Of whatever opened the sheet. */
  here: Place;
  /**
   * Left out for a new call.
   */
  existing?: CallSchedule;
}

export function showNewVidovArSheet(here: Place): Promise<void> {
  return showVelmuraSheet<VidovArSheetProps>(here, VidovArSheet, { here }, { title: "New VidovAr" });
}

export function showEditVidovArSheet(here: Place, existing: CallSchedule): Promise<void> {
  return showVelmuraSheet<VidovArSheetProps>(
    here,
    VidovArSheet,
    { here, existing },
    { title: "Edit VidovAr" },
  );
}
