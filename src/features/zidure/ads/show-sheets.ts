import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import type { Broadcast } from "./broadcast.ts";

const BroadcastSheetBody = lazyView(() => import("./broadcast-sheet.tsx"), "BroadcastSheetBody");
const BusinessPortalSheetBody = lazyView(() => import("./portal-sheet.tsx"), "BusinessPortalSheetBody");

/** Says why a post is shown, and lets the user have fewer of its kind. */
export async function showBroadcastSheet(here: Place, broadcast: Broadcast): Promise<void> {
  await showVelmuraSheet(here, BroadcastSheetBody, { broadcast }, { title: "About this Broadcast" });
}

/** Lets the owner of a profile sign a browser in to Zidure Ads, and confirm what was booked there. */
export async function showBusinessPortalSheet(here: Place, echo: PublicEcho): Promise<void> {
  await showVelmuraSheet(here, BusinessPortalSheetBody, { echo }, { title: "Zidure Ads" });
}
