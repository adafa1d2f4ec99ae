/*
 * Draws the form in which the user makes or edits their public profile, once as a full page with
 * topics and once as a sheet without them. Both call useVoiceForm and hand its result down, so the
 * fields, the photo and the save button work on one draft and share its busy states. Edits go up
 * through `change` as partial updates, `save.run` starts the save, and a refusal comes back as
 * `error` below the fields. Whether `myVoice` exists decides between the wording for a new profile
 * and that for an existing one.
 */
import { type ReactNode, useEffect, useRef } from "react";
import type { PageProps } from "#core/pages.ts";
import { EnterWordsAction } from "#features/security/new-words/enter-words-action.tsx";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { ScallopFrame } from "#ui/avatars/scallop.tsx";
import { TextButton, VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { VoiceAvatar } from "../../avatars/voice-avatar.tsx";
import { Labelled } from "../../elements/forms/labelled.tsx";
import { V4TopicGrid } from "../../elements/topics/topic-grid.tsx";
import { useVoiceForm } from "./use-voice-form.ts";
import styles from "./voice-editor.module.css";

type Form = ReturnType<typeof useVoiceForm>;

/** The user's @handle on a page, with their topics. */
export function VoiceEditPage({ close }: PageProps) {
  // Called here and not in Fields or SaveButton: each call would have a draft of its own, and the
  // button would save something other than what was typed.
  const edited = useVoiceForm({ withTopics: true, close });
  const voice = useApp(({ zidure }) => zidure.profile.myVoice);
  // While a save runs, Cancel gets no handler, so the page can't be left by it before the outcome
  // is known.
  const bar = (
    <header className={styles.bar}>
      <TextButton
        label="Cancel"
        onPressed={edited.save.busy ? undefined : () => close()}
        testId="voice-edit-cancel"
      />
      <Text as="h1" maxLines={1}>
        {voice ? "Edit profile" : "Create your profile"}
      </Text>
    </header>
  );
  return (
    <PageScaffold
      appBar={bar}
      bottomBar={
        <div className={styles.foot}>
          <SaveButton edited={edited} />
        </div>
      }
    >
      <div className={styles.form} data-testid="voice-edit-page">
        <Fields edited={edited} />
      </div>
    </PageScaffold>
  );
}

/** The user's @handle in a sheet, without their topics. */
export function VoiceEditSheet({ close }: PageProps) {
  // The corner button goes through `leave`, which may be missing, while the form itself gets
  // `close`. During a save the `||` stops before `leave`, and a press does nothing.
  const { leave } = usePlace();
  const edited = useVoiceForm({ withTopics: false, close });
  const voice = useApp(({ zidure }) => zidure.profile.myVoice);
  return (
    <div className={styles.form}>
      <div className={styles.title}>
        <Text as="h2">{voice ? "Edit your profile" : "Create your profile"}</Text>
        <SheetCloseButton close={() => edited.save.busy || leave?.()} />
      </div>
      <Fields edited={edited} />
      <SaveButton edited={edited} />
    </div>
  );
}

function SaveButton({ edited: { pick, save } }: { edited: Form }) {
  const has = useApp(({ zidure }) => zidure.profile.myVoice !== undefined);
  return (
    <VelmuraButtonBar>
      <VelmuraButton
        label={has ? "Save" : "Create your profile"}
        icon={has ? "check" : "recordVoiceOver"}
        // A photo that is still being prepared would be left out.
        busy={save.busy || pick.busy}
        onPressed={save.run}
        testId="voice-save"
      />
    </VelmuraButtonBar>
  );
}

function Fields({ edited: { change, error, form, pick, save } }: { edited: Form }) {
  const voice = useApp(({ zidure }) => zidure.profile.myVoice);
  // Fills the {0} in the sentence about where the topics stay.
  const { word } = useAppState().program.platform.device;
  // An empty `topics` is still truthy, so somebody who has unticked the last one keeps the grid.
  // It is left out when the form has no topics at all.
  const { bio, handle, name, requests, topics } = form;
  // Each input is held still during a save in its own way: text fields turn read-only, the photo
  // loses its handler, and the switch and the topics drop the change in `busy || change(…)`.
  const { busy } = save;
  // The handle can be typed while there is no profile yet, and is plain text afterwards. What
  // isn't an ASCII letter, a digit or _ is taken out: "ana-b!" becomes "anab".
  return (
    <>
      <Text as="p" className={styles.note}>
        A profile is one public name people can follow. It is optional: in every community you keep your
        wave-mark, and you choose each time whether to post as your profile.
      </Text>
      <Avatar form={form} pick={busy ? undefined : pick.run} />
      {voice ? (
        <Text verbatim className={styles.handle} data-testid="voice-handle-fixed">
          {PublicEcho.display(voice)}
        </Text>
      ) : (
        <Labelled label="Handle">
          <TextField
            name="Handle"
            leading={<Text verbatim>@</Text>}
            value={handle}
            onChange={(handle) => change({ handle })}
            limit={(_, typed) => typed.replace(/[^A-Za-z0-9_]/g, "")}
            maxLength={24}
            plain
            readOnly={busy}
            testId="voice-handle"
          />
          <Text as="p" className={styles.note}>
            3–24 letters, digits or _
          </Text>
        </Labelled>
      )}
      <Labelled label="Display name">
        <TextField
          name="Display name"
          value={name}
          onChange={(name) => change({ name })}
          maxLength={48}
          capitalization="words"
          readOnly={busy}
          testId="voice-name"
        />
      </Labelled>
      <Labelled label="Bio (optional)">
        <TextField
          name="Bio (optional)"
          value={bio}
          onChange={(bio) => change({ bio })}
          maxLines={2}
          maxLength={140}
          capitalization="sentences"
          readOnly={busy}
          testId="voice-bio"
        />
      </Labelled>
      <VelmuraSwitchTile
        title="Message requests"
        subtitle="People who follow your profile can ask to talk in Velmura. You see each request under Notifications and choose."
        value={requests}
        onChanged={(requests) => busy || change({ requests })}
        contentPadding="4px 0"
        testId="voice-dm"
      />
      {topics && (
        <>
          <Text as="h2" className={styles.heading} data-testid="voice-topics-head">
            Your topics
          </Text>
          <V4TopicGrid
            codes={topics}
            onChange={(topics) => busy || change({ topics })}
            testId="v4-edit-topic"
          />
          <Text as="p" className={styles.note} slots={[[word]]}>
            {"Your topics stay on this {0} and in your backup."}
          </Text>
        </>
      )}
      <Text as="p" className={styles.consent} data-testid="voice-consent-line">
        Your profile is public. Only what you post as your @handle is connected to it. A photo you choose is
        public too.
      </Text>
      {error && <Refusal why={error} />}
    </>
  );
}

/** Why the profile wasn't taken. This stands below all fields, while the button is always in sight, so it scrolls into view. */
function Refusal({ why }: { why: string }) {
  const place = useRef<HTMLDivElement>(null);
  // With no dependencies this runs when the refusal appears, not when its text changes while it
  // stands. "nearest" moves the page no further than needed, and not at all if the refusal is
  // already in sight.
  useEffect(() => {
    place.current?.scrollIntoView({ block: "nearest" });
  }, []);
  return (
    <div ref={place} role="alert">
      <Text as="p" className={styles.error}>
        {why}
      </Text>
      <EnterWordsAction />
    </div>
  );
}

function Avatar({ form, pick }: Pick<Form, "form"> & { pick: (() => void) | undefined }) {
  const lang = useLang();
  const voice = useApp(({ zidure }) => zidure.profile.myVoice);
  const { pav, photo } = form;
  // Goes by the avatar of the existing profile, not by a photo picked just now, so the label stays
  // the same until the profile itself has one.
  const label = voice?.avatar ? "Choose another photo" : "Choose an avatar";
  let face: ReactNode = <VoiceAvatar pav={pav} id={voice?.id} avatar={voice?.avatar} size={56} />;
  // A photo in the draft takes the place of the present avatar. If its bytes can't be drawn, the
  // fallback gets `pav` alone, without the id and avatar, so the old picture doesn't pass for the
  // new one.
  if (photo)
    face = (
      <ScallopFrame size={56}>
        <BytesPicture bytes={photo} broken={<VoiceAvatar pav={pav} size={56} />} />
      </ScallopFrame>
    );
  return (
    <div className={styles.avatar}>
      <button
        type="button"
        className={styles.face}
        aria-label={lang.tx(label)}
        data-testid="voice-avatar"
        onClick={pick}
      >
        {face}
      </button>
      <TextButton label={label} onPressed={pick} testId="voice-avatar-pick" />
    </div>
  );
}
