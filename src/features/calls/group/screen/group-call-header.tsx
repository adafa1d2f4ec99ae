/*
 * Draws the top of a group call: its title, the number of people, and chips that tell how
 * recording stands. All of it is derived from the ShownGroupCall that is passed in. The head count
 * opens the people sheet, and the recording chip can carry a link that stops the recording.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { GradientText } from "#ui/elements/buttons/gradient.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { stopWaits } from "../../screen/call-chips.tsx";
import { StatusChip } from "../../screen/elements/status-chip.tsx";
import type { ShownGroupCall } from "../call/shown-group-call.ts";
import styles from "./group-call-header.module.css";
import { showPeopleSheet } from "./people-sheet.tsx";

/** Which call this is, and who is on it. */
export function GroupCallHeader({ call }: { call: ShownGroupCall }) {
  const here = usePlace();
  const lang = useLang();
  // The members are the others, without this user, so the count adds one: two members read as "3
  // in the call", and none as waiting.
  const { members, title } = call;
  return (
    <header className={styles.header}>
      <Text as="h1" verbatim maxLines={1} className={styles.title}>
        {title}
      </Text>
      <button
        type="button"
        className={styles.people}
        aria-description={lang.tx("People on this call")}
        aria-haspopup="dialog"
        data-testid="gcall_people"
        onClick={() => showPeopleSheet(here)}
      >
        <GradientText>
          {members.length > 0
            ? lang.tx("{0} in the call · end-to-end encrypted", members.length + 1)
            : lang.tx("Waiting for others to join…")}
        </GradientText>
        <Icon name="chevronRight" size={18} />
      </button>
    </header>
  );
}

/** How it stands with recording the call. */
export function GroupCallChips({ call }: { call: ShownGroupCall }) {
  const { group } = useAppState().calls;
  // The live call is looked up at the tap, not at the rendering, so a tap after its end does
  // nothing.
  const stop = { label: "Stop", onTap: () => group.live?.recording.withdrawGroupRecordingConsent() };
  // Own recording goes before a peer's in the chip's words. The stop link needs either own
  // recording or a consent already given. An error is shown only when the call is neither
  // recording nor paused here, so it doesn't contradict the other chips.
  const { consentGiven, paused, peerRecording, recordError, recorder, recording, stopAsked } = call;
  return (
    <>
      {(recording || peerRecording) && (
        <StatusChip
          look="danger"
          sign="recording"
          text={
            recording
              ? "Recording — everyone on this call agreed"
              : ["{0} is recording this call", recorder ?? ""]
          }
          link={recording || consentGiven ? stop : undefined}
        />
      )}
      {peerRecording && stopAsked && <StatusChip look="neutral" sign="busy" text={stopWaits} />}
      {paused && <StatusChip look="brand" sign="pauseCircle" text={pauseSentence(call)} />}
      {recordError !== undefined && !recording && !paused && (
        <StatusChip look="neutral" sign="info" text={recordError} />
      )}
    </>
  );
}

/**
 * If it isn't known who holds the recording up, the sentence says "them".
 */
function pauseSentence({ pausedBy = "them", pauseWhy, roundOpen }: ShownGroupCall): Words {
  if (pauseWhy === "declined")
    return ["{0} said no — recording is paused. Tap Record to ask again.", pausedBy];
  if (pauseWhy === "no_answer")
    return ["Didn't hear back from {0} — recording is paused. Tap Record to ask again.", pausedBy];
  // Neither a refusal nor a silence is known here. While a round of asking is open the user just
  // waits; otherwise the words send them to Record.
  return roundOpen
    ? ["Paused — asking {0} to allow recording", pausedBy]
    : ["Paused — waiting for {0} to allow recording. Tap Record to ask again.", pausedBy];
}
