import { accountLabel } from "#storage/account-entry.ts";
import type { Words } from "#ui/language/lang.ts";
import { tr } from "#ui/language/tr.ts";
import { showBusy } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { confirmRemoval } from "../owner/confirm-removal.tsx";

/** Takes the account off this computer; the relay and the user's other devices keep it. */
export async function confirmDelete(here: Place): Promise<void> {
  const { accounts, program } = here.app;
  const { own } = accounts;
  const sure = await confirmRemoval(here, own, {
    body: withWallet(here, tr("delete_confirm_body")),
    confirmLabel: tr("delete_confirm_cta"),
  });
  if (!sure) return;
  const allGone = await showBusy(here, accounts.deleteIdentity());
  // This page has gone with its account, so the application that is open now tells it.
  const done = [tr("identity_deleted"), accountLabel(own)] as const;
  if (allGone) program.app.snacks.showVelmuraSnack(done, { kind: "success" });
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
