/*
 * Locks the account's recovery words into a QR code under a fresh key of its own and shows the two
 * apart, so that one can be printed and the other remembered. The screen reads the words and the
 * time of the last code from the app, and one action asks, makes, checks and shows. Making a code
 * ends either in a finished code or in a sentence to show, so the screen has a single path for
 * failures. The code and its key live in component state only, and leaving the screen drops them.
 * The app is told that a code was made only after it has been opened again and the account's words
 * are still the same.
 */
import { useState } from "react";
import type { AppState } from "#core/hall.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { logError } from "#platform/log-error.ts";
import { useApp } from "#ui/app-scope.tsx";
import { SecureBadge } from "#ui/brand/secure-badge.tsx";
import { copyText } from "#ui/copy-text.ts";
import { GradientButton, TextButton, VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { VelmuraQr } from "#ui/elements/codes/velmura-qr.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Paper } from "#ui/paper.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { RecoveryWords } from "../words/recovery-words.tsx";
import { YourRelay } from "../words/your-relay.tsx";
import styles from "./recovery-screens.module.css";
import { HeadedCard, Problem } from "./screen-parts.tsx";

/**
 * What a successful run hands from makeCode to the screen, and what is spread into MadeCode.
 */
interface RecoveryCode {
  /** The recovery words in it. */
  phrase: string;
  /**
   * The sealed text. Both QR pictures, the copy button and the fingerprint take this same string,
   * so they always speak of one code.
   */
  code: string;
  /** The seven words that open it. They are stored nowhere. */
  codeKey: readonly string[];
}

/**
 * Shown in two cases: the new code did not open to the same words, or the account's words changed
 * while it was being made.
 */
const notVerified = "Could not verify the code just made. Nothing was saved — please try again.";

/** Makes a printable code of the words, and shows it once. */
export function RecoveryQrScreen() {
  const here = usePlace();
  // Undefined until a code has been noted. It decides whether a second code needs a confirmation,
  // what the button says and whether the warning card appears.
  const madeAt = useApp(({ recovery }) => recovery.recoveryCodeMadeAt);
  // Joined to one string so that it can be compared with the phrase inside a made code by plain
  // equality.
  const phrase = useApp(({ onboarding }) => onboarding.recoveryPhrase.join(" "));
  // Kept even when its words are out of date; the line that derives the shown code hides it then.
  const [latest, setMade] = useState<RecoveryCode>();
  // Another device may have moved the account to new words since.
  const made = latest?.phrase === phrase ? latest : undefined;
  // Text of the last failure. It is cleared only when a new attempt really starts, so declining
  // the question about a second code leaves it in place.
  const [problem, setProblem] = useState<Words>();

  // Runs in a fixed order: ask if a code exists, clear the old problem, make and check the code,
  // then show it, and note it last. Noting it earlier would record a code that nobody got to see.
  const generate = useAction(async () => {
    if (madeAt !== undefined && !(await confirmAnother(here))) return;
    setProblem(undefined);
    // A rejection becomes a sentence here, so what follows meets only two kinds of outcome: a
    // string is a problem, an object is a code.
    const outcome = await makeCode(here.app).catch((error) => {
      logError(here.app.log, "recovery_code_fail", error);
      return "Could not create the code: something went wrong. Try again.";
    });
    // Sealing and opening take time, and the user may have left the screen meanwhile. Such a code
    // was never shown, so it is not noted as made.
    if (here.gone) return;
    if (typeof outcome === "string") return setProblem(outcome);
    setMade(outcome);
    // Reads the words from the app again, because the phrase captured by this render may be older
    // than the await. If they changed, the code just stored is hidden by the phrase comparison
    // above, the problem is shown instead, and nothing is noted.
    if (outcome.phrase !== here.app.onboarding.recoveryPhrase.join(" ")) return setProblem(notVerified);
    here.app.aside("recovery_code_unnoted", here.app.recovery.noteRecoveryCodeMade());
  });

  return (
    <SettingsFrame title="Recovery code">
      <div className={styles.page}>
        <div className={styles.centre}>
          <IconOrb name="qrCode2" size={56} />
          <Text as="h2">{made ? "Print this, memorise those" : "A code you can print"}</Text>
          <Text as="p">
            {made
              ? "The code holds your twelve recovery words, locked. The seven words below are the CODE KEY — the only thing that opens it. They are stored nowhere."
              : "Velmura locks your twelve recovery words inside a QR code, and gives you a seven-word CODE KEY to remember. Neither one is any use without the other."}
          </Text>
        </div>
        {made ? (
          <MadeCode {...made} />
        ) : (
          <>
            <BeforeMaking madeAt={madeAt} />
            <GradientButton
              label={madeAt === undefined ? "Create my recovery code" : "Make ANOTHER code"}
              busy={generate.busy}
              onTap={generate.run}
            />
          </>
        )}
        <Problem text={problem} />
        <div className={styles.centre}>
          <SecureBadge text="Sealed on this device only" />
        </div>
      </div>
    </SettingsFrame>
  );
}

/** Gives a code that was seen to open again, or why there is none. */
async function makeCode({ clock, log, onboarding, program }: AppState): Promise<RecoveryCode | string> {
  const { jobs } = program.platform;
  // Returned unchanged with the code. The screen compares it with the same join of the words, so a
  // normalised form here could make a good code look outdated.
  const phrase = onboarding.recoveryPhrase.join(" ");
  // An account without words joins to an empty string, which is turned away before a key is
  // generated or any costly work begins.
  if (phrase.trim() === "") return "No recovery phrase on this device yet.";
  // Asked for anew on each run, so a second code does not share its key with the first by design
  // of this function.
  const codeKey = recoveryQr.generatePassphrase();
  const begun = clock.steady();
  // The key goes in as one string with single spaces. Opening and the key's copy button join it in
  // the same way, so what the user copies is what sealed the code.
  const code = await recoveryQr.seal(phrase, codeKey.join(" "), jobs);
  const sealed = clock.steady();
  // Opens the new code at once with the same key. A code that cannot be opened would otherwise be
  // found out only when it is needed.
  const opened = await recoveryQr.open(code, codeKey.join(" "), jobs);
  // Three clock readings give two spans. With readings of 1000, 1800.4 and 2601, seal_ms is 800
  // and open_ms is 801.
  log("crypto", "qr_timing", {
    seal_ms: Math.round(sealed - begun),
    open_ms: Math.round(clock.steady() - sealed),
  });
  // Compared with the normalised phrase, since that is the form in which opening gives the words
  // back.
  return opened === recoveryQr.normalise(phrase) ? { phrase, code, codeKey } : notVerified;
}

/**
 * Resolves to true only when the user agrees; any falsy answer ends the run before anything on the
 * screen changes.
 */
function confirmAnother(here: Place): Promise<boolean> {
  return velmuraConfirm(here, {
    icon: "warning",
    title: "Make a second code?",
    body: "Your existing code stays valid. Anyone holding it and its seven words can still restore your identity, and nothing here can stop that — a code can only be retired by destroying it.",
    extra: <Text as="p">Only make another if the first one is lost or destroyed.</Text>,
    confirmLabel: "Make another",
    danger: true,
  });
}

/**
 * The first card is always there, the warning only when a code was noted before. Its date is
 * written day first in the device's time zone, so 5 March 2024 reads 05/03/2024.
 */
function BeforeMaking({ madeAt }: { madeAt: number | undefined }) {
  return (
    <>
      <PointsCard
        title="Before you start"
        points={[
          "Your twelve recovery words do not change and keep working exactly as they do today.",
          "You will get a seven-word CODE KEY. It is not an identity — it only opens this code. Memorise it; it is shown once.",
          "Have a printer, or somewhere offline to put the code.",
        ]}
      />
      {madeAt !== undefined && (
        <PointsCard
          icon="warning"
          title={["You already made a code on {0}", new Date(madeAt).toLocaleDateString("en-GB")]}
          points={[
            "A new code does NOT cancel the old one. The old code and its seven words keep working — for good.",
            "Both open the same twelve recovery words. Making more means MORE copies of your identity in the world, not fewer.",
            "The only way to retire a code is to destroy the paper you printed it on.",
          ]}
        />
      )}
    </>
  );
}

/**
 * Draws the code twice, at 240 for the window and at 360 inside Paper for the printer. The key
 * appears only in the window part, and that separation has to survive any change of layout.
 */
function MadeCode({ code, codeKey }: RecoveryCode) {
  const here = usePlace();
  const { desk } = here.app.program.platform;
  // Starts hidden each time this part is mounted. The key's copy button depends on it too, so the
  // key cannot be copied from here before it is revealed.
  const [revealed, setRevealed] = useState(false);
  const copyKey = useAction(() => desk.copy(codeKey.join(" ")));
  const copyCode = useAction(() => copyText(here, code, "Code copied as text — paste it where you restore"));
  return (
    <>
      <div className={styles.centre}>
        <VelmuraQr data={code} size={240} testId="recovery-code" />
        <CodeNotes code={code} />
        {/* Not above the key, or people write that on the sheet. */}
        <Text as="p">Write this on the sheet with the code</Text>
        <VelmuraButton label="Print" icon="print" onPressed={() => window.print()} />
        <TextButton
          label="Copy the code as text"
          icon="contentCopy"
          onPressed={copyCode.run}
          testId="recovery-code-copy"
        />
      </div>
      {/* The window has the key too, and on one sheet both are the whole account. */}
      <Paper>
        <div className={styles.centre}>
          <Text as="strong" verbatim>
            Velmura
          </Text>
          <Text as="h1">Recovery code</Text>
          <VelmuraQr data={code} size={360} />
          <CodeNotes code={code} />
        </div>
      </Paper>
      <HeadedCard
        title="Your code key"
        action={revealed && <IconButton icon="contentCopy" label="Copy" onClick={() => copyKey.run()} />}
      >
        {revealed ? (
          <div>
            <RecoveryWords words={codeKey} revealed revealTitle="" revealHint="" />
          </div>
        ) : (
          <TextButton
            label="Tap to reveal — make sure nobody is looking"
            icon="visibility"
            onPressed={() => setRevealed(true)}
          />
        )}
      </HeadedCard>
      <PointsCard
        icon="warning"
        title="Read this once"
        points={[
          "The code key is shown once and stored nowhere. Forget it and this CODE is scrap — your twelve recovery words still work.",
          "Print the code or put it on an offline drive. Not your photo roll, not a cloud note.",
          "Anyone holding BOTH the code and the code key is you. Keep them apart.",
          "This is a second door to the same identity, not a new one.",
        ]}
      />
    </>
  );
}

/** Says which code this is, and which relay knows the account in it. */
function CodeNotes({ code }: { code: string }) {
  // Used beside the code in the window and on the paper, so a printed sheet can be matched with
  // what was on the screen by its fingerprint.
  return (
    <>
      <Text className={styles.fingerprint} slots={[recoveryQr.fingerprint(code)]}>
        {"Code {0}"}
      </Text>
      <YourRelay />
    </>
  );
}

/**
 * Each point's text is also its list key, so the points of one card must differ from each other.
 */
function PointsCard({ icon, title, points }: { icon?: IconName; title: Words; points: readonly string[] }) {
  return (
    <HeadedCard icon={icon} title={title}>
      <ul className={styles.points}>
        {points.map((point) => (
          <li key={point}>
            <Text>{point}</Text>
          </li>
        ))}
      </ul>
    </HeadedCard>
  );
}
