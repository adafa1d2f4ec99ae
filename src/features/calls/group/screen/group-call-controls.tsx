import { seriesKey } from "#records/calls/call-recording.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { attachInCallTap } from "../../notes/attach-in-call.ts";
import { openNoteOfCall } from "../../notes/call-note-sheet.tsx";
import { groupRecordControl } from "../../records/record-controls.ts";
import { routeIcons, showCallAudioRoutePicker } from "../../screen/audio-route-picker.tsx";
import type { CallControlSpec } from "../../screen/elements/call-control-button.tsx";
import { CallControlsCard } from "../../screen/elements/call-controls-card.tsx";
import { addToGroupCallTap } from "../adding/add-to-call.tsx";
import type { ShownCall } from "./shown-call.ts";

/** It gives none where it isn't offered. */
type Control = (call: ShownCall, here: Place) => CallControlSpec | undefined;

/** A feature adds its control here. */
const rows: Control[][] = [
  [micControl, cameraControl, audioControl],
  [groupRecordControl, shareControl, addControl],
  [notesControl, attachControl, endControl],
];

interface GroupCallControlsProps {
  call: ShownCall;
  collapsed: boolean;
  onToggle: (collapsed: boolean) => void;
}

export function GroupCallControls({ call, ...card }: GroupCallControlsProps) {
  const here = usePlace();
  // The one thing that the controls show and the call doesn't have.
  useApp(({ calls }) => calls.routes.route);
  const specOf = (control: Control) => {
    const spec = control(call, here);
    const { action } = spec ?? {};
    return spec && { ...spec, action: action && (() => attempt(here, action)) };
  };
  return <CallControlsCard rows={rows.map((row) => row.map(specOf))} {...card} />;
}

function micControl({ muted }: ShownCall, { app }: Place): CallControlSpec {
  const control = { testId: "gcall-mic", action: () => app.calls.group.toggleMute() };
  return muted
    ? { ...control, icon: "micOff", label: "Mic off", tone: "on" }
    : { ...control, icon: "mic", label: "Mic", tone: "plain" };
}

function cameraControl({ cameraBusy, cameraOn }: ShownCall, here: Place): CallControlSpec {
  const testId = "gcall-camera";
  if (cameraBusy) return { testId, icon: "videocam", label: "Starting…", tone: "pending" };
  const action = async () => tell(here, await here.app.calls.group.setCamera(!cameraOn));
  return cameraOn
    ? { testId, action, icon: "videocam", label: "Camera", tone: "on" }
    : { testId, action, icon: "videocamOff", label: "Video off", tone: "plain" };
}

function audioControl(_: ShownCall, here: Place): CallControlSpec {
  const { routes } = here.app.calls;
  const action = () => showCallAudioRoutePicker(here, routes);
  const tone = routes.route === "headset" ? "on" : "plain";
  return { testId: "gcall-audio", icon: routeIcons[routes.route], label: "Audio", tone, action };
}

function shareControl({ screenLive, sharingScreen }: ShownCall, here: Place): CallControlSpec {
  const { group } = here.app.calls;
  const testId = "gcall-share";
  if (sharingScreen) {
    const control = { testId, icon: "stopScreenShare", action: () => group.stopScreenShare() } as const;
    return screenLive
      ? { ...control, label: "Stop share", tone: "on" }
      : { ...control, label: "Starting…", tone: "pending" };
  }
  const action = async () => tell(here, await group.startScreenShare(), "error");
  return { testId, icon: "screenShare", label: "Share", tone: "plain", action };
}

function addControl(_: ShownCall, here: Place): CallControlSpec {
  const action = () => addToGroupCallTap(here);
  return { testId: "gcall-add", icon: "personAdd", label: "Add", tone: "plain", action };
}

function notesControl(_: ShownCall, here: Place): CallControlSpec | undefined {
  const { calls } = here.app;
  if (!calls.preferences.callToolOn("notes")) return undefined;
  async function action(): Promise<void> {
    const { cid, gid } = calls.group;
    if (gid !== undefined && cid !== undefined)
      await openNoteOfCall(here, seriesKey(gid, cid), calls.groupSurface.groupCallName);
  }
  return { testId: "gcall-notes", icon: "stickyNote2", label: "Notes", tone: "plain", action };
}

function attachControl(_: ShownCall, here: Place): CallControlSpec {
  function action(): unknown {
    const { calls, groups } = here.app;
    const chat = groups.groupConvo(calls.group.gid ?? "");
    return chat ? attachInCallTap(here, chat) : showVelmuraSnack(here, "No chat for this group");
  }
  return { testId: "gcall-attach", icon: "attachFile", label: "Attach", tone: "plain", action };
}

function endControl(_: ShownCall, { app }: Place): CallControlSpec {
  const action = () => app.calls.group.leave();
  return { testId: "gcall-end", icon: "callEnd", label: "End call", tone: "danger", action };
}

function tell(here: Place, failure: string | undefined, kind: "info" | "error" = "info"): void {
  if (failure && !here.gone) showVelmuraSnack(here, failure, { kind });
}
