/*
 * Takes a signed-in user to another account of this computer, or on to adding one. Both flows
 * first ask maySignOut, then put a question of their own, and a no to either ends them with
 * nothing switched. The account is left under showBusy, as the last step.
 */
import type { AccountEntry } from "#storage/account-entry.ts";
import { showBusy, velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { maySignOut } from "../words/nudge/words-first.ts";
import { accountSignIn } from "./account-sign-in.tsx";

/** Opens another account of this computer, once its user has shown that it is theirs. Gives whether it did. */
export async function switchToAccount(here: Place, entry: AccountEntry): Promise<boolean> {
  const { accounts, slot } = here.app;
  // The slot that is already open gives false before anything is asked.
  if (entry.slot === slot || !(await maySignOut(here))) return false;
  // The place may have gone while the user was proving the account theirs, so it is looked at
  // again before the switch.
  if (!(await accountSignIn.verify(here, entry)) || here.gone) return false;
  await showBusy(here, accounts.switchFromSignedIn(entry.slot));
  return true;
}

export async function addAccountFlow(here: Place): Promise<void> {
  if (!(await maySignOut(here))) return;
  const { accounts, handles, program } = here.app;
  const { word } = program.platform.device;
  const follows = `is signed out first. Its chats and media stay on this ${word}, sealed, until you sign back in; messages that arrive meanwhile wait on the relay for a limited time.`;
  const sure = await velmuraConfirm(here, {
    icon: "personAdd",
    title: "Add an account?",
    body: handles.myHandle ? [`{0} ${follows}`, `:${handles.myHandle}`] : `This account ${follows}`,
    confirmLabel: "Add account",
  });
  if (sure && !here.gone) await showBusy(here, accounts.addAccountFromSignedIn());
}
