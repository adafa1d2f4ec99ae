/*
 * Opens the legal documents as a settings page, whose code is fetched through a lazy view, with
 * the privacy policy first unless told otherwise.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import type { LegalDoc } from "./legal-documents.ts";

const LegalScreen = lazyView(() => import("./legal-screen.tsx"), "LegalScreen");

/** Done when the page is closed. */
export function showLegal(here: Place, doc: LegalDoc = "privacy"): Promise<void> {
  return openSettingsPage(here, LegalScreen, { doc });
}
