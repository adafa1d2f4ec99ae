/*
 * Takes the user from a form to a summary card and then to a saved profile. Typed text lives in
 * `changed` and `asked`, laid over the known record `voice`, and is mirrored into `begun` for a
 * later visit. Save on the form only turns to the card; Next there runs `next`, which calls `save`
 * to create or update the profile. A refusal returns to the form with its text, and success calls
 * `onDone`. Meanwhile a forced look-up may find an existing profile and switch straight to the
 * card.
 */
import { type RefObject, useEffect, useState } from "react";
import { EnterWordsAction } from "#features/security/new-words/enter-words-action.tsx";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChangedForm } from "#ui/use-changed-form.ts";
import { useNoWayBack } from "#ui/use-way-back.ts";
import { VoiceAvatar, voiceStarter } from "../../avatars/voice-avatar.tsx";
import { Labelled } from "../../elements/forms/labelled.tsx";
import { V4PrimaryButton } from "../../elements/forms/v4-buttons.tsx";
import { V4Step } from "../../elements/pages/step.tsx";
import { needsNewWords } from "../../service/refusal-texts.ts";
import { HandleStatus } from "./handle-status.tsx";
import styles from "./profile-setup.module.css";
import { useHandleCheck } from "./use-handle-check.ts";

export interface BegunProfile {
  readonly handle?: string;
  readonly name?: string;
  readonly dm?: boolean;
}

interface V4ProfileSetupProps {
  onDone: () => void;
  /** Where what was typed waits for a user who goes back, and comes again. */
  begun?: RefObject<BegunProfile>;
}

/** Makes the user's @handle, or changes the name that stands beside it: a form, and a card to look it over. */
export function V4ProfileSetup({ onDone, begun }: V4ProfileSetupProps) {
  const here = usePlace();
  const { profile } = here.app.zidure;
  const { isBehind, voice } = useApp(({ newWords, zidure }) => ({
    isBehind: newWords.keysOutdated,
    voice: zidure.profile.myVoice,
  }));
  const [{ handle: typed = "", ...typedBeside }] = useState<BegunProfile>(() => begun?.current ?? {});
  const [changed, setChanged] = useState<Omit<BegunProfile, "handle">>(typedBeside);
  // An object and not a string, because useHandleCheck compares identity: a new object with the
  // same handle makes it ask again.
  const [asked, setAsked] = useState({ handle: typed });
  const [isSummary, setSummary] = useState(voice !== undefined);
  const [error, setError] = useState<string>();
  // Nothing is asked once there is a profile or while the card shows. The hook then answers
  // malformed, so `isComplete` has to accept a known `voice` without looking at the check.
  const check = useHandleCheck(voice || isSummary ? undefined : asked);
  // Only a missing field falls back to the record. With the title Mira and nothing typed the name
  // is Mira, but an emptied field stays empty and the form is incomplete.
  const { dm = voice?.dm ?? false, name = voice?.title ?? "" } = changed;
  const handle = voice?.handle ?? asked.handle;
  const isComplete =
    name.trim() !== "" && (voice !== undefined || check.state === "free" || check.state === "unknown");

  useEffect(() => {
    if (begun) begun.current = { ...changed, handle: asked.handle };
  }, [asked, begun, changed]);

  // Only the service knows of a profile from another device, or from a try without an answer. What was typed meanwhile was for a new one.
  useEffect(() => {
    async function look(): Promise<void> {
      // Forced, because after an earlier look-up `myVoiceLoaded` would have this one answered from
      // memory.
      if (profile.myVoice || !(await profile.loadMyVoice({ force: true }))) return;
      setChanged({});
      setSummary(true);
    }
    // Waits while the keys are outdated, and runs again once `isBehind` turns false.
    if (!isBehind) here.app.aside("zidure_profile_fail", look());
  }, [here, isBehind, profile]);

  function write(handle: string): void {
    setAsked({ handle });
    setError(undefined);
  }

  const next = useAction(async () => {
    setError(undefined);
    const refusal = await save();
    // With the place gone, no form is left to show the outcome, so it is told from here and
    // `onDone` isn't called.
    if (here.gone) return tellOutcome(here, refusal);
    if (refusal === undefined) return onDone();
    setError(refusal);
    setSummary(false);
    // The fresh object drops the earlier answer, so a handle that was free before and got taken
    // meanwhile is checked anew.
    setAsked({ handle });
  });

  // The page can't be left while the profile is being made: somebody who did would have a public name all the same, and nobody would tell them.
  useNoWayBack(next.busy);
  const isTyped =
    name !== (voice?.title ?? "") || dm !== (voice?.dm ?? false) || (!voice && asked.handle !== "");
  useChangedForm(isTyped && !next.busy);

  async function save(): Promise<string | undefined> {
    // Asks the live record and not the rendered `voice`, as a look-up may have brought a profile
    // since.
    const mine = profile.myVoice;
    if (!mine) {
      const refusal = await profile.createVoice(handle, name, "", voiceStarter);
      // It turned out that the user has a profile already.
      if (refusal !== undefined && profile.myVoice) setChanged({});
      // Creating doesn't carry `dm`, so turning requests on takes a second call. If that one is
      // refused the profile exists already, and the next try goes through the update below.
      return refusal ?? (dm ? profile.updateVoice(true) : undefined);
    }
    const isChanged = name.trim() !== mine.title || dm !== (mine.dm ?? false);
    // Passes `changed` and not the shown values: an untouched field stays undefined, and
    // updateVoice fills it from the record it has just looked up. With only `dm` switched, a title
    // changed on another device survives.
    return isChanged ? profile.updateVoice(changed.dm, { title: changed.name }) : undefined;
  }

  const refusal = isBehind ? needsNewWords : error;
  const problem = refusal && (
    <div className={styles.problem}>
      <Text as="p" role="alert" className={styles.error} data-testid="v4-profile-err">
        {refusal}
      </Text>
      <EnterWordsAction />
    </div>
  );
  // Both screens draw on the same state, so Edit and Save move between them without losing what
  // was typed.
  if (isSummary)
    return (
      <V4Step
        title={voice ? "Your profile is reserved" : "Your profile"}
        help={
          voice
            ? "Search does not list it until your first public post."
            : "Check it, then Next reserves your @handle. Search does not list it until your first public post."
        }
        end={
          <>
            {problem}
            <V4PrimaryButton label="Next" onPressed={next.run} busy={next.busy} testId="v4-profile-next" />
          </>
        }
      >
        <div className={styles.card} data-testid="v4-profile-summary">
          <VoiceAvatar pav={voice?.pav ?? voiceStarter} size={52} />
          <div className={styles.who}>
            <Text verbatim as="strong">
              {name.trim()}
            </Text>
            <Text verbatim>{PublicEcho.display({ kind: "voice", handle })}</Text>
          </div>
          <TextButton
            label="Edit"
            onPressed={next.busy ? undefined : () => setSummary(false)}
            testId="v4-profile-edit"
          />
        </div>
      </V4Step>
    );
  // Save stays off until `isComplete`. The handle field drops what the rule forbids as it is
  // typed: "Mira Solen!" becomes "mirasolen".
  return (
    <V4Step
      title="Create your profile"
      help="Your public name in Zidure. Search does not list it until your first public post."
      end={
        <>
          {problem}
          <V4PrimaryButton
            label="Save"
            onPressed={isComplete ? () => setSummary(true) : undefined}
            testId="v4-profile-save"
          />
        </>
      }
    >
      <Labelled label="Display name">
        <TextField
          name="Display name"
          hint="Mira Solen"
          value={name}
          onChange={(name) => setChanged({ ...changed, name })}
          maxLength={48}
          capitalization="words"
          autofocus
          testId="v4-profile-name"
        />
      </Labelled>
      <Labelled label="@handle">
        <TextField
          name="@handle"
          hint="mirasolen"
          leading={<Text verbatim>@</Text>}
          value={handle}
          onChange={write}
          limit={(_, typed) => typed.toLowerCase().replace(/[^a-z0-9_]/g, "")}
          maxLength={24}
          plain
          readOnly={voice !== undefined}
          testId="v4-profile-handle"
        />
      </Labelled>
      {voice ? (
        <Text as="p" className={styles.note}>
          Your @handle is reserved and cannot change.
        </Text>
      ) : (
        handle && <HandleStatus handle={handle} check={check} onPick={write} />
      )}
      <VelmuraSwitchTile
        title="Message requests"
        subtitle="People who follow you can ask to talk in Velmura. Each request waits in Notifications for you to choose."
        value={dm}
        onChanged={(dm) => setChanged({ ...changed, dm })}
        contentPadding="8px 0"
        testId="v4-profile-dm"
      />
    </V4Step>
  );
}
