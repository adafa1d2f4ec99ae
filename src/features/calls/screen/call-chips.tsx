/*
 * Turns the recording state of a call into a row of chips. They are independent conditions, so
 * several can show at once, but the peer's recording hides both the waiting chip and the note.
 */
import { useAppState } from "#ui/app-scope.tsx";
import type { CallSession } from "../engine/call-session.ts";
import { StatusChip } from "./elements/status-chip.tsx";

/** Without a way to the relay this may take a while. */
export const stopWaits = "You said stop — they don’t know yet";

/** How it stands with recording the call. */
export function CallChips({ call }: { call: CallSession }) {
  const { engine } = useAppState().calls;
  const { peerRecording, recording, recordingNote } = call;
  // The live call is looked up at the tap, not at render, and without one the tap does nothing.
  const stop = { label: "Stop", onTap: () => engine.live?.consent.withdrawRecordingConsent() };
  return (
    <>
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
          link={peerRecording ? stop : undefined}
        />
      )}
      {call.stopAsked && <StatusChip look="neutral" sign="busy" text={stopWaits} />}
      {call.peerBlocksRecording && (
        <StatusChip look="neutral" sign="voiceOverOff" text="They don't allow call recording" />
      )}
    </>
  );
}
