/*
 * Lists the ways back into the account as settings rows and holds the functions behind their
 * switches and taps. Texts, switch states and visibility are worked out from the app state. The
 * switch functions first settle whether the user may or wants to go on, then call the recovery
 * service and report the outcome. Those calls can outlast the place they started from, so the
 * notices shown from here first check that it still exists.
 */
import type { AppState } from "#core/hall.ts";
import { openTrustedContacts } from "#features/security/recovery/open-trusted-contacts.ts";
import { mayTakeWords } from "#features/security/words/open-recovery-phrase.ts";
import { ensureWords } from "#features/security/words/open-type-words.ts";
import type { Words } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import type { SettingsRow } from "#ui/settings/frame/rows.ts";

/**
 * The screen's module is imported through a function, so it need not load along with the settings
 * list. The string names the export to take from it.
 */
const HeldSharesScreen = lazyView(
  () => import("#features/security/recovery/held-shares-screen.tsx"),
  "HeldSharesScreen",
);

/** The ways back into the account. */
export const recoveryRows: readonly SettingsRow[] = [
  {
    icon: "fingerprint",
    title: (app) => `Come back on this ${wordOf(app)} with Face ID`,
    subtitle: comeBackSubtitle,
    isOn: ({ recovery }) => recovery.comingBack.bioRecovery,
    turn: toggleBioRecovery,
  },
  {
    icon: "key",
    title: "Come back with a passkey",
    subtitle: passkeySubtitle,
    isOn: ({ recovery }) => recovery.passkey.passkeyRecovery,
    // The two directions share nothing: turning on asks for permission and creates a passkey,
    // turning off asks for confirmation and removes the locked copy.
    turn: (here, on) => (on ? turnPasskeyOn(here) : turnPasskeyOff(here)),
  },
  {
    icon: "people",
    title: "Trusted contacts",
    // Having chosen holders decides which text appears, but the number shown is of those who still
    // hold a piece. With 3 holders, 2 still holding and a threshold of 2, it reads "2 people hold
    // a piece · any 2 bring you back". Just after setup the number can be 0.
    subtitle: ({ recovery: { pieces } }) =>
      pieces.shareHolders.length > 0
        ? [
            "{0} people hold a piece · any {1} bring you back",
            pieces.stillHolding.length,
            pieces.shareThreshold,
          ]
        : [
            "Split a recovery key between people you trust — any {0} of them can help you back in",
            pieces.shareThreshold,
          ],
    dot: ({ recovery }) => recovery.pieces.areTooFew,
    run: openTrustedContacts,
  },
  {
    icon: "pin",
    title: "Let my passkey replace a forgotten PIN",
    subtitle: (app) =>
      `Forget your Velmura PIN on a new ${wordOf(app)}? Your face or fingerprint and this passkey set a new one at once, with nothing lost`,
    // The offer needs passkey recovery to be on and a PIN that nothing covers yet, so it leaves
    // the list once the passkey can replace the PIN.
    shown: (app) => app.recovery.passkey.passkeyRecovery && isPinUncovered(app),
    run: letPasskeyReplacePin,
  },
  {
    icon: "key",
    title: "Recovery pieces I hold",
    subtitle: heldSubtitle,
    // Someone who holds no pieces for others doesn't see this row.
    shown: ({ recovery }) => recovery.pieces.heldShares.length > 0,
    run: (here) => openSettingsPage(here, HeldSharesScreen, {}),
  },
];

function comeBackSubtitle(app: AppState): string {
  const word = wordOf(app);
  return app.recovery.comingBack.bioRecovery
    ? `If Velmura is deleted and installed again on this ${word}, your face or fingerprint brings it back — no 12 words needed`
    : `Reinstall Velmura on this ${word} and get back in with your face or fingerprint instead of the 12 words. Your seed stays on this ${word} only.`;
}

/**
 * Has three texts: no passkey recovery, a passkey bound to this device, and one that syncs. The
 * first case returns early, since where the passkey lives means nothing before there is one.
 */
function passkeySubtitle(app: AppState): string {
  const { isOnlyHere, passkeyRecovery } = app.recovery.passkey;
  if (!passkeyRecovery)
    return "Create a passkey that seals your recovery phrase. It syncs with your passkey manager; Velmura keeps only a locked copy it cannot open.";
  return isOnlyHere
    ? `This passkey is on this ${wordOf(app)} only. It brings you back here without your 12 words, and replaces a forgotten Velmura PIN`
    : "A passkey in your passkey manager brings you back on any computer signed in to the same account — no 12 words needed, and it replaces a forgotten Velmura PIN";
}

/**
 * One person gets a sentence of its own, because the template with {0} is worded for the plural.
 */
function heldSubtitle({ recovery }: AppState): Words {
  const { length } = recovery.pieces.heldShares;
  return length === 1
    ? "For 1 person — show or send a piece when they need it"
    : ["For {0} people — show or send a piece when they need it", length];
}

/**
 * Turning it off asks for nothing. Turning it on needs a check that depends on whether biometrics
 * are already on, and a refusal leaves the setting as it was, without a notice.
 */
async function toggleBioRecovery(here: Place, on: boolean): Promise<void> {
  // Without a key of the owner's, whoever sits here would enrol one of their own.
  if (on && !(here.app.biometrics.isOn ? await ensureWords(here) : await mayTakeWords(here))) return;
  const success = on
    ? `Face ID / fingerprint can bring Velmura back on this ${wordOf(here.app)}`
    : "Turned off — a reinstall will need your 12 words";
  // The service's answer is handed on together with the success text, so a problem and a success
  // are reported through the same call.
  tellOutcome(here, await here.app.recovery.comingBack.setBioRecovery(on), success);
}

/**
 * Permission comes before the setup, so a refusal creates no passkey. After the setup the message
 * depends on where the passkey lives and, if it isn't only here, on whether a PIN is still
 * uncovered.
 */
async function turnPasskeyOn(here: Place): Promise<void> {
  if (!(await mayTakeWords(here))) return;
  const problem = await here.app.recovery.passkey.setupPasskeyRecovery();
  if (problem) return tellOutcome(here, problem);
  // Read again from the app after the setup, because only then is there a new passkey to describe.
  if (here.app.recovery.passkey.isOnlyHere)
    return inform(
      here,
      `Passkey recovery is on. It is on this ${wordOf(here.app)} only, so keep your 12 words for any other.`,
    );
  inform(
    here,
    isPinUncovered(here.app)
      ? "Passkey recovery is on. It replaces a forgotten PIN once this device has been on your account 72 hours."
      : "Passkey recovery is on. Any device with this passkey can bring you back, and it replaces a forgotten PIN.",
  );
}

/**
 * Removal can take two rounds. The first goes by way of the passkey; if that is cancelled, the
 * user is asked whether to do without it, and only a yes leads to the second call. Keeping it at
 * either question ends here with no notice.
 */
async function turnPasskeyOff(here: Place): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "keyOff",
    title: "Remove passkey recovery?",
    body: "The locked copy of your recovery phrase is deleted from the relay. The passkey itself stays in your passkey manager until you delete it there.",
    confirmLabel: "Remove",
    cancelLabel: "Keep",
    danger: true,
  });
  if (!sure) return;
  const { passkey } = here.app.recovery;
  const cancelled = await passkey.removePasskeyRecovery();
  if (cancelled) {
    // Whether the place is gone is tested first, so no dialog is opened from a place that has been
    // closed.
    if (here.gone || !(await confirmPasskeyGone(here))) return;
    // Tells the service that the passkey is no more, so the removal doesn't wait for it to answer.
    await passkey.removePasskeyRecovery({ isGone: true });
  }
  inform(here, "Passkey recovery removed.");
}

/** A browser doesn't say whether the prompt was closed or the passkey is no more. */
function confirmPasskeyGone(here: Place): Promise<boolean> {
  return velmuraConfirm(here, {
    icon: "keyOff",
    title: "Remove it without the passkey?",
    body: "No passkey answered. If yours is lost or deleted, passkey recovery can be removed without it.",
    confirmLabel: "Remove anyway",
    cancelLabel: "Keep",
    danger: true,
  });
}

/**
 * Any text that comes back is shown as it is. Without one, the PIN is covered and the success line
 * is used.
 */
async function letPasskeyReplacePin(here: Place): Promise<void> {
  const news = await here.app.recovery.passkey.enablePinRecoveryWithPasskey();
  if (news) inform(here, news);
  else tellOutcome(here, undefined, "Done. Your passkey now replaces a forgotten PIN.");
}

/** The account has a PIN, and no passkey can replace it yet. */
function isPinUncovered({ accountPin }: AppState): boolean {
  // False without a PIN too, as there is then nothing to forget.
  return accountPin.accountPinSet && !accountPin.pinRecoverySet;
}

/**
 * Callers get here after waiting, when the user may have left; the notice is then dropped.
 */
function inform(here: Place, news: string): void {
  if (!here.gone) showVelmuraSnack(here, news);
}

/**
 * The platform's own word for the device, kept in one place so that the texts above agree on it.
 */
function wordOf({ program }: AppState): string {
  return program.platform.device.word;
}
