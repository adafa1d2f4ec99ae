/*
 * Opens the ticket page and the review page among the settings pages. Each screen sits behind a
 * dynamic import, so its code is not part of what loads with this module.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const SupportTicketScreen = lazyView(() => import("./support-ticket-screen.tsx"), "SupportTicketScreen");
const ReviewScreen = lazyView(() => import("./review-screen.tsx"), "ReviewScreen");

export function showSupportTicketSheet(here: Place): Promise<void> {
  return openSettingsPage(here, SupportTicketScreen, {});
}

export function showReviewSheet(here: Place): Promise<void> {
  return openSettingsPage(here, ReviewScreen, {});
}
