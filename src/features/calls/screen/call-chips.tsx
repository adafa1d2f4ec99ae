import { useAppState } from "#ui/app-scope.tsx";
import type { CallSession } from "../engine/call-session.ts";
import styles from "./call-parts.module.css";
import { StatusChip } from "./elements/status-chip.tsx";

/** What goes on beside the talk: a recording, a shared screen. */
export function CallChips({ call, onExpand }: { call: CallSession; onExpand: () => void }) {
  const { engine } = useAppState().calls;
  const { peerRecording, peerSharingScreen, recording, recordingNote, sharingScreen } = call;
  const screenLine = screenLineOf(call);
  const stop = (onTap: () => void) => ({ label: "Stop", onTap });
  const expand = peerSharingScreen ? { label: "Expand", onTap: onExpand } : undefined;
  return (
    <div className={styles.chips} aria-live="polite">
      {call.consentWaiting && !peerRecording && (
        <StatusChip look="neutral" sign="busy" text="Recording allowed — waiting for it to start" />
      )}
      {recordingNote && !peerRecording && <StatusChip look="neutral" sign="info" text={recordingNote} />}
      {(recording || peerRecording) && (
        <StatusChip
          look="danger"
          sign="recording"
          text={
            recording ? "Recording — with their consent" : "Recording — the other side is recording this call"
          }
          link={peerRecording ? stop(() => engine.withdrawRecordingConsent()) : undefined}
        />
      )}
      {call.peerBlocksRecording && (
        <StatusChip look="neutral" sign="voiceOverOff" text="They don't allow call recording" />
      )}
      {screenLine && (
        <StatusChip
          look="brand"
          sign="screenShare"
          text={screenLine}
          link={sharingScreen ? stop(() => engine.stopScreenShare()) : expand}
        />
      )}
    </div>
  );
}

function screenLineOf({ peerSharingScreen, screenLive, screenNote, sharingScreen }: CallSession) {
  if (sharingScreen) return screenLive ? "Sharing your screen" : (screenNote ?? "Starting share…");
  return peerSharingScreen ? "They're sharing their screen" : screenNote;
}
