import { showOnlyAdmin } from "#features/orgs/screen/show-only-admin.ts";
import { tr } from "#ui/language/tr.ts";
import { showBusy, velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";

/** Takes the account off this computer; the relay and the user's other devices keep it. */
export async function confirmDelete(here: Place): Promise<void> {
  if (!(await showOnlyAdmin(here))) return;
  const { accounts, program } = here.app;
  const sure = await velmuraConfirm(here, {
    icon: "warning",
    title: tr("delete_confirm_title"),
    body: tr("delete_confirm_body"),
    confirmLabel: tr("delete_confirm_cta"),
    danger: true,
  });
  if (!sure || here.gone) return;
  const allGone = await showBusy(here, accounts.deleteIdentity());
  // This page has gone with its account, so the application that is open now tells it.
  if (allGone) program.app.snacks.showVelmuraSnack(tr("identity_deleted"), { kind: "success" });
}
