/*
 * Leads the user from the signed-in account to another one or to a new one. Both ways first ask
 * `maySignOut`, and touch `accounts` only after the user has agreed or given a proof. Since each
 * question can outlive the place it was asked from, `here.gone` is looked at before the switch.
 */
import { accountSignIn } from "#features/security/sign-in/account-sign-in.tsx";
import { maySignOut } from "#features/security/words/nudge/words-first.ts";
import type { AccountEntry } from "#storage/account-entry.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";

/** Opens another account of this computer, once its user has shown that it is theirs. */
export async function switchToAccount(here: Place, entry: AccountEntry): Promise<void> {
  const { accounts, slot } = here.app;
  // The slot is compared first, so choosing the account that is already open asks nothing.
  if (entry.slot === slot || !(await maySignOut(here))) return;
  if (!(await accountSignIn.verify(here, entry)) || here.gone) return;
  await accounts.switchFromSignedIn(entry.slot);
}

export async function addAccountFlow(here: Place): Promise<void> {
  if (!(await maySignOut(here))) return;
  const { accounts, handles, program } = here.app;
  const { word } = program.platform.device;
  const follows = `is signed out first. Its chats and media stay on this ${word}, sealed, until you sign back in; messages that arrive meanwhile wait on the relay for a limited time.`;
  // The handle goes into the slot {0} with a colon before it; an account without a handle is
  // called "This account".
  const sure = await velmuraConfirm(here, {
    icon: "personAdd",
    title: "Add an account?",
    body: handles.myHandle ? [`{0} ${follows}`, `:${handles.myHandle}`] : `This account ${follows}`,
    confirmLabel: "Add account",
  });
  if (sure && !here.gone) await accounts.addAccountFromSignedIn();
}
