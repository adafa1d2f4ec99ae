import { useEffect, useState } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { SecureBadge } from "#ui/brand/secure-badge.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useNoWayBack, useWayBack } from "#ui/use-way-back.ts";
import type { CallSession } from "../engine/call-session.ts";
import type { ShownCall } from "../live/live-call.ts";
import { callerName } from "../ringing/caller-name.ts";
import { CallCameraNotice } from "./call-camera-notice.tsx";
import { CallChips } from "./call-chips.tsx";
import { ControlsOfTwo } from "./call-controls.tsx";
import { CallFrame } from "./call-frame.tsx";
import { CallHeading } from "./call-heading.tsx";
import styles from "./call-overlay.module.css";
import { CallQuestions } from "./call-questions.tsx";
import { LiveVideo, ScreenShareView } from "./elements/live-video.tsx";

/** A call between two over the whole window. All that it holds itself is how much of it the user wants to see. */
export function CallOverlay({ call, shown }: { call: CallSession; shown: ShownCall }) {
  const { calls } = useAppState();
  const name = useApp((app) => callerName(app, call));
  const { phase } = call;
  const active = phase === "active";
  const showsScreen = active && call.peerSharingScreen;
  const showsPicture = showsScreen || (active && call.video && call.peerCamOn);

  const [collapsed, setCollapsed] = useState(false);
  // While the shared screen fills the window, the controls are collapsed or not on their own account.
  const [immersive, setImmersive] = useState<{ collapsed: boolean }>();
  if (immersive && !showsScreen) setImmersive(undefined);
  const minimize = () => calls.screen.setCallMinimized(true);
  const leaveFull = () => setImmersive(undefined);
  useWayBack(active, minimize);
  useWayBack(immersive !== undefined, leaveFull);
  // Until it is gone, Escape would close the chat below, which nobody sees.
  useNoWayBack(phase === "ended");
  useNoEnterBelow(phase === "ended");

  return (
    <CallFrame
      call={shown}
      picture={showsPicture ? <TheirPicture call={call} isFull={immersive !== undefined} /> : undefined}
      header={
        <>
          <div className={styles.badge} data-testid="call-secure-badge">
            <SecureBadge text="End-to-end encrypted call" />
          </div>
          <div className={styles.above} />
          <div className={styles.facts}>
            <CallHeading call={call} name={name} overPicture={showsPicture} />
          </div>
        </>
      }
      chips={active && <CallChips call={call} />}
      theirScreen={
        showsScreen
          ? { text: "They're sharing their screen", onExpand: () => setImmersive({ collapsed: true }) }
          : undefined
      }
      questions={<CallQuestions call={call} />}
      controls={
        immersive ? (
          <ControlsOfTwo
            call={call}
            shown={shown}
            collapsed={immersive.collapsed}
            onToggle={(collapsed) => setImmersive({ collapsed })}
          />
        ) : (
          <ControlsOfTwo call={call} shown={shown} collapsed={collapsed} onToggle={setCollapsed} />
        )
      }
      leaveFull={immersive && leaveFull}
      minimize={
        phase !== "incoming" && phase !== "ended" ? { icon: "expandMore", onTap: minimize } : undefined
      }
      cameraNotice={call.video && phase !== "ended" && <CallCameraNotice call={call} />}
    >
      {!immersive && <SelfPreview call={call} />}
    </CallFrame>
  );
}

/**
 * While it is active, Enter does nothing below this screen until something was typed there. Whoever writes at once after a call has
 * the cursor back in the message field, but an Enter alone is for what they see, and would send what has waited in the field.
 */
function useNoEnterBelow(active: boolean): void {
  useEffect(() => {
    if (!active) return;
    const over = new AbortController();
    const drop = (press: KeyboardEvent) => {
      if (press.key !== "Enter" || !(press.target as Element).closest("[data-layer=main]")) return;
      press.preventDefault();
      press.stopImmediatePropagation();
    };
    window.addEventListener("keydown", drop, { capture: true, signal: over.signal });
    window.addEventListener("input", () => over.abort(), { signal: over.signal });
    return () => over.abort();
  }, [active]);
}

/** The other side's screen or camera. */
function TheirPicture({ call, isFull }: { call: CallSession; isFull: boolean }) {
  const { peerSharingScreen, remoteVideoTrack: track } = call;
  if (!track) return null;
  return peerSharingScreen ? (
    <ScreenShareView track={track} immersive={isFull} />
  ) : (
    <LiveVideo track={track} testId="call-remote-video" />
  );
}

function SelfPreview({ call }: { call: CallSession }) {
  const here = usePlace();
  const { localVideoTrack } = call;
  if (!localVideoTrack || !call.video || !call.cameraOn || call.sharingScreen) return null;
  return (
    <TipButton
      label="Flip"
      className={styles.self}
      onClick={() => attempt(here, () => here.app.calls.live?.devices.switchCamera())}
    >
      <LiveVideo track={localVideoTrack} mirrored={call.frontCamera} testId="call-self-preview" />
      <Icon name="cameraswitch" size={16} />
    </TipButton>
  );
}
