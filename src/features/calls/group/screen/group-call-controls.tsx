/*
 * Gives the shared call controls the buttons that a group call makes for itself: camera, record
 * and add. They are built from the call's state and the place they act from, and nothing is
 * remembered here between renderings.
 */
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { groupRecordControl } from "../../recordings/record-controls.ts";
import { CallControls } from "../../screen/controls.tsx";
import type { CallControlSpec } from "../../screen/elements/call-control-button.tsx";
import { addToGroupCallTap } from "../adding/add-to-call.tsx";
import type { ShownGroupCall } from "../call/shown-group-call.ts";

interface GroupCallControlsProps {
  call: ShownGroupCall;
  collapsed: boolean;
  onToggle: (collapsed: boolean) => void;
}

export function GroupCallControls(props: GroupCallControlsProps) {
  const own = (here: Place) =>
    ({
      camera: cameraControl(props.call, here),
      record: groupRecordControl(here),
      add: {
        testId: "add",
        icon: "personAdd",
        label: "Add",
        tone: "plain",
        action: () => addToGroupCallTap(here),
      },
    }) as const;
  return <CallControls {...props} own={own} />;
}

function cameraControl({ cameraBusy, cameraOn }: ShownGroupCall, here: Place): CallControlSpec {
  const testId = "camera";
  // Without an action a tap can't ask for a second change while the first is still under way.
  if (cameraBusy) return { testId, icon: "videocam", label: "Starting…", tone: "pending" };
  // Asks for the opposite of what was last drawn: with cameraOn true it calls setCamera(false).
  // The result goes to tellOutcome.
  const action = async () => tellOutcome(here, await here.app.calls.group.setCamera(!cameraOn));
  return cameraOn
    ? { testId, action, icon: "videocam", label: "Camera", tone: "on" }
    : { testId, action, icon: "videocamOff", label: "Video off", tone: "plain" };
}
