import { showOnlyAdmin } from "#features/orgs/screen/show-only-admin.ts";
import type { Words } from "#ui/language/lang.ts";
import { tr } from "#ui/language/tr.ts";
import { showBusy, velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { wordsNote } from "../words/words-note.tsx";

/** Takes the account off this computer; the relay and the user's other devices keep it. */
export async function confirmDelete(here: Place): Promise<void> {
  if (!(await showOnlyAdmin(here))) return;
  const { accounts, program } = here.app;
  const sure = await velmuraConfirm(here, {
    icon: "warning",
    title: tr("delete_confirm_title"),
    body: withWallet(here, tr("delete_confirm_body")),
    extra: await wordsNote(here),
    confirmLabel: tr("delete_confirm_cta"),
    danger: true,
  });
  if (!sure || here.gone) return;
  const allGone = await showBusy(here, accounts.deleteIdentity());
  // This page has gone with its account, so the application that is open now tells it.
  if (allGone) program.app.snacks.showVelmuraSnack(tr("identity_deleted"), { kind: "success" });
}

/**
 * Adds to a question before the account is erased what becomes of its Velm. Their wallet has a random id, which doesn't come of the
 * words. Backups have it, and so has a device that was sent the chats.
 */
export function withWallet({ app: { zidure } }: Place, question: string, { everywhere = false } = {}): Words {
  const { balance } = zidure.wallet;
  if (balance === 0) return question;
  const more = everywhere
    ? "{0}\n\nThe {1} Velm in your wallet would be lost, and the 12 words don’t bring them back."
    : "{0}\n\nThe 12 words alone don’t bring back the {1} Velm in your wallet. That takes a backup, or sending your chats to your new device.";
  return [more, [question], balance];
}
