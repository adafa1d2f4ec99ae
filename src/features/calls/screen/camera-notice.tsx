import { useApp, useAppState } from "#ui/app-scope.tsx";
import { CameraBlockedCard } from "#ui/elements/camera-blocked-card.tsx";
import type { CameraTrouble } from "../live/device-state.ts";

interface CameraNoticeProps {
  trouble: CameraTrouble | undefined;
  /** What it says when the user didn't allow the camera. */
  refused: string;
}

/** Tells the user why nobody in the call sees them, until they know. */
export function CameraNotice({ trouble, refused }: CameraNoticeProps) {
  const { screen } = useAppState().calls;
  const isKnown = useApp(({ calls }) => calls.screen.goesOnUnseen);
  if (isKnown || !trouble) return null;
  const what =
    trouble === "refused"
      ? { body: refused }
      : {
          title: "Your camera didn’t open",
          body: "You are on this call by voice: there is no camera, or another program is using it. Once it is free, turn it on below.",
        };
  return (
    <CameraBlockedCard {...what} fallbackLabel="Continue with audio" onFallback={() => screen.goOnUnseen()} />
  );
}
