import { shownName } from "#records/shown-name.ts";
import { showBusy, velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";

/** Whoever has no connection can take the account off their device all the same. */
const patience = 10_000;

/**
 * For whoever is about to take this account off the device with which it has joined its organisation: nobody but an admin can let somebody
 * in there, and they would be the last one. Gives whether they go on.
 */
export async function showOnlyAdmin(here: Place): Promise<boolean> {
  const { clock, orgs } = here.app;
  const { admin, directory, name = "" } = orgs;
  if (!admin.isAdmin) return true;
  // It also hands the backup key to an admin who has just come in.
  await showBusy(
    here,
    clock.within(patience, () => directory.refresh()).catch(() => {}),
  );
  if (here.gone || !admin.isLastAdmin) return !here.gone;
  const sure = await velmuraConfirm(here, {
    icon: "warning",
    title: "You are the only admin",
    body: [
      "Nobody could bring people into {0} any more, take them out or restore their accounts. So first bring in another admin, from the organisation portal.",
      shownName(name),
    ],
    confirmLabel: "Delete anyway",
    danger: true,
  });
  return sure && !here.gone;
}
