/*
 * Opens the list of blocked senders as a sheet over `here`; the sheet's module is imported lazily,
 * not up front.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";

const EchoBlockedSheet = lazyView(() => import("./blocked-sheet.tsx"), "EchoBlockedSheet");

export function showEchoBlockedSheet(here: Place): Promise<void> {
  return showVelmuraSheet(here, EchoBlockedSheet, {}, { title: "Blocked senders" });
}
