/*
 * Opens the backup pages and sums up the state of backups in one line. The pages load when first
 * opened, so showing the summary doesn't pull them in.
 */
import { backupCloudName } from "#build";
import type { AppState } from "#core/hall.ts";
import { ensureWords } from "#features/security/words/open-type-words.ts";
import type { Words } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { placeTitle } from "../places/place-kinds.ts";
import { backupWhen, notBackedUp, openOnlyHere } from "./labels.ts";

const BackupScreen = lazyView(() => import("./backup-screen.tsx"), "BackupScreen");
const PlaceScreen = lazyView(() => import("./place-screen.tsx"), "PlaceScreen");
const AddPlaceScreen = lazyView(() => import("./add-place-screen.tsx"), "AddPlaceScreen");

/** A device without the words has no key for backups. One that has given them up may still have places, which can be removed. */
export async function showBackups(here: Place): Promise<void> {
  // Checked first, so a device that has places isn't asked for its words.
  const hasPlaces = here.app.backups.places.backupPlaces.length > 0;
  if (hasPlaces || (await ensureWords(here))) await openSettingsPage(here, BackupScreen, {});
}

export async function showAddPlace(here: Place): Promise<void> {
  await openSettingsPage(here, AddPlaceScreen, {});
}

export async function showPlace(here: Place, placeId: string): Promise<void> {
  await openSettingsPage(here, PlaceScreen, { placeId });
}

/** Where backups stand, in one line. */
export function backupSummary(app: AppState): Words {
  // The cases go from most to least pressing, and the first that fits wins: no place on, no key to
  // seal with, places that fail, backups that only this device can open, then the schedule. A
  // failing place therefore hides the next date.
  const { keys, places, schedule } = app.backups;
  if (places.placesOn.length === 0)
    return `Scheduled, encrypted backups to ${backupCloudName}, your own cloud or server, or email; and restore`;
  if (!keys.canSeal) return notBackedUp;
  const last = `Last backup ${backupWhen(places.lastBackupOkAt, app)}`;
  // Two failing places are joined by a comma into the single placeholder `{0}`.
  const failing = places.placesOn.filter(({ id }) => places.isFailing(id)).map(placeTitle);
  if (failing.length > 0) return [`${last} · did not reach {0}`, [failing.join(", ")]];
  if (keys.openOnlyHere && places.lastBackupOkAt !== undefined) return openOnlyHere(app);
  // Undefined means that no backup is planned.
  const next = schedule.nextBackupAt;
  return next === undefined ? `${last} · no schedule` : `${last} · next ${backupWhen(next, app)}`;
}
