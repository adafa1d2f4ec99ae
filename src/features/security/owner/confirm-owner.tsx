import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { confirmByBiometrics } from "../lock/confirm-by-biometrics.ts";
import { askWords } from "../words/boxes/ask-words.tsx";
import styles from "./confirm-owner.module.css";
import { askOwnPin } from "./own-pin-sheet.ts";

/**
 * Whether whoever sits here owns the account: by face or finger where that is on, else by the Velmura PIN or the words. The PIN counts
 * also where nobody has typed it yet. True without any of them, since then anybody can open the account. `refusal` is said when the computer
 * didn't confirm them.
 */
export async function confirmOwner(
  here: Place,
  { reason = "Confirm it’s you", refusal }: { reason?: Words | undefined; refusal?: Words } = {},
): Promise<boolean> {
  const { accountPin, appLock, biometrics, program, secureStore } = here.app;
  const hadPin = accountPin.accountPinSet || accountPin.isRefused || (await secureStore.accountPinSet.read());
  if (!biometrics.isOn && !appLock.hasAppPin && !hadPin) return !here.gone;
  if (await mayUseFinger(here.app)) {
    if (await biometrics.authenticate(reason)) return !here.gone;
    if (here.gone) return false;
    tellOutcome(here, refusal ?? `Your ${program.platform.device.word} did not confirm it is you.`);
  }
  // The PIN is asked for also after a refusal: another browser has no key for this check, and doesn't say so.
  return !here.gone && (await provePinOwner(here)) && !here.gone;
}

/** Where a PIN that was changed elsewhere keeps this device out, the finger may be that of whoever it is to keep out. */
async function mayUseFinger({ accountPin, biometrics }: AppState): Promise<boolean> {
  return !accountPin.isRefused && (await biometrics.hasBiometrics());
}

/** Has the user choose how to show that the account is theirs, and asks for that. */
export async function provePinOwner(here: Place, reason: Words = "Confirm it’s you"): Promise<boolean> {
  const { accountPin, appLock } = here.app;
  const ways = {
    hasPin: appLock.hasAppPin || accountPin.accountPinSet,
    hasBio: await mayUseFinger(here.app),
  };
  if (here.gone) return false;
  const way = await showVelmuraSheet<WaysProps, Way>(here, Ways, ways, { title: "Confirm it’s you" });
  if (way === undefined || here.gone) return false;
  if (way === "bio") return confirmByBiometrics(here, reason);
  return way === "phrase" ? provePhrase(here) : askOwnPin(here);
}

async function provePhrase(here: Place): Promise<boolean> {
  const words = await askWords(here, "Recovery phrase", {
    note: "Your 12 words, in order.",
    hint: "word word word …",
    lines: 3,
    enter: "Confirm",
  });
  if (words === undefined || here.gone) return false;
  const right = await here.app.appLock.checkRecoveryPhrase(words);
  if (!right) showVelmuraSnack(here, "That phrase doesn’t match this identity.", { kind: "error" });
  return right;
}

type Way = "pin" | "bio" | "phrase";

interface WaysProps {
  hasPin: boolean;
  hasBio: boolean;
}

function Ways({ hasPin, hasBio, close }: WaysProps & PageProps<Way>) {
  return (
    <div className={styles.ways}>
      {hasPin && (
        <PanelRow icon="pin" title="Velmura PIN" subtitle="The PIN you use now" onTap={() => close("pin")} />
      )}
      {hasBio && (
        <PanelRow
          icon="fingerprint"
          title="Face ID / fingerprint"
          subtitle="The quickest way"
          onTap={() => close("bio")}
        />
      )}
      <PanelRow
        icon="key"
        title="Recovery phrase"
        subtitle="Type your 12 words"
        onTap={() => close("phrase")}
      />
    </div>
  );
}
