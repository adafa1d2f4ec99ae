/*
 * Builds the nine places of a call's control card, in three rows of three, and hands them to
 * CallControlsCard as plain descriptions with an icon, a label, a tone and an action. Six come
 * from the functions below, and the caller's `own` supplies camera, record and add. Looks are
 * worked out at each render, while the actions that need the live call look it up when tapped, so
 * a call that is gone by then is simply skipped.
 */
import { useApp } from "#ui/app-scope.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import type { ShownCall } from "../live/live-call.ts";
import { attachInCallTap } from "../notes/attach-in-call.ts";
import { openNoteOfCall } from "../notes/call-note-sheet.tsx";
import { routeIcons, showCallAudioRoutePicker } from "./audio-route-picker.tsx";
import type { CallControlSpec } from "./elements/call-control-button.tsx";
import { CallControlsCard } from "./elements/call-controls-card.tsx";

/** What each kind of call has of its own. */
interface OwnControls {
  camera: CallControlSpec;
  record: CallControlSpec;
  add: CallControlSpec;
}

interface CallControlsProps {
  call: ShownCall;
  own: (here: Place) => OwnControls;
  collapsed: boolean;
  onToggle: (collapsed: boolean) => void;
}

/** The controls of every call. A feature adds its own here. */
export function CallControls({ call, own, ...card }: CallControlsProps) {
  const here = usePlace();
  // The one thing that the controls show and the call doesn't have.
  useApp(({ calls }) => calls.routes.route);
  const { add, camera, record } = own(here);
  const rows = [
    [micControl(call, here), camera, audioControl(here)],
    [record, shareControl(call, here), add],
    [notesControl(call, here), attachControl(call, here), endControl(here)],
  ];
  const kind = call.isGroup ? "gcall" : "call";
  // An undefined control passes through, so its cell stays empty and the others keep their
  // columns. Test ids get their prefix here, also those from `own`: "mic" becomes "gcall-mic" in a
  // group and "call-mic" otherwise.
  const specOf = (spec: ReturnType<typeof notesControl>) =>
    spec && { ...spec, testId: `${kind}-${spec.testId}` };
  return <CallControlsCard rows={rows.map((row) => row.map(specOf))} {...card} />;
}

/**
 * A lost microphone comes before the muted state, so the label says "No mic" even when the user
 * had muted as well. The action is the same in all three cases.
 */
function micControl({ microphoneLost, muted }: ShownCall, { app }: Place): CallControlSpec {
  const control = { testId: "mic", action: () => app.calls.live?.devices.toggleMute() };
  if (microphoneLost) return { ...control, icon: "micOff", label: "No mic", tone: "danger" };
  return muted
    ? { ...control, icon: "micOff", label: "Mic off", tone: "on" }
    : { ...control, icon: "mic", label: "Mic", tone: "plain" };
}

function audioControl(here: Place): CallControlSpec {
  const { routes } = here.app.calls;
  const action = () => showCallAudioRoutePicker(here, routes);
  // The default output is the plain state, as the earpiece is on a phone.
  const tone = routes.route === "headset" ? "on" : "plain";
  return { testId: "audio", icon: routeIcons[routes.route], label: "Audio", tone, action };
}

/**
 * `sharingScreen` without `screenLive` means that sharing has begun but isn't live yet. The
 * control already stops it then, and its new label matters: CallControlButton ignores taps while
 * the action of the same label is under way, so "Starting…" can be tapped although "Share" is
 * still waiting.
 */
function shareControl({ screenLive, sharingScreen }: ShownCall, here: Place): CallControlSpec {
  const { calls } = here.app;
  const testId = "share";
  if (sharingScreen) {
    const control = {
      testId,
      icon: "stopScreenShare",
      action: () => calls.live?.screen.stopScreenShare(),
    } as const;
    return screenLive
      ? { ...control, label: "Stop share", tone: "on" }
      : { ...control, label: "Starting…", tone: "pending" };
  }
  const action = async () => tellOutcome(here, await calls.live?.screen.startScreenShare());
  return { testId, icon: "screenShare", label: "Share", tone: "plain", action };
}

function notesControl({ title }: ShownCall, here: Place): CallControlSpec | undefined {
  const { calls } = here.app;
  if (!calls.preferences.callToolOn("notes")) return undefined;
  // Does nothing once the call is gone, as the notes are opened by the live call's key.
  const action = () => calls.live && openNoteOfCall(here, calls.live.recordsKey, title);
  return { testId: "notes", icon: "stickyNote2", label: "Notes", tone: "plain", action };
}

function attachControl({ isGroup }: ShownCall, here: Place): CallControlSpec {
  function action(): unknown {
    // Looked up at the tap, so a chat that has come about since the last render is used.
    const chat = here.app.calls.live?.chat;
    if (chat) return attachInCallTap(here, chat);
    return showVelmuraSnack(here, isGroup ? "No chat for this group" : "No chat with this :Handle yet");
  }
  return { testId: "attach", icon: "attachFile", label: "Attach", tone: "plain", action };
}

function endControl({ app }: Place): CallControlSpec {
  return {
    testId: "end",
    icon: "callEnd",
    label: "End call",
    tone: "danger",
    action: () => app.calls.live?.end(),
  };
}
