/*
 * Puts the account's questions about its PIN on a page and hands back what the user did.
 * `answerPinAsks` installs the asker, which opens a `PinAskPage` for each question; what the page
 * passes to `close` becomes the reply. A new PIN is entered twice and compared on the page itself,
 * while for the other kinds whoever asked does the checking. The way out through "Forgot PIN?" is
 * chosen in a sheet and then closes the page as well.
 */
import { useState } from "react";
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import { Serial } from "#core/serial.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { Text } from "#ui/text/text.tsx";
import { appPin } from "../app-pin.ts";
import { besideWords, type PinAsk, type PinReply } from "./pin-ask.ts";
import styles from "./pin-ask-page.module.css";
import { PinEntry } from "./pin-entry.tsx";
import { PinPage } from "./pin-page.tsx";
import { useLockout } from "./use-lockout.ts";

/** Lets the account ask its user for the PIN, one question at a time. Gives what ends it. */
export function answerPinAsks({ accountPin, devices, pages }: AppState): () => void {
  // Each run lasts until its page is answered, and the next question waits for that. The layer is
  // therefore picked when a question's turn comes, not when it was asked.
  const questions = new Serial();
  accountPin.pinAsker = (ask) =>
    questions.run(() => {
      // A device that waits to be let in has a cover over all else.
      const layer = devices.approvalRequest ? "held" : "main";
      return pages.open<PinAsk, PinReply>(PinAskPage, ask, { layer }).answer;
    });
  return () => {
    accountPin.pinAsker = undefined;
  };
}

/** Whoever opened it finds out whether a PIN is the right one, and asks again. */
export function PinAskPage({
  kind,
  message: said,
  triesLeft = 0,
  lockedUntil = 0,
  close,
}: PinAsk & PageProps<PinReply>) {
  const here = usePlace();
  const { connection, program } = useAppState();
  // The accepted first entry of a new PIN. It is undefined before that and again after a mismatch,
  // and the title follows it.
  const [first, setFirst] = useState<string>();
  const [message, setMessage] = useState(said);
  const [tries, setTries] = useState(0);
  // Counts against `connection.toldByRelay` instead of this device's clock. At zero or below, the
  // pad is open.
  const lockout = useLockout(() => lockedUntil - connection.toldByRelay);
  const locked = lockout > 0;

  // For a new PIN, 314159 is validated and kept at first, and a second 314159 closes the page with
  // it. A second 271828 brings the message and clears `first`, so both entries start over.
  function enter(pin: string): void {
    if (kind !== "choose" || pin === first) {
      close({ pin });
      return;
    }
    const refusal = first === undefined ? appPin.validate(pin) : "The two didn’t match. Choose it again.";
    setMessage(refusal);
    setFirst(refusal === undefined ? pin : undefined);
    // Part of the pad's `key`: each entry that doesn't close the page gives an empty pad, even if
    // the same message comes twice.
    setTries(tries + 1);
  }

  async function forget(): Promise<void> {
    const passkeys = await here.app.recovery.passkey.supported();
    const title = "Forgot your PIN?";
    const way = await showVelmuraSheet<{ passkeys: boolean }, WayOut>(
      here,
      ForgotPin,
      { passkeys },
      { title },
    );
    // Turning away from the sheet gives nothing, and the question stays open.
    if (way) close(way);
  }

  // A message takes precedence over the number of tries. Zero also stands for a number that wasn't
  // given, so "0 tries left" isn't shown.
  const hint = message === undefined && triesLeft > 0 ? `${triesLeft} tries left` : undefined;
  return (
    <PinPage
      title={kind === "choose" ? titleOf(first) : "Enter your Velmura PIN"}
      text={reasons[kind](program.platform.device.word)}
    >
      <PinEntry
        key={`${tries} ${locked}`}
        onComplete={enter}
        enabled={!locked}
        error={locked ? undefined : message}
        hint={locked ? `Too many wrong PINs. Try again in ${appPin.countdown(lockout)}` : hint}
      />
      {kind !== "choose" && <TextButton label="Forgot PIN?" onPressed={forget} />}
      <TextButton label="Cancel" onPressed={() => close()} />
    </PinPage>
  );
}

function titleOf(first: string | undefined): string {
  return first === undefined ? "Choose a new Velmura PIN" : "Enter it again";
}

/**
 * Looked up by `kind`, so a kind added to `PinAsk` needs its text here.
 */
const reasons = {
  restore: () => besideWords,
  confirm: () =>
    'Your account needs your Velmura PIN to sign in on this device again: the PIN was changed or "Not me" was used on another device, or Velmura was installed again here.',
  choose: (word: string) => `Six digits of your own, not your ${word}’s passcode.`,
};

/**
 * The replies that are plain words, which keeps the sheet from answering with a PIN.
 */
type WayOut = Extract<PinReply, string>;

function ForgotPin({ passkeys, close }: { passkeys: boolean } & PageProps<WayOut>) {
  const { word } = useAppState().program.platform.device;
  return (
    <div className={styles.forgot}>
      <Text as="p">
        Still signed in on another device? Open Velmura there with your face or fingerprint and tap Forgot
        PIN: you choose a new one at once.
      </Text>
      {passkeys && (
        <PanelRow
          icon="fingerprint"
          title="Use my passkey"
          subtitle="Your face or fingerprint, then a new PIN at once. Nothing is lost."
          onTap={() => close("passkey")}
        />
      )}
      <PanelRow
        icon="lockReset"
        title="Start a 7-day reset"
        subtitle={`Every device of yours is told and can cancel it. This ${word} asks for the new PIN on the day.`}
        danger
        onTap={() => close("forgot")}
      />
    </div>
  );
}
