import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import type { CallSession } from "../engine/call-session.ts";
import { addToOneToOneTap } from "../group/adding/add-to-call.tsx";
import { attachInCallTap } from "../notes/attach-in-call.ts";
import { openNoteOfCall } from "../notes/call-note-sheet.tsx";
import { recordControl } from "../records/record-controls.ts";
import { routeIcons, showCallAudioRoutePicker } from "./audio-route-picker.tsx";
import styles from "./call-parts.module.css";
import { CallControlButton, type CallControlSpec } from "./elements/call-control-button.tsx";
import { CallControlsCard } from "./elements/call-controls-card.tsx";

interface CallControlsProps {
  call: CallSession;
  collapsed: boolean;
  onToggle: (collapsed: boolean) => void;
}

/** It gives none where it isn't offered. */
type Control = (call: CallSession, here: Place) => CallControlSpec | undefined;

/** A feature adds its control here. */
const rows: Control[][] = [
  [micControl, cameraControl, audioControl],
  [recordControl, shareControl, addControl],
  [notesControl, attachControl, endControl],
];

export function CallControls({ call, ...card }: CallControlsProps) {
  const here = usePlace();
  // The one thing that the controls show and the call doesn't have.
  useApp(({ calls }) => calls.routes.route);
  if (call.phase === "incoming") return <Answers />;
  if (call.phase === "ended") return <div className={styles.noControls} />;
  const specOf = (control: Control) => {
    const spec = control(call, here);
    const { action } = spec ?? {};
    return spec && { ...spec, action: action && (() => attempt(here, action)) };
  };
  return <CallControlsCard rows={rows.map((row) => row.map(specOf))} {...card} />;
}

function Answers() {
  const here = usePlace();
  const { calls } = here.app;
  const { answering, hint } = useApp(({ calls: { answering } }) => ({
    answering: answering.answering,
    hint: answering.answeringHint,
  }));
  const accept = () => attempt(here, () => calls.answering.acceptIncomingCall());
  return (
    <div className={styles.answers}>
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

function micControl({ muted }: CallSession, { app }: Place): CallControlSpec {
  const control = { testId: "call-mic", action: () => app.calls.engine.toggleMute() };
  return muted
    ? { ...control, icon: "micOff", label: "Mic off", tone: "on" }
    : { ...control, icon: "mic", label: "Mic", tone: "plain" };
}

function cameraControl({ camOn, phase, video, videoAsked }: CallSession, { app }: Place): CallControlSpec {
  const { engine } = app.calls;
  const control = { testId: "call-camera", icon: "videocam", label: "Camera", tone: "plain" } as const;
  if (video) {
    const look = camOn
      ? control
      : ({ ...control, icon: "videocamOff", label: "Cam off", tone: "on" } as const);
    return { ...look, action: () => engine.toggleVideo() };
  }
  if (videoAsked) return { ...control, label: "Asking…", tone: "pending" };
  return { ...control, action: phase === "active" ? () => engine.requestVideoUpgrade() : undefined };
}

function audioControl(_: CallSession, here: Place): CallControlSpec {
  const { routes } = here.app.calls;
  const action = () => showCallAudioRoutePicker(here, routes);
  // The default output is the plain state, as the earpiece is on a phone.
  const tone = routes.route === "headset" ? "on" : "plain";
  return { testId: "call-audio", icon: routeIcons[routes.route], label: "Audio", tone, action };
}

function shareControl({ phase, screenLive, sharingScreen }: CallSession, here: Place): CallControlSpec {
  const { engine } = here.app.calls;
  const testId = "call-share";
  if (sharingScreen) {
    const control = { testId, icon: "stopScreenShare", action: () => engine.stopScreenShare() } as const;
    return screenLive
      ? { ...control, label: "Stop share", tone: "on" }
      : { ...control, label: "Starting…", tone: "pending" };
  }
  async function start(): Promise<void> {
    if (phase !== "active") return showVelmuraSnack(here, "Screen share works once the call is connected.");
    const failure = await engine.startScreenShare();
    if (failure && !here.gone) showVelmuraSnack(here, failure, { kind: "error" });
  }
  return { testId, icon: "screenShare", label: "Share", tone: "plain", action: start };
}

function addControl(_: CallSession, here: Place): CallControlSpec {
  const action = () => addToOneToOneTap(here);
  return { testId: "call-add", icon: "personAdd", label: "Add", tone: "plain", action };
}

function notesControl({ callId, peer }: CallSession, here: Place): CallControlSpec | undefined {
  const { calls, contacts, conversations } = here.app;
  if (!calls.preferences.callToolOn("notes")) return undefined;
  const chat = conversations.byAccount(peer);
  const action = () => openNoteOfCall(here, callId, chat ? contacts.contactDisplay(chat.contact) : "");
  return { testId: "call-notes", icon: "stickyNote2", label: "Notes", tone: "plain", action };
}

function attachControl({ peer }: CallSession, here: Place): CallControlSpec {
  function action(): unknown {
    const chat = here.app.conversations.byAccount(peer);
    return chat ? attachInCallTap(here, chat) : showVelmuraSnack(here, "No chat with this :Handle yet");
  }
  return { testId: "call-attach", icon: "attachFile", label: "Attach", tone: "plain", action };
}

function endControl(_: CallSession, { app }: Place): CallControlSpec {
  const action = () => app.calls.engine.hangUp();
  return { testId: "call-end", icon: "callEnd", label: "End call", tone: "danger", action };
}
