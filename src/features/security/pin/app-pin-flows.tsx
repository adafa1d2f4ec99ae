import type { PageProps } from "#core/pages.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { confirmByBiometrics } from "../lock/confirm-by-biometrics.ts";
import { askWords } from "../words/boxes/ask-words.tsx";
import { appPin } from "./app-pin.ts";
import styles from "./app-pin-flows.module.css";
import { showPinSheet } from "./asking/pin-sheet.tsx";

/** Has the user choose a PIN. True once it is theirs. */
export async function runSetPinFlow(here: Place, { replacing = false } = {}): Promise<boolean> {
  const { accountPin, program } = here.app;
  const { word } = program.platform.device;
  let first = "";
  const chosen = await showPinSheet(here, replacing ? "Choose a new Velmura PIN" : "Choose a Velmura PIN", {
    message: `Six digits of your own — not your ${word}’s passcode. It opens Velmura, and your account asks for it on a new ${word}.`,
    onSubmit: async (pin) => {
      first = pin;
      return appPin.validate(pin);
    },
  });
  if (!chosen || here.gone) return false;
  const saved = await showPinSheet(here, "Enter it again", {
    message: "Once more, to be sure.",
    onSubmit: async (pin) =>
      pin === first ? (await accountPin.setVelmuraPin(pin))?.text : "The two didn’t match. Try again.",
  });
  if (!saved || here.gone) return false;
  showVelmuraSnack(here, "Saved.", { kind: "success" });
  return true;
}

/** The same for somebody who has one, and shows first that it is theirs. */
export async function runChangePinFlow(here: Place): Promise<boolean> {
  return (await provePinOwner(here)) && !here.gone && runSetPinFlow(here, { replacing: true });
}

/** Asks for a proof that the account is the user's own. */
export async function provePinOwner(here: Place): Promise<boolean> {
  const { appLock, biometrics } = here.app;
  const ways = { hasPin: appLock.hasAppPin, hasBio: await biometrics.hasBiometrics() };
  if (here.gone) return false;
  const way = await showVelmuraSheet<WaysProps, Way>(here, Ways, ways, { title: "Confirm it’s you" });
  if (way === undefined || here.gone) return false;
  if (way === "bio") return confirmByBiometrics(here);
  if (way === "phrase") return provePhrase(here);
  return showPinSheet(here, "Your Velmura PIN", {
    length: appLock.pinDigits,
    lockoutMs: () => appLock.pinLockoutRemainingMs,
    onSubmit: async (pin) => ((await appLock.verifyAppPin(pin)) ? undefined : "That PIN doesn’t match."),
  });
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
