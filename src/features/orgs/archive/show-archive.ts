import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import type { OrgPerson } from "../records/person.ts";

const OrgArchiveScreen = lazyView(() => import("./archive-screen.tsx"), "OrgArchiveScreen");

/** Shows an admin what the work backups of this member held. */
export function showOrgArchive(here: Place, person: OrgPerson): Promise<void> {
  return openSettingsPage(here, OrgArchiveScreen, { person });
}
