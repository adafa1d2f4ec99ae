/*
 * Shows the running group call in the shared call frame and ties it to the app's call surface. The
 * outer component follows the shown call and closes with it; the inner one holds what belongs to a
 * single call: the pin, the full stage, the folded controls and the controls that a tap brings
 * back. At each rendering the stored view is first matched with the present members and sharers,
 * and everything below draws from that result.
 */
import { useEffect, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useAppData, useAppState } from "#ui/app-scope.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text } from "#ui/text/text.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import { CallFrame } from "../../screen/call-frame.tsx";
import { CameraNotice } from "../../screen/camera-notice.tsx";
import { RecordingQuestion } from "../../screen/recording-question.tsx";
import { useCallEnd } from "../../screen/use-call-end.ts";
import type { ShownGroupCall } from "../call/shown-group-call.ts";
import { GroupCallControls } from "./group-call-controls.tsx";
import { GroupCallChips, GroupCallHeader } from "./group-call-header.tsx";
import styles from "./group-call-screen.module.css";
import { Stage } from "./stage.tsx";
import { pictureOfStage } from "./stage-picture.tsx";
import { reconciled, wholeStage } from "./stage-view.ts";

/** For how long a tap brings the controls over a full stage. */
const chromeLasts = 4000;

/** The group call that this device is in. It closes itself with the call; the way back doesn't close it. */
export function GroupCallScreen({ close }: PageProps) {
  const { calls } = useAppState();
  const call = useAppData(({ calls }) => calls.group.shown);
  // The surface is told of both the mounting and the unmounting, so it doesn't go on counting on a
  // screen that has gone.
  useEffect(() => {
    calls.groupSurface.groupCallScreenMounted(true);
    return () => calls.groupSurface.groupCallScreenMounted(false);
  }, [calls]);
  useCallEnd(close);
  // The key makes a call with another cid start afresh, so the pin and full stage of the last one
  // aren't carried over.
  return call && <RunningCall key={call.cid} call={call} close={close} />;
}

function RunningCall({ call, close }: { call: ShownGroupCall } & PageProps) {
  const { calls, clock } = useAppState();
  const stage = useRef<HTMLDivElement>(null);
  useEffect(
    () =>
      calls.groupSurface.showStage((size) => {
        // The ref is read when a picture is asked for, so the picture comes from the element that
        // is in the page at that moment.
        if (!stage.current) throw new Error("the stage isn't shown");
        return pictureOfStage(stage.current, size);
      }),
    [calls],
  );
  const [view, setView] = useState(wholeStage);
  const [collapsed, setCollapsed] = useState(false);
  const [chrome, setChrome] = useState(false);

  const now = reconciled(
    view,
    call.members.map(({ id }) => id),
    call.sharers,
  );
  // Setting state while rendering is allowed only if it settles. It does, because reconciled gives
  // back the very same object when nothing has changed; an equal copy each time would render
  // without end.
  if (now !== view) setView(now);
  const { fullStage } = now;
  // Built from the reconciled view, not the stored one, so that leaving doesn't bring back a pin
  // that has just been dropped.
  const leaveFullStage = () => setView({ ...now, fullStage: false });
  useWayBack(fullStage, leaveFullStage);
  // Cleared on the way out, so that the next full stage begins without the controls over it.
  if (!fullStage && chrome) setChrome(false);
  useEffect(() => {
    if (!chrome) return;
    // Controls brought up by a tap go after 4000 ms. The clean-up stops the timer when another tap
    // hides them sooner; otherwise it would cut short the next showing.
    const timer = clock.after(chromeLasts, () => setChrome(false));
    return () => timer.stop();
  }, [chrome, clock]);

  // Tells the surface first, then closes the page; the call itself isn't left. The frame gets this
  // only while this device isn't recording.
  function minimize(): void {
    calls.groupSurface.minimizeGroupCall();
    close();
  }

  const pinned = call.members.find(({ id }) => id === now.pinned);
  return (
    <CallFrame
      call={call}
      header={<GroupCallHeader call={call} />}
      chips={<GroupCallChips call={call} />}
      theirScreen={theirScreenOf(call)}
      stage={
        // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard reaches the controls without a tap
        // biome-ignore lint/a11y/useKeyWithClickEvents: the same
        <div ref={stage} className={styles.stage} onClick={fullStage ? () => setChrome(!chrome) : undefined}>
          <Stage call={call} view={now} overlay={chrome} onView={setView} />
        </div>
      }
      questions={
        call.askFrom !== undefined && (
          <RecordingQuestion
            title={["{0} wants to record this call", call.askFrom]}
            terms="Only their Velmura recorder, only while EVERYONE on the call allows it — the moment anyone new joins, recording pauses until they agree too. You see a Recording chip the whole time and can stop it any moment."
            offersNoExport={call.askNoExport}
            respond={(allow, how) => calls.group.live?.recording.respondGroupRecording(allow, how)}
            testId="gc-rec"
          />
        )
      }
      controls={<GroupCallControls call={call} collapsed={collapsed} onToggle={setCollapsed} />}
      showsControls={!fullStage || chrome}
      leaveFull={fullStage ? leaveFullStage : undefined}
      minimize={call.recording ? undefined : { icon: "closeFullscreen", onTap: minimize }}
      cameraNotice={
        <CameraNotice
          trouble={call.cameraTrouble}
          refused="You are on this call by voice: the others cannot see you. Allow the camera in the browser’s site settings after the call to be seen."
        />
      }
    >
      {fullStage && chrome && (
        <div className={styles.over}>
          <Text verbatim maxLines={1}>
            {call.title}
          </Text>
          <Text maxLines={1} slots={[pinned?.label ?? "", call.members.length + 1]}>
            {"{0} · {1} in the call"}
          </Text>
        </div>
      )}
    </CallFrame>
  );
}

/**
 * Several sharers are counted, a single one is named. With nobody sharing among the members the
 * result is undefined.
 */
function theirScreenOf({ members, sharers }: ShownGroupCall): { text: Words } | undefined {
  if (sharers.length > 1) return { text: ["{0} people are sharing their screens", sharers.length] };
  const sharer = members.find(({ sharing }) => sharing);
  return sharer && { text: ["{0} is sharing their screen", sharer.label] };
}
