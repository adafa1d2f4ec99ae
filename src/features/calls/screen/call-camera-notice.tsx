import { useAppState } from "#ui/app-scope.tsx";
import { useRead } from "#ui/use-read.ts";
import type { CallSession } from "../engine/call-session.ts";
import { CameraNotice } from "./camera-notice.tsx";

/** Tells the user of a video call that they aren't seen, and where the browser knows that, before they answer. */
export function CallCameraNotice({ call }: { call: CallSession }) {
  const isRefused = useCameraRefused();
  const refused =
    call.phase === "incoming"
      ? "This video call will connect by voice: they will see your name, not your picture. Allow the camera in the browser’s site settings after the call to be seen."
      : "You are on this call by voice: they cannot see you. Allow the camera in the browser’s site settings to be seen on your next call.";
  return <CameraNotice trouble={isRefused ? "refused" : call.cameraTrouble} refused={refused} />;
}

function useCameraRefused(): boolean {
  const { log } = useAppState();
  const { value: refused = false } = useRead(async () => {
    // Not every browser tells. The user then learns of it when the camera doesn't open.
    const permission = await navigator.permissions.query({ name: "camera" }).catch(() => undefined);
    if (permission?.state !== "denied") return false;
    log("call", "cam_refused_at_ring", { p: permission.state });
    return true;
  }, [log]);
  return refused;
}
