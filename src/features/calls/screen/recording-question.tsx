/*
 * Fills a Question with the terms of a recording and the buttons to answer it. Each button only
 * calls `respond`; the card stays until whoever shows it takes it away.
 */
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text } from "#ui/text/text.tsx";
import { Question } from "./question.tsx";

interface RecordingQuestionProps {
  title: Words;
  /** What the user agrees to. */
  terms: string;
  /** The user may agree on the condition that the recording never leaves the application. */
  offersNoExport: boolean;
  /**
   * Called with true for "Accept", with true and `noExport: true` for "Accept, no sharing", and
   * with false for "Reject". A plain acceptance passes no second argument at all.
   */
  respond: (allow: boolean, how?: { noExport: boolean }) => void;
  /**
   * The start of each button's test id: "gc-rec" gives "gc-rec-accept", "gc-rec-reject" and, if
   * offered, "gc-rec-accept-nx".
   */
  testId: string;
}

/** Somebody on the call wants to record it. */
export function RecordingQuestion({ title, terms, offersNoExport, respond, testId }: RecordingQuestionProps) {
  return (
    <Question look="danger" icon="fiberManualRecord" title={title}>
      <Text as="p">{terms}</Text>
      {offersNoExport && (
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
          testId={`${testId}-accept`}
          onPressed={() => respond(true)}
        />
        {offersNoExport && (
          <VelmuraButton
            label="Accept, no sharing"
            kind="secondary"
            testId={`${testId}-accept-nx`}
            onPressed={() => respond(true, { noExport: true })}
          />
        )}
        <VelmuraButton
          label="Reject"
          kind="secondary"
          testId={`${testId}-reject`}
          onPressed={() => respond(false)}
        />
      </VelmuraButtonBar>
    </Question>
  );
}
