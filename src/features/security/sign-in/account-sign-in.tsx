/*
 * Has the user show that an account on this computer is theirs. A first sheet offers the ways that
 * the account's slot allows, and the chosen one is checked against what is kept here for that
 * slot. A typed phrase and a recovery code end in the same comparison of words. Wrong words and
 * missing keys are told to the user on the spot, so the caller only learns whether there is a
 * proof, and whether the account's own lock still has to ask.
 */
import type { PageProps } from "#core/pages.ts";
import { recoveryQr } from "#crypto/identity/recovery-qr.ts";
import { type AccountEntry, accountLabel } from "#storage/account-entry.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { scanCode } from "#ui/scan/scan-code.ts";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { Text } from "#ui/text/text.tsx";
import { confirmByBiometrics } from "../lock/confirm-by-biometrics.ts";
import { appPin } from "../pin/app-pin.ts";
import { PinLimiter } from "../pin/asking/pin-limiter.ts";
import { showPinSheet } from "../pin/asking/pin-sheet.tsx";
import { askWords } from "../words/boxes/ask-words.tsx";
import { checkPhrase } from "../words/boxes/phrase-check.ts";
import { askRecoveryCodeText } from "../words/recovery-code-text.tsx";
import styles from "./account-sign-in.module.css";

export const accountSignIn = { byPinOrFinger, verify };

/** Somebody has shown that the account is theirs, or it opens behind its lock or the question for its PIN, which ask them. */
type Proof = "atLock" | "shown";

type Way = "pin" | "biometric" | "phrase" | "code" | "codeText" | "remove";

/**
 * Removal is left out because it proves nothing. A way added to Way without an entry here doesn't
 * compile.
 */
const proofs: Record<Exclude<Way, "remove">, (here: Place, entry: AccountEntry) => Promise<boolean>> = {
  pin: withPin,
  biometric: withFinger,
  phrase: withPhrase,
  code: async (here, entry) => withCode(here, entry, await scanCode(here)),
  codeText: async (here, entry) => withCode(here, entry, await askRecoveryCodeText(here)),
};

/**
 * Asks for a proof that an account on this computer is the user's own. Nothing when they gave none. Nothing of it leaves
 * the computer.
 */
async function verify(
  here: Place,
  entry: AccountEntry,
  { onRemove }: { onRemove?: () => unknown } = {},
): Promise<Proof | undefined> {
  // Set only where a proof stands, so an early return or a failure on the way leaves it undefined.
  let proof: Proof | undefined;
  await attempt(here, async () => {
    const quick = await quickWays(here, entry);
    // The unsaved words are looked up only where there is neither PIN nor finger: an account that
    // can ask for one of them isn't let in without it.
    if (!quick.hasBio && !quick.hasPin && (await hasUnsavedWords(here, entry))) {
      proof = "shown";
      return;
    }
    const isUntyped = await isPinUntyped(here, entry);
    // A linked account whose PIN is untyped has no record, so quick.hasPin is false, yet isUntyped
    // makes the row show. Choosing it leads to keepOut below and not to withPin, which would have
    // nothing to compare with.
    const ways = { ...quick, hasPin: quick.hasPin || isUntyped, removable: !!onRemove };
    const way = await showVelmuraSheet<WaysProps, Way>(here, Ways, ways, { title: titleFor(entry) });
    if (way === "remove") await onRemove?.();
    if (way === undefined || way === "remove") return;
    if (way === "pin" || way === "biometric") {
      // The PIN and the finger don't bring any keys with them, so they are no use where none are
      // stored. The phrase and the code skip this, since areWordsOf reports missing keys itself.
      if (!(await hasKeys(here, entry))) return;
      const isAskedOnceOpen = way === "pin" && isUntyped;
      // Saved before the proof is set: if the write fails, the account doesn't open without the
      // mark that its PIN is still owed.
      if (isAskedOnceOpen) await keepOut(here, entry);
      // An account with its own lock is asked there, so asking here as well would make the user
      // prove it twice.
      if (isAskedOnceOpen || (await opensLocked(here, entry))) proof = "atLock";
    }
    if (!proof && (await proofs[way](here, entry))) proof = "shown";
  });
  return proof;
}

/** Asks for the PIN or a finger, without the words. True where there is neither, since then nobody could show it. */
async function byPinOrFinger(here: Place, entry: AccountEntry): Promise<boolean> {
  const { hasBio, hasPin } = await quickWays(here, entry);
  if (!hasBio && !hasPin) return true;
  // A finger that fails falls through to the PIN, unless the place has gone meanwhile. Without a
  // PIN, the failed finger is final.
  return (hasBio && (await withFinger(here, entry))) || (hasPin && !here.gone && withPin(here, entry));
}

function titleFor(entry: AccountEntry): Words {
  return ["Sign in as {0}", accountLabel(entry)];
}

async function quickWays({ app }: Place, { slot }: AccountEntry) {
  const record = await app.program.secureStoreOf(slot).appPin.read();
  return {
    hasPin: appPin.decodeRecord(record) !== undefined,
    hasBio: await app.biometrics.hasBiometrics(slot),
  };
}

/** Whoever began this account was called away before they had chosen a PIN, and could never come back if they were asked for the words. */
async function hasUnsavedWords({ app }: Place, { slot }: AccountEntry): Promise<boolean> {
  return (await app.program.secureStoreOf(slot).phrasePending.read()) !== undefined;
}

/** Whether an account was linked, and nobody has typed its PIN here yet. There is nothing to compare one with before the account is open. */
async function isPinUntyped({ app }: Place, { slot }: AccountEntry): Promise<boolean> {
  const { accountPinSet, appPin, mnemonic } = app.program.secureStoreOf(slot);
  const isUntyped = (await appPin.read()) === undefined && (await mnemonic.read()) === undefined;
  return isUntyped && accountPinSet.read();
}

/** Anybody may say that they know the PIN. Until it is typed, the account gets nothing new and can't be read, as after a change elsewhere. */
async function keepOut({ app }: Place, { slot }: AccountEntry): Promise<void> {
  await app.diskRoom.writeAnyway(() => app.program.secureStoreOf(slot).pinMissed.save(true));
}

async function opensLocked({ app }: Place, { slot }: AccountEntry): Promise<boolean> {
  // The slot that the app is in now doesn't count, so its PIN or finger is asked for here even
  // when its lock is on.
  return slot !== app.slot && app.program.secureStoreOf(slot).appLock.read();
}

async function hasKeys(here: Place, { slot }: AccountEntry): Promise<boolean> {
  const { program } = here.app;
  const store = program.secureStoreOf(slot);
  if ((await store.mnemonic.read()) ?? (await store.linkedSecrets.read())) return true;
  const { word } = program.platform.device;
  return refuse(
    here,
    `This account’s keys are no longer on this ${word} — use the 12 words or the recovery code.`,
  );
}

async function withPin(here: Place, entry: AccountEntry): Promise<boolean> {
  const { clock, diskRoom, program } = here.app;
  const { jobs } = program.platform;
  const store = program.secureStoreOf(entry.slot);
  const record = await store.appPin.read();
  // Starts from the count that was stored, so closing the sheet and opening it again doesn't give
  // fresh tries.
  const limiter = new PinLimiter(clock, await store.appPinFail.read());
  return showPinSheet(here, ["Velmura PIN for {0}", accountLabel(entry)], {
    length: appPin.digitsOf(record) ?? 6,
    lockoutMs: () => limiter.remainingMs(),
    onSubmit: async (pin) => {
      // During a lockout a PIN is neither checked nor counted, so even the right one is refused
      // until the time is over.
      if (limiter.remainingMs() > 0) return "Too many attempts.";
      const right = await appPin.verify(pin, record, jobs);
      if (right) limiter.reset();
      else limiter.fail();
      // Saved after each check and before the answer, so the count of a wrong PIN is stored by the
      // time the user hears of it. A right PIN stores the cleared count.
      await diskRoom.writeAnyway(() => store.appPinFail.save(limiter.encode()));
      return right ? undefined : ["That is not the PIN for {0}.", accountLabel(entry)];
    },
  });
}

function withFinger(here: Place, entry: AccountEntry): Promise<boolean> {
  return confirmByBiometrics(here, titleFor(entry), entry.slot);
}

async function withPhrase(here: Place, entry: AccountEntry): Promise<boolean> {
  const words = await askWords(here, "Recovery phrase", {
    note: ["The 12 words of {0}, in order.", accountLabel(entry)],
    hint: "word word word …",
    lines: 3,
    enter: "Sign in",
  });
  return words !== undefined && areWordsOf(here, entry, words);
}

/**
 * The look of the code is checked first, so nobody types seven words for something that is no
 * recovery code. Opening it isn't the proof yet: the words inside must also be those of this
 * account.
 */
async function withCode(here: Place, entry: AccountEntry, code: string | undefined): Promise<boolean> {
  if (code === undefined) return false;
  if (!recoveryQr.looksLikeRecovery(code)) return refuse(here, "That is not a Velmura recovery code.");
  const key = await askWords(here, "The code’s 7-word key", {
    note: "The seven words printed with the code.",
    hint: "seven words",
    lines: 1,
    enter: "Unlock",
  });
  if (key === undefined) return false;
  const words = await recoveryQr.open(code, key, here.app.program.platform.jobs);
  if (words === undefined) return refuse(here, "The code did not open with those words.");
  return areWordsOf(here, entry, words);
}

async function areWordsOf(here: Place, entry: AccountEntry, words: string): Promise<boolean> {
  const { clock, program } = here.app;
  const right = await checkPhrase(program.secureStoreOf(entry.slot), words, clock.now());
  // False is a mismatch, true a match, and anything else means that there was nothing here to
  // compare with. Testing for !right would tell somebody with the right words that they are wrong.
  if (right === false) return refuse(here, ["That is not the phrase for {0}.", accountLabel(entry)]);
  if (right) return true;
  const { word } = program.platform.device;
  return refuse(
    here,
    `This account’s keys are no longer on this ${word}. Use Add account → Restore with these words.`,
  );
}

function refuse(here: Place, why: Words): false {
  showVelmuraSnack(here, why, { kind: "error" });
  return false;
}

interface WaysProps {
  hasPin: boolean;
  hasBio: boolean;
  removable: boolean;
}

/**
 * The phrase and the code are offered whatever the flags say, so an account without PIN or finger
 * still has a way in. The tapped way reaches verify through close.
 */
function Ways({ hasPin, hasBio, removable, close }: WaysProps & PageProps<Way>) {
  const { word } = useAppState().program.platform.device;
  return (
    <div className={styles.ways}>
      {hasPin && (
        <PanelRow
          icon="pin"
          title="Velmura PIN"
          subtitle="The Velmura PIN of this account"
          onTap={() => close("pin")}
        />
      )}
      {hasBio && (
        <PanelRow
          icon="fingerprint"
          title="Face ID / fingerprint"
          subtitle={`The quickest way back in on this ${word}`}
          onTap={() => close("biometric")}
        />
      )}
      <PanelRow
        icon="notes"
        title="Recovery phrase"
        subtitle="Type the 12 words of this account"
        onTap={() => close("phrase")}
      />
      <PanelRow
        icon="qrCodeScanner"
        title="Recovery code"
        subtitle="Scan the printed code, then its 7-word key"
        onTap={() => close("code")}
      />
      <PanelRow
        icon="key"
        title="Recovery code as text"
        subtitle="Paste or type the code, then its 7-word key"
        onTap={() => close("codeText")}
      />
      {removable && (
        <PanelRow
          icon="delete"
          title={`Remove from this ${word}`}
          subtitle="Deletes its chats and media here. The account itself stays yours — the 12 words restore it anywhere."
          danger
          onTap={() => close("remove")}
        />
      )}
      <Text as="p">{`Checked on this ${word} only — nothing is sent anywhere.`}</Text>
    </div>
  );
}
