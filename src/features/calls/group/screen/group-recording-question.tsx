/*
 * Asks the user whether somebody on the call may record it, and passes the answer to the app's
 * group call. Each button sends one answer: yes, yes with noExport, or no. The question keeps no
 * state and doesn't hide itself, so it stays for as long as its parent renders it.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons.tsx";
import { Text } from "#ui/text/text.tsx";
import { Question } from "../../screen/question.tsx";
import type { ShownCall } from "./shown-call.ts";

/** Somebody on the call wants to record it. */
export function GroupRecordingQuestion({ call, from }: { call: ShownCall; from: string }) {
  // The call given as a prop decides what is offered, while this group takes the answer. The
  // second yes and the paragraph that explains it both hang on askNoExport, so their conditions
  // must stay alike.
  const { group } = useAppState().calls;
  return (
    <Question look="danger" icon="fiberManualRecord" title={["{0} wants to record this call", from]}>
      <Text as="p">
        {
          "Only their Velmura recorder, only while EVERYONE on the call allows it — the moment anyone new joins, recording pauses until they agree too. You see a Recording chip the whole time and can stop it any moment."
        }
      </Text>
      {call.askNoExport && (
        <Text as="p">
          {
            "Accept, no sharing: it plays only in their Velmura, which never shares it, saves it out or shares its transcript."
          }
        </Text>
      )}
      <VelmuraButtonBar>
        <VelmuraButton
          label="Accept"
          kind="danger"
          testId="gc-rec-accept"
          onPressed={() => group.respondGroupRecording(true)}
        />
        {call.askNoExport && (
          <VelmuraButton
            label="Accept, no sharing"
            kind="secondary"
            testId="gc-rec-accept-nx"
            onPressed={() => group.respondGroupRecording(true, { noExport: true })}
          />
        )}
        <VelmuraButton
          label="Reject"
          kind="secondary"
          testId="gc-rec-reject"
          onPressed={() => group.respondGroupRecording(false)}
        />
      </VelmuraButtonBar>
    </Question>
  );
}
