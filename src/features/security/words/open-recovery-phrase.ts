import type { Words } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { confirmOwner } from "../owner/confirm-owner.tsx";
import { ensureWords } from "./open-type-words.ts";

const RecoveryPhraseScreen = lazyView(() => import("./recovery-phrase-screen.tsx"), "RecoveryPhraseScreen");
const RecoveryQrScreen = lazyView(() => import("../recovery/recovery-qr-screen.tsx"), "RecoveryQrScreen");

/** Shows the words, where they are, until the user closes them. */
export async function openRecoveryPhrase(here: Place): Promise<void> {
  if (await mayTakeWords(here, "Show your 12-word recovery phrase"))
    await openSettingsPage(here, RecoveryPhraseScreen, {});
}

/** A code with its key is as good as the words, so the same is asked first. */
export async function openRecoveryCode(here: Place): Promise<void> {
  if (await mayTakeWords(here)) await openSettingsPage(here, RecoveryQrScreen, {});
}

/** Asked before the words leave in any form: shown, in a code, under a passkey or in pieces. */
export async function mayTakeWords(here: Place, reason?: Words): Promise<boolean> {
  // Whoever has just typed them has shown as much.
  if (here.app.devices.linkedWithoutWords) return ensureWords(here);
  const { word } = here.app.program.platform.device;
  const refusal = `Your ${word} did not confirm it is you — the words stay hidden.`;
  return confirmOwner(here, { reason, refusal });
}
