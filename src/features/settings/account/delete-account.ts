/*
 * Leads the user through deleting an account everywhere. confirmDeleteEverywhere first warns about
 * communities that would be left without a Conductor, then asks twice, and only after both answers
 * calls deleteEverywhere. That one tries without a PIN if none is known and otherwise collects it
 * in a sheet. Any refusal on the way ends the flow before something is deleted.
 */
import { leavesBackupsThere } from "#features/backup/screens/left-in-cloud.ts";
import { showWhatGoes } from "#features/orgs/screen/show-what-goes.tsx";
import { showPinSheet } from "#features/security/pin/asking/pin-sheet.tsx";
import { cancelled } from "#features/security/recovery/passkey-recovery.ts";
import { withLosses } from "#features/security/relay-account/confirm-delete.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { accountLabel } from "#storage/account-entry.ts";
import { tr } from "#ui/language/tr.ts";
import { showBusy, velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Deletes the account at the relay and here, after asking twice. */
export async function confirmDeleteEverywhere(here: Place): Promise<void> {
  if (!(await goesOnWithoutConductor(here))) return;
  // What showWhatGoes returns is put into the first question only; the second carries the losses
  // in its body instead.
  const extra = await showWhatGoes(here);
  const question = {
    title: [tr("delete_everywhere_title"), accountLabel(here.app.accounts.own)] as const,
    confirmLabel: tr("delete_everywhere_cta"),
    danger: true,
  };
  const { profile } = here.app.zidure;
  // The @handle may have been made on another device, or be on its way to new words.
  await profile.loadMyVoice();
  // Loading takes time, and no question may open for a place that has been left meanwhile.
  if (here.gone) return;
  // Read only after loadMyVoice has finished, or a handle that wasn't loaded yet would be missing
  // from the warning.
  const voice = profile.ownVoice;
  const left = `${tr("delete_everywhere_body")}\n\nYour Zidure profile @{0} would stay, with its posts, and nobody could delete it any more. So delete it first, in Zidure.`;
  const first = {
    ...question,
    icon: "personOff",
    extra,
    body: voice ? ([left, voice.handle] as const) : tr("delete_everywhere_body"),
  } as const;
  if (!(await velmuraConfirm(here, first))) return;
  const body = withLosses(
    here,
    "Last check: this removes the account itself, not just this device. Your recovery phrase will no longer open anything.",
    { everywhere: true },
  );
  if (!(await velmuraConfirm(here, { ...question, icon: "warning", body }))) return;
  await deleteEverywhere(here);
}

/** Only a Conductor can change what a community costs, and its members' devices renew what they pay for by themselves. */
async function goesOnWithoutConductor(here: Place): Promise<boolean> {
  const { mine } = here.app.zidure.communities.memberships;
  // A community counts only with more than one member: at 1 it is passed over, at 2 it is listed
  // in the warning.
  const led = [...mine.values()].filter((one) => Membership.isConductor(one) && one.info.members > 1);
  // With nobody left behind there is nothing to ask, so the flow goes on without a dialog.
  if (led.length === 0) return true;
  return velmuraConfirm(here, {
    icon: "warning",
    title: "Your communities would stay",
    body: [
      "Nobody could change {0} any more, and members who pay would go on paying. So first make it free and appoint a co-Conductor, in Zidure.",
      led.map(({ info }) => `:::${info.handle}`).join(", "),
    ],
    confirmLabel: "Delete anyway",
    danger: true,
  });
}

async function deleteEverywhere(here: Place): Promise<void> {
  const { accountPin, accounts } = here.app;
  // Turned round on purpose: leavesBackupsThere answers whether backups may be left, while
  // deleteAccountEverywhere asks whether to wait for the cloud. A yes to the first is a no to the
  // second.
  const waitForCloud = async () => !(await leavesBackupsThere(here));
  // Gives undefined on success and otherwise a text to show. The PIN is optional because the first
  // attempt may go without one, and a cancelled passkey request gets its own explanation.
  async function tryToDelete(proof?: { pin: string }): Promise<string | undefined> {
    const problem = await accounts.deleteAccountEverywhere({ ...proof, waitForCloud });
    return problem === cancelled
      ? "Cancelled. If your passkey is lost, first turn passkey recovery off under Settings → Security."
      : problem;
  }
  if (!accountPin.accountPinSet) {
    const problem = await showBusy(here, tryToDelete());
    // Ends here after a success, and also after a failure that nobody is there to read.
    if (problem === undefined || here.gone) return;
    // The relay may have just told us that the account has a PIN.
    if (!accountPin.accountPinSet) return showVelmuraSnack(here, problem, { kind: "error" });
  }
  // Reached in two ways: a PIN was known from the start, or the attempt above failed and
  // accountPinSet has turned true since. In the second case the problem isn't shown, as the sheet
  // asks for what was lacking.
  await showPinSheet(here, "Your Velmura PIN", {
    message: "To delete the account, type your Velmura PIN.",
    acts: true,
    // The sheet gets the same result as the attempt without a PIN: undefined for done, or the
    // problem as text.
    onSubmit: (pin) => tryToDelete({ pin }),
  });
}
