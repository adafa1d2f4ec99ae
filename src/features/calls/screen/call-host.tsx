import { useEffect } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import type { CallSession } from "../engine/call-session.ts";
import { callerName } from "../ringing/caller-name.ts";
import { CallOverlay } from "./call-overlay.tsx";
import { DockedCallBanner } from "./elements/docked-call-banner.tsx";
import { useElapsed } from "./elements/elapsed.ts";

/** A copy, since the engine changes a call in place. */
function useCall(): CallSession | undefined {
  return useApp(({ calls: { engine } }) => engine.current && { ...engine.current });
}

/** The screen of the layer that a call has to itself. What it opens lies above it, and ends with it. */
export function CallHost() {
  const { log } = useAppState();
  const call = useCall();
  useEffect(() => {
    log("call", "surface", { e: "mount" });
    return () => log("call", "surface", { e: "unmount" });
  }, [log]);
  return call && <CallOverlay key={call.callId} call={call} />;
}

/** The call while it is minimised. */
export function DockedCall() {
  const { calls, program } = useAppState();
  const call = useCall();
  const name = useApp((app) => call && callerName(app, call));
  const elapsed = useElapsed(call?.connectedAt, !call?.reconnecting);
  if (!call) return null;
  return (
    <DockedCallBanner
      title={name ?? program.lang.tx("Velmura call")}
      elapsed={elapsed}
      video={call.video}
      muted={call.muted}
      onReturn={() => calls.screen.setCallMinimized(false)}
      onMute={() => calls.engine.toggleMute()}
      onEnd={() => calls.engine.hangUp()}
    />
  );
}
