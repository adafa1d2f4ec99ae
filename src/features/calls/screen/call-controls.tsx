/*
 * Chooses the buttons under a call between two by its phase: answer or decline while it rings,
 * nothing once it has ended, and the shared controls otherwise. To those it adds camera, recording
 * and adding a person. The camera's button has two jobs, toggling the picture in a video call and
 * asking for video in a voice call.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { noAnswerYet } from "#ui/gestures/no-click-yet.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { focusGround } from "#ui/reach.tsx";
import { Text } from "#ui/text/text.tsx";
import type { CallSession } from "../engine/call-session.ts";
import { addToOneToOneTap } from "../group/adding/add-to-call.tsx";
import type { ShownCall } from "../live/live-call.ts";
import { recordControl } from "../recordings/record-controls.ts";
import styles from "./call-parts.module.css";
import { CallControls } from "./controls.tsx";
import { CallControlButton, type CallControlSpec } from "./elements/call-control-button.tsx";

interface ControlsOfTwoProps {
  call: CallSession;
  shown: ShownCall;
  collapsed: boolean;
  onToggle: (collapsed: boolean) => void;
}

/** For a call between two. */
export function ControlsOfTwo({ call, shown, ...card }: ControlsOfTwoProps) {
  if (call.phase === "incoming") return <Answers />;
  if (call.phase === "ended") return <div className={styles.noControls} />;
  // A function of the place, because the actions need one to show their messages and sheets in.
  const own = (here: Place) =>
    ({
      camera: cameraControl(call, here),
      record: recordControl(call, here),
      add: {
        testId: "add",
        icon: "personAdd",
        label: "Add",
        tone: "plain",
        action: () => addToOneToOneTap(here),
      },
    }) as const;
  return <CallControls call={shown} own={own} {...card} />;
}

/**
 * Answering takes the buttons away. Whoever did it by keys then has the cursor on the call, and not nowhere. "End call" may lie where
 * "Accept" was, and is not for a second tap there.
 */
function answersRef(answers: HTMLElement | null): () => void {
  // This function stands outside the component so that it stays the same ref on each render. An
  // inline one would be cleaned up and run again whenever the hint changes, and could move the
  // cursor while the call still rings.
  noAnswerYet(answers);
  const screen = answers?.closest("section");
  const controls = answers?.parentElement ?? null;
  // React runs this before it takes the buttons out of the page, so the focused element can still
  // be found among them. The parent is guarded because the next controls appear there. Focus moves
  // only if it was on an answer button.
  return () => {
    noAnswerYet(controls);
    if (screen && answers?.contains(document.activeElement)) focusGround(screen);
  };
}

/**
 * While an answer is under way, Accept has no action, so a second tap can't accept twice. Decline
 * keeps its action throughout.
 */
function Answers() {
  const { calls } = useAppState();
  const { answering, hint } = useApp(({ calls: { answering } }) => ({
    answering: answering.answering,
    hint: answering.answeringHint,
  }));
  const accept = () => calls.answering.acceptIncomingCall();
  return (
    <div ref={answersRef} data-unasked className={styles.answers}>
      <CallControlButton
        big
        icon="callEnd"
        label="Decline"
        tone="danger"
        testId="call-decline-btn"
        action={() => calls.engine.reject()}
      />
      <div className={styles.answer}>
        <CallControlButton
          big
          icon="call"
          testId="call-accept-btn"
          {...(answering
            ? { label: "Answering…", tone: "pending" }
            : { label: "Accept", tone: "on", action: accept })}
        />
        {hint && (
          <Text className={styles.hint} data-testid="call-answer-hint">
            {hint}
          </Text>
        )}
      </div>
    </div>
  );
}

/**
 * Builds the camera button from the call's state at this render; a missing `action` leaves nothing
 * to run.
 */
function cameraControl(call: CallSession, here: Place): CallControlSpec {
  const { engine } = here.app.calls;
  const { cameraBusy, cameraOn, phase, video, videoAsked } = call;
  const control = { testId: "camera", icon: "videocam", label: "Camera", tone: "plain" } as const;
  if (video) {
    // A busy camera looks like one that is on: with `cameraOn` false and `cameraBusy` true the
    // label stays "Camera", and "Cam off" comes only when both are false.
    const look =
      cameraOn || cameraBusy
        ? control
        : ({ ...control, icon: "videocamOff", label: "Cam off", tone: "on" } as const);
    return { ...look, action: async () => tellOutcome(here, await engine.toggleVideo()) };
  }
  // Without an action here, a tap can't send a second request while the first is open.
  if (videoAsked) return { ...control, label: "Asking…", tone: "pending" };
  // Video can be asked for only in the active phase; before that the button shows but does
  // nothing.
  return {
    ...control,
    action: phase === "active" ? () => engine.live?.upgrade.requestVideoUpgrade() : undefined,
  };
}
