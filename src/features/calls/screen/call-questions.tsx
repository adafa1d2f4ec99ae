/*
 * Shows what the other side is asking for, to record or to turn to video, and a line while this
 * side's own video request is open. The flags on the call decide what appears, and the answers go
 * to the engine's live call, not to the copy that was rendered.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Text } from "#ui/text/text.tsx";
import type { CallSession } from "../engine/call-session.ts";
import styles from "./call-parts.module.css";
import { Question } from "./question.tsx";
import { RecordingQuestion } from "./recording-question.tsx";

/** What one side has asked of the other during a call. */
export function CallQuestions({ call }: { call: CallSession }) {
  // The live call is looked up when a button is tapped, not when it is drawn. If the call has gone
  // by then, the answer does nothing.
  const { engine } = useAppState().calls;
  // Once they are recording, the question goes, even if the request is still marked as open.
  const asksRecording = call.peerAsksRecording && !call.peerRecording;
  // The two questions don't exclude each other and can stand together, recording first.
  return (
    <>
      {asksRecording && call.phase === "active" && (
        <RecordingQuestion
          title={call.video ? "They want to record this video call" : "They want to record this call"}
          terms={
            call.video
              ? "Both of you on video, and both voices — only their Velmura recorder, only while you allow it. You see a Recording chip the whole time and can stop it any moment."
              : "Only their Velmura recorder, only while you allow it — you see a Recording chip the whole time and can stop it any moment."
          }
          offersNoExport={call.peerOffersNoExport}
          respond={(allow, how) => engine.live?.consent.respondRecording(allow, how)}
          testId="rec-consent"
        />
      )}
      {call.peerAsksVideo && call.phase === "active" && (
        <Question look="brand" icon="videocam" title="Switch to video?">
          <VelmuraButtonBar>
            <VelmuraButton
              label="Accept"
              testId="video-upgrade-accept"
              onPressed={() => engine.live?.upgrade.respondVideoUpgrade(true)}
            />
            <VelmuraButton
              label="Reject"
              kind="secondary"
              testId="video-upgrade-reject"
              onPressed={() => engine.live?.upgrade.respondVideoUpgrade(false)}
            />
          </VelmuraButtonBar>
        </Question>
      )}
      {call.videoAsked && <Text className={styles.asked}>Video request sent…</Text>}
    </>
  );
}
