import { useState } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { SecureBadge } from "#ui/brand/secure-badge.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useTheme } from "#ui/theme/themed.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import type { CallSession } from "../engine/call-session.ts";
import { callerName } from "../ringing/caller-name.ts";
import { CallCameraNotice } from "./call-camera-notice.tsx";
import { CallChips } from "./call-chips.tsx";
import { CallControls } from "./call-controls.tsx";
import { CallHeading } from "./call-heading.tsx";
import styles from "./call-overlay.module.css";
import { CallQuestions } from "./call-questions.tsx";
import { CallNetBanner, callNetBanner } from "./elements/call-net-banner.tsx";
import { CallNoticeCard } from "./elements/call-notice-card.tsx";
import { LiveVideo, ScreenShareView } from "./elements/live-video.tsx";

/** A call over the whole window. All that it holds itself is how much of it the user wants to see. */
export function CallOverlay({ call }: { call: CallSession }) {
  const { calls } = useAppState();
  const lang = useLang();
  const glows = useTheme().tokens.glow > 0;
  const { name, notice } = useApp((app) => ({
    name: callerName(app, call),
    notice: app.calls.screen.callNotice,
  }));
  const { phase, remoteVideoTrack } = call;
  const active = phase === "active";
  const showsScreen = active && call.peerSharingScreen;
  const showsPicture = showsScreen || (active && call.video && call.peerCamOn);

  const [collapsed, setCollapsed] = useState(false);
  // While the shared screen fills the window, the controls are collapsed or not on their own account.
  const [immersive, setImmersive] = useState<{ collapsed: boolean }>();
  if (immersive && !showsScreen) setImmersive(undefined);
  const minimize = () => calls.screen.setCallMinimized(true);
  useWayBack(active, minimize);
  useWayBack(immersive !== undefined, () => setImmersive(undefined));

  const banner = active
    ? callNetBanner(call.ownNet, call.peerNet, name ?? lang.tx("The other person"))
    : undefined;
  return (
    <section
      className={styles.screen}
      aria-label={lang.tx("Velmura call")}
      data-glows={glows}
      data-picture={showsPicture}
      data-immersive={immersive !== undefined}
      data-phase={phase}
      data-testid="call-screen"
    >
      {showsPicture && (
        <div className={styles.picture}>
          {remoteVideoTrack &&
            (showsScreen ? (
              <ScreenShareView track={remoteVideoTrack} immersive={immersive !== undefined} />
            ) : (
              <LiveVideo track={remoteVideoTrack} testId="call-remote-video" />
            ))}
        </div>
      )}
      {immersive ? (
        <div className={styles.immersive}>
          <CallNetBanner banner={banner} />
          <IconButton
            icon="fullscreenExit"
            size={18}
            label="Leave full screen"
            className={styles.leave}
            autoFocus
            onClick={() => setImmersive(undefined)}
          />
          <CallControls
            call={call}
            collapsed={immersive.collapsed}
            onToggle={(collapsed) => setImmersive({ collapsed })}
          />
        </div>
      ) : (
        <>
          {phase !== "incoming" && phase !== "ended" && (
            <IconButton
              icon="expandMore"
              size={24}
              label="Back to the app — call continues"
              className={styles.minimize}
              data-testid="call-minimize"
              onClick={minimize}
            />
          )}
          <div className={styles.column}>
            <div className={styles.badge} data-testid="call-secure-badge">
              <SecureBadge text="End-to-end encrypted call" />
            </div>
            <div className={styles.banner}>
              <CallNetBanner banner={banner} />
            </div>
            <div className={styles.above} />
            <div className={styles.facts}>
              <CallHeading call={call} name={name} overPicture={showsPicture} />
              {active && <CallChips call={call} onExpand={() => setImmersive({ collapsed: true })} />}
            </div>
            <div className={styles.below} />
            <CallQuestions call={call} />
            <CallControls call={call} collapsed={collapsed} onToggle={setCollapsed} />
          </div>
          <SelfPreview call={call} />
          <div className={styles.notice}>
            <CallNoticeCard notice={notice} />
          </div>
        </>
      )}
      {call.video && phase !== "ended" && <CallCameraNotice call={call} />}
    </section>
  );
}

function SelfPreview({ call }: { call: CallSession }) {
  const here = usePlace();
  const { localVideoTrack } = call;
  if (!localVideoTrack || !call.video || !call.camOn || call.sharingScreen) return null;
  return (
    <TipButton
      label="Flip"
      className={styles.self}
      onClick={() => attempt(here, () => here.app.calls.engine.switchCamera())}
    >
      <LiveVideo track={localVideoTrack} mirrored={call.frontCamera} testId="call-self-preview" />
      <Icon name="cameraswitch" size={16} />
    </TipButton>
  );
}
