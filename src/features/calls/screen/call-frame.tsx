import type { ReactNode } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { useTheme } from "#ui/theme/themed.tsx";
import type { ShownCall } from "../live/live-call.ts";
import styles from "./call-frame.module.css";
import { CallNetBanner } from "./elements/call-net-banner.tsx";
import { CallNoticeCard } from "./elements/call-notice-card.tsx";
import { StatusChip } from "./elements/status-chip.tsx";

interface CallFrameProps {
  call: ShownCall;
  /** Fills the window behind all the rest. */
  picture?: ReactNode;
  header: ReactNode;
  /** What goes on beside the talk. */
  chips: ReactNode;
  /** The screen of somebody else. */
  theirScreen?: { text: Words; onExpand?: () => void } | undefined;
  /** Shows who is on the call, in the room that is left. */
  stage?: ReactNode;
  /** What somebody waits for an answer to. */
  questions: ReactNode;
  controls: ReactNode;
  /** The keyboard brings hidden ones back. */
  showsControls?: boolean;
  /** Picture or stage have the window to themselves, until this is called. */
  leaveFull?: (() => void) | undefined;
  minimize?: { icon: IconName; onTap: () => void } | undefined;
  /** Tells the user that they aren't seen. */
  cameraNotice?: ReactNode;
  /** Lies over it. */
  children?: ReactNode;
}

/** The screen of every call. Its controls stay in sight, whatever else there is to show. */
export function CallFrame(props: CallFrameProps) {
  const { call, children, leaveFull, minimize, picture, showsControls = true } = props;
  const lang = useLang();
  const glows = useTheme().tokens.glow > 0;
  const notice = useApp((app) => app.calls.screen.callNotice);
  const isFull = leaveFull !== undefined;
  const name = call.isGroup ? "gcall" : "call";
  return (
    <section
      className={styles.screen}
      aria-label={lang.tx("Velmura call")}
      data-glows={glows}
      data-picture={picture !== undefined}
      data-full={isFull}
      data-testid={`${name}-screen`}
    >
      {picture && <div className={styles.picture}>{picture}</div>}
      <div className={styles.column}>
        {!isFull && props.header}
        <div className={styles.banner}>
          <CallNetBanner banner={call.banner} />
        </div>
        {(!isFull || call.microphoneLost) && (
          <div className={styles.chips} aria-live="polite">
            {call.microphoneLost && (
              <StatusChip look="danger" sign="micOff" text="Your microphone is gone — they cannot hear you" />
            )}
            {!isFull && props.chips}
            {!isFull && <ScreenChip call={call} theirs={props.theirScreen} />}
          </div>
        )}
        <div className={styles.stage}>{props.stage}</div>
        <div className={styles.questions} aria-live="polite">
          {props.questions}
        </div>
        <div className={styles.controls} data-shown={showsControls}>
          {props.controls}
        </div>
      </div>
      {leaveFull && (
        <IconButton
          icon="fullscreenExit"
          size={18}
          label="Leave full screen"
          className={styles.leave}
          autoFocus
          data-testid={`${name}-leave-full`}
          onClick={leaveFull}
        />
      )}
      {!isFull && minimize && (
        <IconButton
          icon={minimize.icon}
          size={24}
          label="Back to the app — call continues"
          className={styles.minimize}
          data-testid={`${name}-minimize`}
          onClick={minimize.onTap}
        />
      )}
      {children}
      {!isFull && (
        <div className={styles.notice}>
          <CallNoticeCard notice={notice} />
        </div>
      )}
      {props.cameraNotice && <div className={styles.camera}>{props.cameraNotice}</div>}
    </section>
  );
}

/** Which screen is shared. A share that brought no pictures leaves its note. */
function ScreenChip({ call, theirs }: { call: ShownCall; theirs: CallFrameProps["theirScreen"] }) {
  const { calls } = useAppState();
  const { screenLive, screenNote, sharingScreen } = call;
  const own = screenLive ? "Sharing your screen" : (screenNote ?? "Starting share…");
  const text = sharingScreen ? own : (theirs?.text ?? screenNote);
  if (text === undefined) return null;
  const stop = { label: "Stop", onTap: () => calls.live?.screen.stopScreenShare() };
  const expand = theirs?.onExpand && { label: "Expand", onTap: theirs.onExpand };
  return <StatusChip look="brand" sign="screenShare" text={text} link={sharingScreen ? stop : expand} />;
}
