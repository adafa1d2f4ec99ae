import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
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
    body: withLosses(here, tr("delete_confirm_body")),
    confirmLabel: tr("delete_confirm_cta"),
  });
  if (!sure) return;
  const allGone = await showBusy(here, accounts.deleteIdentity());
  // This page has gone with its account, so the application that is open now tells it.
  const done = [tr("identity_deleted"), accountLabel(own)] as const;
  if (allGone) program.app.snacks.showVelmuraSnack(done, { kind: "success" });
}

/**
 * Adds to a question before the account is erased what the 12 words don't bring back. They don't lead to the wallet, an Exclusive community
 * is in no list, and whoever runs one goes on doing so under the words that they had. Backups have all of it, and so has a device that was
 * sent the chats.
 */
export function withLosses({ app: { zidure } }: Place, question: string, { everywhere = false } = {}): Words {
  const { marks, memberships } = zidure.communities;
  const { balance } = zidure.wallet;
  const led = [...memberships.mine.values()]
    .filter(Membership.isConductor)
    .filter((one) => one.info.listing === "hidden" || marks.isOfFormerWords(one))
    .map(({ info }) => CommunityInfo.display(info))
    .join(", ");
  const slots = [[question], balance, led] as const;
  if (everywhere)
    return balance === 0
      ? question
      : [
          "{0}\n\nThe {1} Velm in your wallet would be lost, and the 12 words don’t bring them back.",
          ...slots,
        ];
  if (balance > 0 && led)
    return [
      "{0}\n\nThe 12 words alone bring back neither the {1} Velm in your wallet nor {2}, which you run. That takes a backup, or sending your chats to your new device.",
      ...slots,
    ];
  if (balance > 0)
    return [
      "{0}\n\nThe 12 words alone don’t bring back the {1} Velm in your wallet. That takes a backup, or sending your chats to your new device.",
      ...slots,
    ];
  if (!led) return question;
  return [
    "{0}\n\nThe 12 words alone don’t bring back {2}, which you run. That takes a backup, or sending your chats to your new device.",
    ...slots,
  ];
}
