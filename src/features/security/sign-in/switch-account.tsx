import { type AccountEntry, accountLabel } from "#storage/account-entry.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { showBusy, velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";
import { mayHoldUpTexts, maySignOut } from "../words/nudge/words-first.ts";
import { accountSignIn } from "./account-sign-in.tsx";

/**
 * For somebody who is signed in. Gives whether the other account was opened. They may not be the user of the one that is open, and so aren't
 * asked to save its words.
 */
export async function switchToAccount(here: Place, entry: AccountEntry): Promise<boolean> {
  return entry.slot !== here.app.slot && (await mayHoldUpTexts(here)) && openAccount(here, entry);
}

/** Opens another account of this computer, once its user has shown that it is theirs. Gives whether it did. */
export async function openAccount(
  here: Place,
  entry: AccountEntry,
  how?: { onRemove: () => unknown },
): Promise<boolean> {
  const { accounts, program } = here.app;
  const proof = await accountSignIn.verify(here, entry, how);
  if (!proof || here.gone) return false;
  await showBusy(here, accounts.switchFromSignedIn(entry.slot));
  // A recovery code doesn't open the lock.
  if (proof === "shown") await program.app.appLock.unlock();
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
    extra: <LocksToo />,
    confirmLabel: "Add account",
  });
  if (!sure) return;
  await showBusy(here, accounts.addAccountFromSignedIn());
}

/** What another account on this computer means for the one that is open. */
export function LocksToo() {
  const { accounts, appLock } = useAppState();
  if (!appLock.hasAppPin || appLock.appLockEnabled) return null;
  return (
    <Text as="p" slots={[accountLabel(accounts.own)]}>
      {"“Require unlock” is turned on for {0}: whoever starts Velmura here next needs its PIN."}
    </Text>
  );
}
