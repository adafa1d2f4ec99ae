/*
 * Takes the user through three steps on one page: what the move means, the new words, and typing
 * three of them back. Which step is drawn follows from two pieces of state: without a choice it is
 * the explanation, with one it is the words, and once checks is set it is the check. The words are
 * made when the PIN has matched and stay in the screen's state, so the ones shown, compared and
 * sent with the request are the same. Answers and asked places live there too, so going back to
 * the words loses neither.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { showAddPlace } from "#features/backup/screens/show-backups.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar, VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { tr } from "#ui/language/tr.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { refusalOfOwn } from "../owner/own-pin-sheet.ts";
import { showPinSheet } from "../pin/asking/pin-sheet.tsx";
import { RecoveryWords } from "../words/recovery-words.tsx";
import { YourRelay } from "../words/your-relay.tsx";
import styles from "./rotate-words-screen.module.css";
import { rotationWait } from "./rotation-wait.ts";

/**
 * Set as a whole once the PIN has matched, so there are never words here without the PIN that the
 * request needs. Nothing replaces it afterwards, because the explanation, which alone can start
 * that action, is gone as soon as it is set.
 */
interface Choice {
  pin: string;
  usePasskey: boolean;
  words: readonly string[];
}

/** Explains a move to new words, shows them, and asks for it once the user has them on paper. */
export function RotateWordsScreen({ close }: PageProps) {
  const here = usePlace();
  const { accountPin, appLock, newWords } = here.app;
  const [choice, setChoice] = useState<Choice>();
  // Held here and not reset, so the words are still open and the button below them still works
  // when the user comes back from the check.
  const [revealed, setRevealed] = useState(false);
  const [checks, setChecks] = useState(false);
  // The function itself is handed over, not its result, so React keeps the first draw of places.
  // Drawing them on each render would change the questions while the user types.
  const [asked] = useState(threePlaces);
  // What was typed stays while the user looks at the words again.
  const [typed, setTyped] = useState(["", "", ""]);

  // Asks for the PIN and makes the words only afterwards. The sheet's callback leaves the matching
  // PIN in the outer variable, from which the choice is built once the sheet is done.
  const begin = useAction(async (usePasskey: boolean) => {
    let pin: string | undefined;
    const known = await showPinSheet(here, "Your Velmura PIN", {
      message: "The PIN stays the same digits. It is needed to move your account.",
      length: appLock.pinDigits,
      // Passed as a function, so the time left can be read again whenever it is needed instead of
      // staying at its value from the opening.
      lockoutMs: () => appLock.pinLockoutRemainingMs,
      onSubmit: async (typed) => {
        // Wrong ones count here too, or this would be the place to guess it.
        const mismatch = "That is not your Velmura PIN.";
        const refusal = await refusalOfOwn(here.app, typed, mismatch);
        // Only this match puts the PIN into the outer variable; the refusal asked for above just
        // supplies a text.
        if (await accountPin.pinMatchesHere(typed)) pin = typed;
        // Without a match there is always a text to give: the refusal if there was one, else the
        // mismatch. Passing the first check alone is therefore not enough.
        return pin === undefined ? (refusal ?? mismatch) : undefined;
      },
    });
    // The page may have gone while the sheet was open, and then no words are made. The test of the
    // PIN also narrows its type to a string for the choice.
    if (known && pin && !here.gone) setChoice({ pin, usePasskey, words: newWords.newWordsForRotation() });
  });

  return (
    <PageScaffold column="words" appBar={<VelmuraAppBar title="Move to new recovery words" />}>
      <div className={styles.page}>
        {!choice && <Explanation busy={begin.busy} begin={begin.run} />}
        {choice && !checks && (
          <>
            <Text as="h2">Your new recovery words</Text>
            <Text as="p">
              Write these down and keep them somewhere safe and offline. They replace your old 12 words once
              the move finishes.
            </Text>
            <RecoveryWords
              words={choice.words}
              revealed={revealed}
              onReveal={() => setRevealed(true)}
              revealTitle={tr("recovery_reveal")}
              revealHint={tr("recovery_watch")}
            />
            <YourRelay />
            <VelmuraButton
              label="I have written them down"
              onPressed={revealed ? () => setChecks(true) : undefined}
              testId="rotate-written"
            />
          </>
        )}
        {choice && checks && (
          <Check
            choice={choice}
            asked={asked}
            typed={typed}
            setTyped={setTyped}
            back={() => setChecks(false)}
            close={() => close()}
          />
        )}
      </div>
    </PageScaffold>
  );
}

/**
 * Both buttons start the same action and differ only in the flag they pass, so while it runs the
 * first shows as busy and the second loses its handler.
 */
function Explanation({ busy, begin }: { busy: boolean; begin: (usePasskey: boolean) => void }) {
  const { word } = usePlace().app.program.platform.device;
  const { conducts, lane, hasProfile, hasPasskey } = useApp(({ accountPin, newWords, zidure }) => ({
    conducts: [...zidure.communities.memberships.mine.values()].some(Membership.isConductor),
    lane: newWords.rotationLaneHere,
    hasProfile: zidure.profile.myVoice !== undefined,
    hasPasskey: accountPin.pinRecoverySet,
  }));
  // Any lane but "fast" is told as 7 days. With "fast", the text says 24 hours and no passkey is
  // offered, as 72 hours would be slower. Otherwise the passkey button appears too, provided that
  // recovery by passkey is set up.
  const isFast = lane === "fast";
  return (
    <>
      <Text as="h2">Move to new recovery words</Text>
      <Text as="p">If someone may have seen your 12 words, move your account to new ones.</Text>
      <ul>
        <Text as="li">You get new 12 words. Your account, chats, contacts and groups stay.</Text>
        <Text as="li">The old 12 words then open nothing, here or for your contacts.</Text>
        {conducts && (
          <Text as="li">Whoever has seen them can still run the communities that you have founded.</Text>
        )}
        <Text as="li">
          {isFast
            ? "It finishes in 24 hours. Until then, any of your other devices can stop it."
            : "It finishes in 7 days, because this device joined your account less than 3 days ago. Until then, any of your other devices can stop it."}
        </Text>
        <Text as="li">{`Keep this ${word} and your old 12 words until it is done.`}</Text>
        <Text as="li">Your contacts are told you moved, and your safety number changes.</Text>
        {hasProfile && (
          <Text as="li">
            Your profile moves to the new words too. For about three days after the move you cannot post as it
            or read its message requests.
          </Text>
        )}
        <Text as="li">Afterwards, print a new Recovery code and write down your new Lost-device code.</Text>
      </ul>
      <BackupsFirst />
      <VelmuraButtonBar>
        <VelmuraButton label="Continue" busy={busy} onPressed={() => begin(false)} testId="rotate-continue" />
        {!isFast && hasPasskey && (
          <VelmuraButton
            kind="secondary"
            label="Use my passkey: 72 hours"
            onPressed={busy ? undefined : () => begin(true)}
            testId="rotate-passkey"
          />
        )}
      </VelmuraButtonBar>
    </>
  );
}

/** The next backup carries what opens those from before. Without a place, there is none. */
function BackupsFirst() {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  // Either a place that is on or a note from the organisation's rule is enough to keep this card
  // away; it shows only when both are lacking.
  const hasNone = useApp(
    ({ backups: { orgRule, places } }) => places.placesOn.length === 0 && orgRule.note === undefined,
  );
  if (!hasNone) return null;
  return (
    <GlassCard inset={14} radius={9}>
      <div className={styles.first} role="status">
        <Text as="p">
          {`After this, your old backups open on this ${word} alone, and no new ones are made. Add a place for them first.`}
        </Text>
        <VelmuraRowAction label="Add a place" onTap={() => showAddPlace(here)} />
      </div>
    </GlassCard>
  );
}

interface CheckProps {
  choice: Choice;
  /** Which words are typed back. */
  asked: readonly number[];
  /**
   * Runs parallel to the asked places, not to the twelve words: if places 2, 5 and 11 are asked,
   * the answer for place 5 is at index 1.
   */
  typed: readonly string[];
  setTyped: (typed: string[]) => void;
  back: () => void;
  close: () => void;
}

/**
 * Compares the three answers with the chosen words and sends the request. It keeps no answers of
 * its own, since it is unmounted whenever the user looks at the words again.
 */
function Check({ choice, asked, typed, setTyped, back, close }: CheckProps) {
  const here = usePlace();
  const lang = useLang();
  const { newWords } = here.app;
  // Places count from 0, while the labels add 1. With 1, 4 and 10 asked, the first answer must
  // equal the second word of the list. Spaces around an answer and its capitals are ignored, but
  // the list's words are compared as they are, so they have to be in lower case.
  const isRight = asked.every((place, index) => typed[index]?.trim().toLowerCase() === choice.words[place]);

  const send = useAction(async () => {
    const { pin, usePasskey, words } = choice;
    const problem = await newWords.requestRotation(words, pin, { usePasskey });
    // The request has been made by now, whether or not the page is still there; only the telling
    // is left out.
    if (here.gone) return;
    // After a problem the page stays open with the answers in place, so the user can send again.
    if (problem) return showVelmuraSnack(here, problem, { kind: "error" });
    // The lane of the move that is now pending comes first, since it is the one that counts. Only
    // if none is known here is it worked out from the user's choice: "passkey" if that was picked,
    // else the lane of this device.
    const lane = newWords.rotationPending?.lane ?? (usePasskey ? "passkey" : newWords.rotationLaneHere);
    const told =
      "Your account moves to the new words in {0}, unless it is stopped. Keep them safe: the old ones work until then.";
    close();
    showVelmuraSnack(here, [told, rotationWait(lane, lang)], { kind: "success" });
  });

  return (
    <div className={styles.check}>
      <Text as="h2">Check three of them</Text>
      <Text as="p">
        Type these words from your new list, so a mistake is found now and not when you need them.
      </Text>
      {asked.map((place, index) => (
        <div key={place} className={styles.word}>
          {/* The field has the same name for screen readers. */}
          <Text aria-hidden slots={[place + 1]}>
            {"Word {0}"}
          </Text>
          <TextField
            name={["Word {0}", place + 1]}
            value={typed[index] ?? ""}
            onChange={(text) => setTyped(typed.with(index, text))}
            autofocus={index === 0}
            plain
            testId={`rotate-word-${index}`}
          />
        </div>
      ))}
      <VelmuraButtonBar>
        <VelmuraButton
          label="Move my account"
          busy={send.busy}
          onPressed={isRight ? send.run : undefined}
          testId="rotate-send"
        />
        <VelmuraButton
          kind="secondary"
          label="Show the words again"
          onPressed={send.busy ? undefined : back}
        />
      </VelmuraButtonBar>
    </div>
  );
}

/** Of the twelve words, in their order. */
function threePlaces(): number[] {
  // A set, so that a place drawn twice counts once and the loop goes on until three differ. For
  // example, the bytes 254, 27, 3, 40 and 23 give: dropped, 3, 3 again, 4 and 11. The user is then
  // asked for words 4, 5 and 12.
  const places = new Set<number>();
  while (places.size < 3) {
    const [byte = 0] = randomBytes(1);
    // 252 is a multiple of 12, so that no place comes more often.
    if (byte < 252) places.add(byte % 12);
  }
  // Needs the comparison by number, because the default sort compares as text and would put 10
  // before 2.
  return [...places].sort((a, b) => a - b);
}
