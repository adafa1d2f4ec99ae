import { useEffect, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useApp, useAppData, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { CameraBlockedCard } from "#ui/elements/camera-blocked-card.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import { CallNoticeCard } from "../../screen/elements/call-notice-card.tsx";
import { RecordingQuestion } from "../../screen/recording-question.tsx";
import { GroupCallControls } from "./group-call-controls.tsx";
import { GroupCallHeader } from "./group-call-header.tsx";
import styles from "./group-call-screen.module.css";
import { type ShownCall, shownCall } from "./shown-call.ts";
import { Stage } from "./stage.tsx";
import { pictureOfStage } from "./stage-picture.tsx";
import { reconciled, wholeStage } from "./stage-view.ts";

/** For how long a tap brings the controls over a full stage. */
const chromeLasts = 4000;

/** The group call that this device is in. It closes itself with the call; the way back doesn't close it. */
export function GroupCallScreen({ close }: PageProps) {
  const { calls } = useAppState();
  const call = useAppData(shownCall);
  const isOver = call === undefined;
  useEffect(() => {
    calls.groupSurface.groupCallScreenMounted(true);
    return () => calls.groupSurface.groupCallScreenMounted(false);
  }, [calls]);
  useEffect(() => {
    if (isOver) close();
  }, [isOver, close]);
  return call && <RunningCall key={call.cid} call={call} close={close} />;
}

function RunningCall({ call, close }: { call: ShownCall } & PageProps) {
  const { calls, clock } = useAppState();
  const lang = useLang();
  const notice = useApp((app) => app.calls.screen.callNotice);
  const stage = useRef<HTMLDivElement>(null);
  useEffect(
    () =>
      calls.groupSurface.showStage((size) => {
        if (!stage.current) throw new Error("the stage isn't shown");
        return pictureOfStage(stage.current, size);
      }),
    [calls],
  );
  const [view, setView] = useState(wholeStage);
  const [collapsed, setCollapsed] = useState(false);
  const [chrome, setChrome] = useState(false);
  const [knowsOfCamera, setKnowsOfCamera] = useState(false);

  const now = reconciled(
    view,
    call.members.map(({ id }) => id),
    call.sharers,
  );
  if (now !== view) setView(now);
  const { fullStage } = now;
  const leaveFullStage = () => setView({ ...now, fullStage: false });
  useWayBack(fullStage, leaveFullStage);
  if (!fullStage && chrome) setChrome(false);
  useEffect(() => {
    if (!chrome) return;
    const timer = clock.after(chromeLasts, () => setChrome(false));
    return () => timer.stop();
  }, [chrome, clock]);

  function minimize(): void {
    calls.groupSurface.minimizeGroupCall();
    close();
  }

  const pinned = call.members.find(({ id }) => id === now.pinned);
  const controls = <GroupCallControls call={call} collapsed={collapsed} onToggle={setCollapsed} />;
  return (
    <section
      className={styles.screen}
      aria-label={lang.tx("Velmura call")}
      data-full={fullStage}
      data-testid="gcall-screen"
    >
      {!fullStage && <GroupCallHeader call={call} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard reaches the controls without a tap */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <div ref={stage} className={styles.stage} onClick={fullStage ? () => setChrome(!chrome) : undefined}>
        <Stage call={call} view={now} overlay={chrome} onView={setView} />
      </div>
      {call.askFrom !== undefined && (
        <div className={styles.question}>
          <RecordingQuestion
            title={["{0} wants to record this call", call.askFrom]}
            terms="Only their Velmura recorder, only while EVERYONE on the call allows it — the moment anyone new joins, recording pauses until they agree too. You see a Recording chip the whole time and can stop it any moment."
            offersNoExport={call.askNoExport}
            respond={(allow, how) => calls.group.respondGroupRecording(allow, how)}
            testId="gc-rec"
          />
        </div>
      )}
      {/* Over a full stage they are hidden, but the keyboard brings them back. */}
      <div className={styles.controls} data-shown={!fullStage || chrome}>
        {controls}
      </div>
      {fullStage ? (
        <>
          {chrome && (
            <div className={styles.over}>
              <Text verbatim maxLines={1}>
                {call.title}
              </Text>
              <Text maxLines={1} slots={[pinned?.label ?? "", call.members.length + 1]}>
                {"{0} · {1} in the call"}
              </Text>
            </div>
          )}
          <IconButton
            icon="fullscreenExit"
            size={18}
            label="Leave full screen"
            className={styles.leave}
            autoFocus
            data-testid="gcall-leave-full"
            onClick={leaveFullStage}
          />
        </>
      ) : (
        <>
          <div className={styles.notice}>
            <CallNoticeCard notice={notice} />
          </div>
          {!call.recording && (
            <IconButton
              icon="closeFullscreen"
              size={22}
              label="Back to the app — call continues"
              className={styles.minimize}
              data-testid="gcall-minimize"
              onClick={minimize}
            />
          )}
        </>
      )}
      {call.cameraRefused && !knowsOfCamera && (
        <div className={styles.camera}>
          <CameraBlockedCard
            body="You are on this call by voice: the others cannot see you. Allow the camera in the browser’s site settings after the call to be seen."
            fallbackLabel="Continue with audio"
            onFallback={() => setKnowsOfCamera(true)}
          />
        </div>
      )}
    </section>
  );
}
