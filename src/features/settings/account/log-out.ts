/*
 * Logs the current account out after checking the recovery words and asking once. The checks come
 * before the question, so nobody is asked to confirm a logout that can't go ahead.
 */
import { day } from "#core/durations.ts";
import { maySignOut } from "#features/security/words/nudge/words-first.ts";
import { ensureWords } from "#features/security/words/open-type-words.ts";
import { retentionWindow } from "#records/relay-retention.ts";
import { showBusy, velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

export async function confirmLogOut(here: Place): Promise<void> {
  // The order matters: maySignOut is asked only once ensureWords has said yes, and a no from
  // either ends the flow silently.
  if (!(await ensureWords(here)) || !(await maySignOut(here))) return;
  const { accounts, appLock, program } = here.app;
  const { word } = program.platform.device;
  // With an app PIN this reads "your Velmura PIN, your 12 words or your recovery code"; without
  // one the PIN is left out.
  const proofs = `${appLock.hasAppPin ? "your Velmura PIN, " : ""}your 12 words or your recovery code`;
  const sure = await velmuraConfirm(here, {
    icon: "logout",
    title: "Log out?",
    body: `This account’s chats and media stay on this ${word}, sealed as they are now. You will need ${proofs} to sign back in. Messages that arrive while you are logged out wait on the relay for up to ${retentionWindow / day} days.`,
    confirmLabel: "Log out",
  });
  if (!sure) return;
  const problem = await showBusy(here, accounts.logOut());
  // Undefined means logged out. A problem is told only if the place is still there.
  if (problem !== undefined && !here.gone) showVelmuraSnack(here, problem, { kind: "error" });
}
