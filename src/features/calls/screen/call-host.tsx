import { useEffect } from "react";
import { useApp, useAppData, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openGroupCall } from "../group/screen/call-flows.ts";
import { CallOverlay } from "./call-overlay.tsx";
import { DockedCallBanner } from "./elements/docked-call-banner.tsx";
import { useElapsed } from "./elements/elapsed.ts";

/** The screen of the layer that a call between two has to itself. What it opens lies above it, and ends with it. */
export function CallHost() {
  const { log } = useAppState();
  // A copy, since the engine changes a call in place.
  const call = useApp(({ calls: { engine } }) => engine.current && { ...engine.current });
  const shown = useAppData(({ calls }) => calls.engine.shown);
  useEffect(() => {
    log("call", "surface", { e: "mount" });
    return () => log("call", "surface", { e: "unmount" });
  }, [log]);
  return call && shown && <CallOverlay key={call.callId} call={call} shown={shown} />;
}

/** Whichever call is minimised. */
export function DockedCall() {
  const here = usePlace();
  const app = useAppState();
  const { calls } = app;
  const call = useAppData(({ calls }) => calls.live?.shown);
  const elapsed = useElapsed(call?.since, !call?.isPaused);
  if (!call) return null;
  const { isGroup, isRecorded, microphoneLost, muted, question, title, video } = call;
  return (
    <DockedCallBanner
      title={title}
      elapsed={elapsed}
      video={video}
      muted={muted}
      microphoneLost={microphoneLost}
      question={question}
      isRecorded={isRecorded}
      onReturn={() => (isGroup ? openGroupCall(app) : calls.screen.setCallMinimized(false))}
      onMute={() => calls.live?.devices.toggleMute()}
      onEnd={() => attempt(here, () => calls.live?.end())}
    />
  );
}
