import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";

const AddContactSheet = lazyView(() => import("./add-contact-sheet.tsx"), "AddContactSheet");

/** Where two people find each other: the user gives their own invite away, or adds somebody by theirs. */
export function showAddContactSheet(here: Place): Promise<void> {
  return showVelmuraModal(here, AddContactSheet, {});
}
