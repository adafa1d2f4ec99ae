/*
 * Gathers the twelve words of an account in boxes and hands them on, either to bring the account
 * back or to give them to a linked device. Both pages are one component that differs only in the
 * `Purpose` it gets. Words may be typed, pasted, opened from a sealed code, put together from
 * contacts' pieces or fetched with a passkey. The ways that the page handles itself end in `fill`
 * on the boxes, so nothing is submitted until the user taps the button. That tap checks the boxes
 * and then calls `take`, whose answer either closes the page or is shown as the problem.
 */
import { type ClipboardEvent, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { SecureBadge } from "#ui/brand/secure-badge.tsx";
import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { tr } from "#ui/language/tr.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { scanCode } from "#ui/scan/scan-code.ts";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChangedForm } from "#ui/use-changed-form.ts";
import { cancelled } from "../recovery/passkey-recovery.ts";
import { ShareRecoverScreen } from "../recovery/share-recover-screen.tsx";
import { noAnswer } from "../sign-in/account-control-sentence.ts";
import { emptyBoxes, phraseIn, phraseLength, problemOf } from "../words/boxes/phrase-boxes.ts";
import { WordBoxes, type WordBoxesHandle } from "../words/boxes/word-boxes.tsx";
import { askCodeKey } from "../words/code-key-sheet.tsx";
import { askRecoveryCodeText } from "../words/recovery-code-text.tsx";
import { MiniAction } from "./mini-action.tsx";
import { resetPending, unknownIdentity } from "./restore.ts";
import styles from "./restore-screen.module.css";

/** What the words are asked for. */
interface Purpose {
  title: string;
  text: string;
  /**
   * Label of the button that runs `take`.
   */
  done: string;
  /** Gives why these words can't be taken. */
  take: (here: Place, phrase: string) => Promise<string | undefined>;
}

/**
 * `bringBack` stands further down; as a function declaration it is hoisted, so it can be named
 * here already.
 */
const restoring: Purpose = {
  title: tr("restore_title"),
  text: tr("restore_body"),
  done: tr("restore_cta"),
  take: bringBack,
};

const keeping: Purpose = {
  title: "Your 12 words",
  text: "Type or paste the 12 words of this account. They never leave this device, which then makes backups and lets in your other devices, like any that has them.",
  done: "Keep them here",
  // The answer is used as it comes: undefined closes the page, a text is shown as the problem.
  // Onboarding isn't completed here, unlike in `bringBack`.
  take: (here, phrase) => here.app.devices.takeWords(phrase),
};

/** Brings an account back with its recovery words. */
export function RestoreScreen({ close }: PageProps) {
  return <WordsPage {...restoring} close={close} />;
}

/** Gives a linked device the words of its account. */
export function TypeWordsScreen({ close }: PageProps) {
  return <WordsPage {...keeping} close={close} />;
}

/** Takes the recovery words, however they come into the boxes. */
function WordsPage({ title, text, done, take, close }: Purpose & PageProps) {
  const here = usePlace();
  const { log, program, recovery } = here.app;
  const { clock, desk, jobs } = program.platform;
  // `WordBoxes` gets these as a prop and reports edits through `change`. The handle in `fields` is
  // for orders to the boxes, `fill` and `focus`.
  const [boxes, setBoxes] = useState(emptyBoxes);
  const [problem, setProblem] = useState<string>();
  const fields = useRef<WordBoxesHandle>(null);

  // A problem speaks of the words as they were, so it goes with the next change.
  function change(changed: readonly string[]): void {
    setBoxes(changed);
    setProblem(undefined);
  }

  // The order of the cases matters: a sealed code has to be recognized before `fill`, which would
  // take it for words. `pasteCode` is declared further down, but is read only when the action
  // runs, after the render that sets it.
  const pasteAll = useAction(async () => {
    const text = await desk.paste();
    if (text.trim() === "") setProblem("Nothing to paste.");
    else if (recoveryQr.looksLikeRecovery(text)) pasteCode.run(text);
    else fields.current?.fill(text);
  });

  const enter = useAction(async () => {
    setProblem(undefined);
    // `take` is called only if the boxes have no problem of their own. It gets the words joined by
    // single spaces.
    const refusal = problemOf(boxes) ?? (await take(here, phraseIn(boxes).join(" ")));
    if (refusal === undefined) close();
    else setProblem(refusal);
  });

  // One filled box is enough to count as a change. While `enter` runs the form counts as
  // unchanged, as the words are then being taken and the page closes by itself if that succeeds.
  useChangedForm(boxes.some((word) => word !== "") && !enter.busy);

  // The common path of scanned, typed and pasted codes. It takes a promise, so that a caller can
  // pass a scanner or dialog that is still open.
  async function enterCode(given: Promise<string | undefined>): Promise<void> {
    const code = await given;
    // No code means that the user gave none, and a page that is gone has nobody left to ask for
    // the key.
    if (code === undefined || here.gone) return;
    // Checked before the key is asked for, so that nobody types seven words for some other code.
    if (!recoveryQr.looksLikeRecovery(code)) {
      return setProblem(
        "That is not a Velmura recovery code. Scan the code you printed when you set this up.",
      );
    }
    const key = await askCodeKey(here, code);
    // Without a key nothing happens, and the boxes stay as they are.
    if (key) await openCode.run(code, key);
  }

  const openCode = useAction(async (code: string, key: string) => {
    setProblem(undefined);
    const begin = clock.steady();
    const words = await recoveryQr.open(code, key, jobs);
    // Logs the time and the outcome, not the words or the key.
    log("crypto", "qr_open", { ms: Math.round(clock.steady() - begin), ok: words !== undefined });
    // An undefined result is reported as a wrong key, since `enterCode` has checked the look of
    // the code already.
    if (words !== undefined) return fields.current?.fill(words);
    setProblem(
      "That code key didn’t open this code. Check the seven words and try again — the code itself is fine to re-scan.",
    );
  });

  // A long code may have been wrapped on its way, so whitespace is taken out first: “AB” and “CD”
  // on two lines become “ABCD”. Codes from the scanner and the text dialog go to `enterCode`
  // without this step.
  const pasteCode = useAction((text: string) => enterCode(Promise.resolve(text.replace(/\s/g, ""))));

  /** The boxes would take the letters of a code for words. */
  function keepCodeFromBoxes(event: ClipboardEvent): void {
    const text = event.clipboardData.getData("text/plain");
    if (!recoveryQr.looksLikeRecovery(text)) return;
    // This runs in the capture phase of the surrounding element, before a box sees the event.
    // `preventDefault` stops the browser from inserting the text, and `stopPropagation` keeps the
    // event from handlers on the boxes. Other text has returned above and reaches them as usual.
    event.preventDefault();
    event.stopPropagation();
    pasteCode.run(text);
  }

  async function fromTrustedContacts(): Promise<void> {
    // The page opened on top answers with the words or with nothing, which leaves the boxes alone.
    const words = await openSettingsPage<object, string>(here, ShareRecoverScreen, {});
    if (words) fields.current?.fill(words);
  }

  const fromPasskey = useAction(async () => {
    // Not while words are being taken or a code is being opened: filling the boxes then would show
    // other words than those being worked on.
    if (enter.busy || openCode.busy) return;
    setProblem(undefined);
    try {
      const words = await recovery.passkey.recoverWithPasskey();
      fields.current?.fill(words);
    } catch (error) {
      // Three outcomes: an error that isn't a `RelayException` is shown as no answer, cancelling
      // shows nothing, and other relay errors show their own message.
      if (!(error instanceof RelayException)) setProblem(noAnswer);
      else if (error.message !== cancelled) setProblem(error.message);
    }
  });

  function clear(): void {
    // Goes through `change`, so that the problem disappears with the words.
    change(emptyBoxes);
    fields.current?.focus(0);
  }

  return (
    <PageScaffold column="words" appBar={<VelmuraAppBar title={title} home={false} />}>
      <div className={styles.page} onPasteCapture={keepCodeFromBoxes}>
        <IconOrb name="restore" size={56} />
        <Text as="h2">{tr("restore_headline")}</Text>
        <Text as="p">{text}</Text>
        <div className={styles.actions}>
          <Text>{`${phraseIn(boxes).length} of ${phraseLength} words`}</Text>
          <MiniAction icon="qrCodeScanner" label="Scan" onTap={() => enterCode(scanCode(here))} />
          <MiniAction icon="contentPaste" label="Paste" onTap={pasteAll.run} />
          <MiniAction icon="notes" label="Code as text" onTap={() => enterCode(askRecoveryCodeText(here))} />
          <MiniAction icon="backspace" label="Clear" onTap={clear} />
          <MiniAction icon="people" label="Trusted contacts" onTap={fromTrustedContacts} />
          <MiniAction icon="fingerprint" label="Passkey" onTap={fromPasskey.run} />
        </div>
        <WordBoxes ref={fields} boxes={boxes} onChange={change} />
        {problem !== undefined && (
          <div className={styles.problem} role="alert">
            <Icon name="error" size={20} />
            <Text>{problem}</Text>
          </div>
        )}
        <GradientButton
          label={done}
          busy={enter.busy || openCode.busy || fromPasskey.busy}
          onTap={enter.run}
          testId="restore"
        />
        <SecureBadge text={tr("keys_on_device")} />
      </div>
    </PageScaffold>
  );
}

/** Gives why the account isn't back. */
async function bringBack(here: Place, phrase: string): Promise<string | undefined> {
  const { onboarding, recovery } = here.app;
  // A page that is gone counts as a no, so that a new identity isn't agreed to without the user
  // having seen the question.
  const mayBeNew = async () => !here.gone && (await confirmUnknownIdentity(here));
  const refusal = await recovery.restoreFromPhrase(phrase, { mayBeNew });
  if (refusal === unknownIdentity) {
    return "Check your words and try again — one of them is probably not quite right. If all are right, your account may be at another relay: close Velmura, and start it with “npm start -- --relay” and the address of that relay.";
  }
  // Recognized by a part of its wording, so this check and the text that `restoreFromPhrase` gives
  // have to change together.
  if (refusal?.includes("look like")) {
    return "All twelve are real recovery words, but together they are not a valid phrase — so one is in the wrong place, or one is a real word that is not YOUR word. Check them against your backup in order.";
  }
  // `resetPending` isn't treated as a refusal: it goes on like a success, and `enter` then closes
  // the page.
  if (refusal !== undefined && refusal !== resetPending) return refusal;
  if (!here.gone) onboarding.completeOnboarding();
  return undefined;
}

function confirmUnknownIdentity(here: Place): Promise<boolean> {
  // The address of the relay takes the place of `{0}`, so that the user can tell whether it is the
  // one used before.
  return velmuraConfirm(here, {
    icon: "help",
    title: "This relay does not know this identity",
    body: "These twelve words are a valid recovery phrase, but this relay does not know the identity they make. A mistyped word can occasionally still form a valid phrase, just somebody else’s.",
    extra: (
      <>
        <Text as="p" slots={[here.app.connection.relayUrl]}>
          {"Velmura has asked the relay at {0}. If you used another one before, only that one knows you."}
        </Text>
        <Text as="p">
          Continuing will create a NEW, empty identity, and your old :Handles will not be able to reach you on
          it.
        </Text>
      </>
    ),
    confirmLabel: "Create new identity",
    cancelLabel: "Check my words",
    danger: true,
  });
}
