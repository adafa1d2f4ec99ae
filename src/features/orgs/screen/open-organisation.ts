import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";

const OrgScreen = lazyView(() => import("./org-screen.tsx"), "OrgScreen");

export function openOrganisation(here: Place): Promise<void> {
  return openSettingsPage(here, OrgScreen, {});
}

/** Begins a work account. The code for that is loaded with the first tap, since few people ever need it. */
export async function startWorkAccount(here: Place): Promise<void> {
  const { orgAccountFlow } = await import("./account-flow.tsx");
  if (!here.gone) await orgAccountFlow(here);
}

/** Lets a member who comes back type their restore code. The screen's code is loaded with the first tap, since few people ever need it. */
export async function askRestoreCode(here: Place): Promise<void> {
  const { enterRestoreCode } = await import("./admin-flows.tsx");
  if (!here.gone) await enterRestoreCode(here);
}
