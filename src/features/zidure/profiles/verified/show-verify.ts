import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";

const VerifySheetBody = lazyView(() => import("./verify-sheet.tsx"), "VerifySheetBody");

/** Shows the owner of a profile whether it is verified, and lets them ask for it. */
export function showVerifySheet(here: Place, echo: PublicEcho): Promise<void> {
  return showVelmuraSheet(here, VerifySheetBody, { echo }, { title: "Get verified" });
}
